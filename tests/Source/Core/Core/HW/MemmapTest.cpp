/*
 * Checks guest memory in two ways: by its contents, through the copying functions, and by what the
 * host kernel reports in /proc/self/maps about the views of it. The same memory appears at its
 * physical addresses and again in a logical address space, where BAT entries and page table
 * entries decide what is visible and whether it can be written. The mapping tests therefore
 * compare permissions and offsets page by page, without touching addresses that may be unmapped.
 * Messages to the user are collected by a recorder, which also proves silence where none are due.
 */
#include "Core/HW/Memmap.h"

#include <fstream>
#include <sstream>

#include <gtest/gtest.h>

#include "AlertRecorder.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

// What the kernel says of the page at an address.
struct HostMapping
{
  // As the kernel writes them: "rw-s" is readable, writable, not executable and shared.
  std::string permissions;
  u64 offset = 0;  // in the guest's memory
  bool operator==(const HostMapping&) const = default;
};

static std::ostream& operator<<(std::ostream& stream, const HostMapping& mapping)
{
  return stream << mapping.permissions << " at " << std::hex << mapping.offset;
}

// Address space that is reserved but can't be accessed. The offset stays 0, since FindHostMapping
// sets one for guest memory alone.
static const HostMapping UNMAPPED{"---p"};

// Finds the line whose range holds the pointer. The line gives the offset of its beginning, so the
// distance to the pointer is added: 0x1000 bytes into a range with offset 0x5000 gives 0x6000.
static HostMapping FindHostMapping(const u8* pointer)
{
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);)
  {
    std::istringstream fields(line);
    u64 begin, end, offset;
    char dash;
    std::string permissions;
    fields >> std::hex >> begin >> dash >> end >> permissions >> offset;
    // The end of a range is the first address after it.
    if (u64(pointer) < begin || u64(pointer) >= end)
      continue;
    if (line.find("guest-memory") == line.npos)
      return {permissions};
    return {permissions, offset + (u64(pointer) - begin)};
  }
  return {"none"};
}

class GuestMemory : public testing::Test
{
protected:
  void SetUp() override
  {
    // Has to come before Init, which sets up the extra RAM at 0x10000000 for a Wii. TearDown
    // switches it back because the system is shared with other tests.
    system.SetIsWii(true);
    ASSERT_TRUE(memory.Init());
  }
  void TearDown() override
  {
    memory.Shutdown();
    system.SetIsWii(false);
  }

  Core::System& system = Core::System::GetInstance();
  Memory::MemoryManager& memory = system.GetMemory();
  AlertRecorder alerts;
};

TEST_F(GuestMemory, IsCopiedByPhysicalAddress)
{
  memory.WriteU32(0x11223344, 0x00001000);
  EXPECT_EQ(memory.ReadU32(0xC0001000), 0x11223344u);  // the upper two bits don't count
  EXPECT_EQ(memory.ReadU8(0x00001003), 0x44);
  // The last word of the extra RAM, which is 64 MiB long. From 0x13FFFFF0 on, 0x10 bytes are left.
  memory.WriteU32(0x55667788, 0x13FFFFFC);
  EXPECT_EQ(memory.ReadU32(0x13FFFFFC), 0x55667788u);
  EXPECT_EQ(memory.GetHostSpanForAddress(0x13FFFFF0).size, 0x10u);
  // An empty range raises no alert, even with a null pointer and an address without memory.
  memory.CopyFromEmu(nullptr, 0x05000000, 0);
  EXPECT_EQ(alerts.Take(), "");

  u64 copy = 1;
  // Main RAM ends at 0x01800000, so the range has 4 of its 8 bytes outside. Nothing is copied, not
  // even the half that exists.
  memory.CopyFromEmu(&copy, 0x017FFFFC, sizeof(copy));
  EXPECT_EQ(copy, 1u);
  EXPECT_EQ(alerts.Take(),
            "Oversized range in GetPointerForRange. 8 bytes at 0x017ffffc\n"
            "Invalid range in CopyFromEmu. 8 bytes from 0x017ffffc\n");
  memory.WriteU32(1, 0x05000000);
  EXPECT_EQ(alerts.Take(),
            "Unknown Pointer 0x05000000 PC 0x00000000 LR 0x00000000\n"
            "Invalid range in CopyToEmu. 4 bytes to 0x05000000\n");
}

TEST_F(GuestMemory, IsSeenAgainWhereDataBATsMapIt)
{
  constexpr u32 FLAGS = PowerPC::BAT_VALID | PowerPC::BAT_PLAIN_RAM;
  // One entry for each logical block: the physical address, with the flags in its low bits.
  // Physical addresses must be multiples of the block size for the two not to mix.
  auto table = std::make_unique<PowerPC::BatTable>();
  const auto map = [&](u32 logical, u32 physical, u32 flags)
  { (*table)[logical / Memory::BLOCK_SIZE] = physical | flags; };
  map(0x80000000, 0x00000000, FLAGS);
  map(0x80020000, 0x00020000, FLAGS);
  map(0x80040000, 0x10000000, FLAGS);               // elsewhere: a view of its own
  map(0xC0000000, 0x00000000, PowerPC::BAT_VALID);  // not plain memory
  // One run of blocks that leaves main RAM at its end
  map(0x90000000, 0x017E0000, FLAGS);
  // The first address after main RAM. The block before it must be mapped all the same.
  map(0x90020000, 0x01800000, FLAGS);
  memory.UpdateDBATMappings(table->data());

  const u8* const base = memory.GetLogicalBase();
  // Taken from the kernel, so the test needn't know where the extra RAM lies in the shared memory.
  const u64 extra_ram = FindHostMapping(memory.GetExtraRAM().data).offset;
  struct
  {
    u32 logical;
    HostMapping expected;
  } const cases[] = {
      {0x7FFFF000, UNMAPPED},
      {0x80000000, {"rw-s", 0}},
      {0x8003F000, {"rw-s", 0x3F000}},
      {0x80040000, {"rw-s", extra_ram}},
      {0x80060000, UNMAPPED},
      {0xC0000000, UNMAPPED},
      {0x90000000, {"rw-s", 0x017E0000}},
      {0x90020000, UNMAPPED},
  };
  for (const auto& c : cases)
    EXPECT_EQ(FindHostMapping(base + c.logical), c.expected) << std::hex << c.logical;
  EXPECT_EQ(memory.GetLogicalPageMappingsBase()[0x80040000 / Memory::BLOCK_SIZE],
            memory.GetExtraRAM().data);

  // Writes through the logical view of the second block. The physical view and the copying
  // functions show the byte because they share its memory.
  memory.GetLogicalBase()[0x80030000] = 0x5A;
  EXPECT_EQ(memory.ReadU8(0x00030000), 0x5A);
  EXPECT_EQ(memory.GetPhysicalBase()[0x00030000], 0x5A);

  // The next table replaces all of it.
  table->fill(0);
  // A page table mapping, which the new BAT table has to remove as well.
  memory.AddGuestPageMapping(0x40000000, 0x1000, true);
  memory.UpdateDBATMappings(table->data());
  for (const auto& c : cases)
    EXPECT_EQ(FindHostMapping(base + c.logical), UNMAPPED) << std::hex << c.logical;
  EXPECT_EQ(FindHostMapping(base + 0x40000000), UNMAPPED);
  EXPECT_EQ(memory.GetLogicalPageMappingsBase()[0x80000000 / Memory::BLOCK_SIZE], nullptr);
  EXPECT_EQ(alerts.Take(), "");
}

TEST_F(GuestMemory, IsSeenAgainWhereThePageTableMapsIt)
{
  const u8* const page = memory.GetLogicalBase() + 0x40003000;
  memory.AddGuestPageMapping(0x40003000, 0x00005000, false);
  EXPECT_EQ(FindHostMapping(page), (HostMapping{"r--s", 0x5000}));
  EXPECT_EQ(FindHostMapping(page + 0x1000), UNMAPPED);
  // Mapping the same page again changes its permissions in place.
  memory.AddGuestPageMapping(0x40003000, 0x00005000, true);
  EXPECT_EQ(FindHostMapping(page), (HostMapping{"rw-s", 0x5000}));

  memory.AddGuestPageMapping(0x40004000, 0x00009000, true);
  // Nothing is mapped at 0x7000, which does no harm, and the neighbour at 0x40004000 stays.
  memory.RemovePageTableMappings({0x40003000, 0x7000});
  EXPECT_EQ(FindHostMapping(page), UNMAPPED);
  EXPECT_EQ(FindHostMapping(page + 0x1000), (HostMapping{"rw-s", 0x9000}));
  memory.RemoveAllPageTableMappings();
  EXPECT_EQ(FindHostMapping(page + 0x1000), UNMAPPED);

  // The host has room for a limited number of scattered pages. The rest goes without, in silence.
  for (u32 i = 0; i < 40000; ++i)
    memory.AddGuestPageMapping(0x40000000 + i * 0x2000, i % 0x1000 * 0x1000, true);
  // Here i was 1. The step of 0x2000 leaves a gap after each page, so the host can't join
  // neighbours into one mapping and runs out of room before the last.
  EXPECT_EQ(FindHostMapping(memory.GetLogicalBase() + 0x40002000), (HostMapping{"rw-s", 0x1000}));
  EXPECT_EQ(FindHostMapping(memory.GetLogicalBase() + 0x40000000 + 39999 * 0x2000), UNMAPPED);
  EXPECT_EQ(alerts.Take(), "");
}

TEST_F(GuestMemory, GroupsPagesOnHostsWithLargerOnes)
{
  // A host page of 0x4000 bytes holds four guest pages and can be mapped just as a whole.
  Memory::MemoryManager large_pages(system, 0x4000);
  ASSERT_TRUE(large_pages.Init());
  const u8* const page = large_pages.GetLogicalBase() + 0x40004000;

  for (const u32 offset : {0x0000, 0x3000, 0x1000})
    large_pages.AddGuestPageMapping(0x40004000 + offset, 0x8000 + offset, true);
  // The guest page at 0x40006000 is still missing.
  EXPECT_EQ(FindHostMapping(page), UNMAPPED);
  large_pages.AddGuestPageMapping(0x40006000, 0xA000, false);
  // Complete now, but one read-only page makes the whole host page read-only.
  EXPECT_EQ(FindHostMapping(page), (HostMapping{"r--s", 0x8000}));
  large_pages.AddGuestPageMapping(0x40006000, 0xA000, true);
  EXPECT_EQ(FindHostMapping(page), (HostMapping{"rw-s", 0x8000}));
  // One page that is read-only again makes all of them so, whatever the others say later.
  large_pages.AddGuestPageMapping(0x40006000, 0xA000, false);
  large_pages.AddGuestPageMapping(0x40004000, 0x8000, true);
  EXPECT_EQ(FindHostMapping(page), (HostMapping{"r--s", 0x8000}));
  // Taking away one of the four unmaps the host page.
  large_pages.RemovePageTableMappings({0x40005000});
  EXPECT_EQ(FindHostMapping(page), UNMAPPED);

  // Contiguous, but not on a host page's boundary
  for (const u32 offset : {0x0000, 0x1000, 0x2000, 0x3000})
    large_pages.AddGuestPageMapping(0x40004000 + offset, 0x9000 + offset, true);
  // The host maps from multiples of its page size, and 0x9000 isn't a multiple of 0x4000.
  EXPECT_EQ(FindHostMapping(page), UNMAPPED);

  // A page size that is no power of two: Init succeeds, but page table mappings don't appear.
  Memory::MemoryManager odd_pages(system, 0x3000);
  ASSERT_TRUE(odd_pages.Init());
  odd_pages.AddGuestPageMapping(0x40000000, 0, true);
  EXPECT_EQ(FindHostMapping(odd_pages.GetLogicalBase() + 0x40000000), UNMAPPED);
}
