/*
 * Reads, writes and searches guest memory through the accessors for each kind of memory, and
 * compares the results with what the guest itself holds. Validity depends on the console and on
 * address translation, so the tests build guests of both kinds and set up block or page mappings
 * by hand. Searches go through Find, which picks the accessors and passes the needle on.
 */
#include "Core/Debugger/GuestMemoryAccessors.h"

#include <gtest/gtest.h>

#include "Core/HW/DSP.h"
#include "Core/HW/ProcessorInterface.h"
#include "Source/Core/Core/DebuggedGuest.h"

namespace
{
constexpr u32 RAM_SIZE = 0x01800000;

/// Maps an effective page of segment 0. The other segments have no pages.
void MapPage(DebuggedGuest& guest, u32 page, u32 physical_page)
{
  constexpr u32 PAGE_TABLE = 0x20000;
  // The low ten bits of the page number choose a group of 64 bytes: 0x00401000 gives group 1, at
  // 0x20040. The entry always goes into the group's first slot, so pages 0x00400000 apart would
  // overwrite each other.
  const u32 entry = PAGE_TABLE + (page >> 12 & 0x3FF) * 64;
  guest.Write(entry, 0x80000000 | page >> 22);
  guest.Write(entry + 4, physical_page | 2);
  // The entries carry segment ID 0, so giving each segment register its own number leaves segments
  // 1 to 15 without a match.
  for (u32 i = 0; i < 16; ++i)
    guest.state.sr[i] = i;
  guest.state.spr[PowerPC::SPR_SDR1] = PAGE_TABLE;
  guest.system.GetMMU().ApplySDR1();
}

std::optional<u32> Find(const Core::CPUThreadGuard& guard, GuestMemory memory, u32 start,
                        std::vector<u8> needle, bool forward = true)
{
  return GetGuestMemoryAccessors(memory).Search(guard, start, needle, forward);
}
}  // namespace

TEST(GuestMemories, HaveTheirOwnAddresses)
{
  for (const bool wii : {false, true})
  {
    DebuggedGuest guest({.wii = wii});
    const Core::CPUThreadGuard guard(guest.system);
    struct
    {
      GuestMemory memory;
      u32 address;
      bool valid;
    } const cases[] = {
        {GuestMemory::RAM, 0, true},
        {GuestMemory::RAM, RAM_SIZE - 1, true},
        {GuestMemory::RAM, RAM_SIZE, false},
        {GuestMemory::ExtraRAM, 0, wii},
        {GuestMemory::Physical, 0x1000, true},
        {GuestMemory::Physical, 0x10001000, wii},
        {GuestMemory::Physical, 0x80001000, false},
        {GuestMemory::Auxiliary, 0, !wii},
        {GuestMemory::Auxiliary, 0xFFFFFF, !wii},
        {GuestMemory::Auxiliary, 0x1000000, false},
        {GuestMemory::Effective, 0x1000, true},
        {GuestMemory::Effective, 0x80001000, false},
    };
    for (const auto& c : cases)
    {
      GuestMemoryAccessors& memory = GetGuestMemoryAccessors(c.memory);
      ASSERT_EQ(memory.IsValidAddress(guard, c.address), c.valid) << int(c.memory) << c.address;
      // The write below takes 8 bytes, so an address such as RAM_SIZE - 1 is checked for validity
      // alone.
      if (!c.valid || !memory.IsValidAddress(guard, c.address + 7))
        continue;
      // The upper half, 0x3FC00000, is 1.5 as a float. The read at offset 5 is unaligned and takes
      // the bytes 34 56.
      memory.WriteU64(guard, c.address, 0x3FC0000012345678);
      EXPECT_EQ(memory.ReadU64(guard, c.address), 0x3FC0000012345678u);
      EXPECT_EQ(memory.ReadU32(guard, c.address + 4), 0x12345678u);
      EXPECT_EQ(memory.ReadU16(guard, c.address + 5), 0x3456u);
      EXPECT_EQ(memory.ReadF32(guard, c.address), 1.5f);
    }
  }
}

TEST(GuestMemories, TakeAWordAsOnePastTheCache)
{
  constexpr u32 UNCACHED = 0xC0000000, PLACE = 0x4004;
  DebuggedGuest guest;
  // Maps 256 MB from 0xC0000000 to physical 0, with the caching-inhibited and guarded bits set in
  // the lower word. The mapping takes effect through RebuildDataBATTable. PLACE is a multiple of 4
  // but not of 8, so the 64-bit write crosses an 8-byte boundary.
  guest.state.spr[PowerPC::SPR_DBAT0U] = UNCACHED | 0x7FF << 2 | 3;
  guest.state.spr[PowerPC::SPR_DBAT0U + 1] = 0x28 | 2;
  guest.system.GetMMU().RebuildDataBATTable();
  guest.SwitchTranslation(true);
  guest.Write(PLACE - 4, 1);
  guest.Write(PLACE + 4, 2);

  const Core::CPUThreadGuard guard(guest.system);
  GuestMemoryAccessors& memory = GetGuestMemoryAccessors(GuestMemory::Effective);
  memory.WriteU32(guard, UNCACHED | PLACE, 0xAABBCCDD);
  EXPECT_EQ(guest.Read(PLACE - 4), 1u);
  EXPECT_EQ(guest.Read(PLACE), 0xAABBCCDDu);
  memory.WriteU64(guard, UNCACHED | PLACE, 0x0102030405060708);
  EXPECT_EQ(guest.Read(PLACE), 0x01020304u);
  EXPECT_EQ(guest.Read(PLACE + 4), 0x05060708u);
  EXPECT_EQ(guest.system.GetProcessorInterface().m_interrupt_cause, 0u);
}

TEST(GuestMemories, AreGoneWithTheMachine)
{
  // No DebuggedGuest is made here, so there is no memory behind the accessors. They must answer
  // with invalid, empty, zero or not found.
  Core::System& system = Core::System::GetInstance();
  const Core::CPUThreadGuard guard(system);
  for (const GuestMemory memory : {GuestMemory::Physical, GuestMemory::RAM, GuestMemory::Auxiliary})
  {
    EXPECT_FALSE(GetGuestMemoryAccessors(memory).IsValidAddress(guard, 0));
    EXPECT_TRUE(GetGuestMemoryAccessors(memory).GetBytes(guard).empty());
    EXPECT_EQ(GetGuestMemoryAccessors(memory).ReadU8(guard, 0), 0);
    EXPECT_EQ(Find(guard, memory, 0, {0}), std::nullopt);
  }
  EXPECT_EQ(system.GetDSP().ReadAuxiliaryByte(0), 0);
}

TEST(GuestMemories, AreSearchedInBothDirections)
{
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard(guest.system);
  for (const auto& [memory, end] :
       {std::pair(GuestMemory::Auxiliary, 0x1000000u), std::pair(GuestMemory::Physical, RAM_SIZE)})
  {
    GuestMemoryAccessors& accessors = GetGuestMemoryAccessors(memory);
    const std::vector<u8> needle = {1, 2, 3, 4};
    // The middle place crosses 0x8000, and the last one ends with the memory's final byte.
    const u32 places[] = {0x5000, 0x7FFE, end - 4};
    for (const u32 place : places)
      accessors.WriteU32(guard, place, 0x01020304);
    accessors.WriteU16(guard, end - 2, 0x0304);

    // Forward, a match may begin at the start address itself. Backward, it must begin below it:
    // from 0x7FFE the search passes over the match there and finds 0x5000.
    EXPECT_EQ(Find(guard, memory, 0, needle), 0x5000);
    EXPECT_EQ(Find(guard, memory, 0x5000, needle), 0x5000);
    EXPECT_EQ(Find(guard, memory, 0x5001, needle), 0x7FFE);
    EXPECT_EQ(Find(guard, memory, 0x7FFF, needle), end - 4);
    EXPECT_EQ(Find(guard, memory, end - 3, needle), std::nullopt);
    EXPECT_EQ(Find(guard, memory, end - 1, needle, false), end - 4);
    EXPECT_EQ(Find(guard, memory, end - 4, needle, false), 0x7FFE);
    EXPECT_EQ(Find(guard, memory, 0x7FFE, needle, false), 0x5000);
    EXPECT_EQ(Find(guard, memory, 0x5000, needle, false), std::nullopt);
    EXPECT_EQ(Find(guard, memory, 0, needle, false), std::nullopt);
    EXPECT_EQ(Find(guard, memory, 0x5000, {}), std::nullopt);
    EXPECT_EQ(Find(guard, memory, 0x5000, {}, false), std::nullopt);
    // The 4 at the very end has no byte after it, so the match is the 4 at 0x8001, followed by a
    // zero.
    EXPECT_EQ(Find(guard, memory, end - 1, {4, 0}, false), 0x8001);
  }
}

TEST(GuestMemories, ContinueWhereTheGuestSeesThemContinue)
{
  constexpr u32 FIRST = 0x00400000, NEXT = 0x00401000, ALONE = 0x00403000;
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard(guest.system);
  // FIRST and NEXT adjoin for the guest but lie apart in physical memory, at 0x8000 and 0x6000. A
  // needle across them must be found at NEXT - 2. With NEXT and ALONE it is the reverse: physical
  // 0x6FFE to 0x7001 holds the same bytes, but the guest has an unmapped page between them, so
  // that is no match.
  MapPage(guest, FIRST, 0x8000);
  MapPage(guest, NEXT, 0x6000);
  MapPage(guest, ALONE, 0x7000);
  guest.state.msr = PowerPC::MSR_DR;
  guest.system.GetPowerPC().OnMsrChanged();
  guest.Write(0x8FFC, 0x0000AABB);
  guest.Write(0x6000, 0xCCDD0000);
  guest.Write(0x6FFC, 0x0000AABB);  // what follows is not mapped
  guest.Write(0x7000, 0xCCDD0000);

  const std::vector<u8> needle = {0xAA, 0xBB, 0xCC, 0xDD};
  EXPECT_EQ(Find(guard, GuestMemory::Effective, 0, needle), NEXT - 2);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, NEXT - 2, needle), NEXT - 2);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, NEXT - 1, needle), std::nullopt);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, NEXT - 1, needle, false), NEXT - 2);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, NEXT - 2, needle, false), std::nullopt);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, ALONE, {0xBB}, false), NEXT + 0xFFF);
  EXPECT_EQ(Find(guard, GuestMemory::Effective, ALONE, {0xCC}), ALONE);
}
