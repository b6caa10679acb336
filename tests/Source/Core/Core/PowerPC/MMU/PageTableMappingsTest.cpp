/*
 * Makes random changes to a guest page table and checks after each batch that the host's view of
 * logical memory matches what the guest would see. HostProbe asks the kernel whether a host
 * pointer can be read and written, and which word stands there. The fixture gives the machine's
 * JIT interface a listening core for the length of the test. The test works out each expected view
 * from the page table and a peek translation, then compares it with the probe, both after table
 * changes and after first uses of pages.
 */
#include <fcntl.h>
#include <unistd.h>
#include <random>

#include <gtest/gtest.h>

#include "Common/Swap.h"
#include "Core/Core.h"
#include "Core/Debugger/MemoryBreakPoints.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Source/Core/Core/PowerPC/ListeningCore.h"
#include "Source/Core/Core/PowerPC/MMU/GuestPageTable.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;

/// Asks the host what stands at a pointer that may lead nowhere.
class HostProbe
{
public:
  struct Result
  {
    bool readable = false, writeable = false;
    u32 word = 0;
    bool operator==(const Result&) const = default;
  };

  // Without O_NONBLOCK a read from an empty pipe would wait for ever instead of failing.
  HostProbe() { EXPECT_EQ(pipe2(m_pipe, O_NONBLOCK), 0); }
  ~HostProbe()
  {
    close(m_pipe[0]);
    close(m_pipe[1]);
  }

  // Sends four bytes from the pointer through the pipe and back to the same place. A bad address
  // makes the system call fail instead of raising a signal, and the memory keeps its contents.
  Result Look(u8* pointer)
  {
    Result result;
    // The kernel refuses what a load or a store would die of.
    if (write(m_pipe[1], pointer, 4) != 4)
      return result;
    result.readable = true;
    result.writeable = read(m_pipe[0], pointer, 4) == 4;
    if (!result.writeable)
    {
      // The refused read left its bytes in the pipe, where the next call would take them for its
      // own.
      EXPECT_EQ(read(m_pipe[0], &result.word, 4), 4);
    }
    result.word = Common::ReadBigEndian<u32>(pointer);
    return result;
  }

private:
  int m_pipe[2];
};

static std::ostream& operator<<(std::ostream& stream, const HostProbe::Result& result)
{
  return stream << (result.readable ? "r" : "-") << (result.writeable ? "w " : "- ") << std::hex
                << result.word;
}

class PageTableMappings : public testing::Test
{
protected:
  void SetUp() override { jit.SetCore(std::make_unique<ListeningCore>(heard)); }
  // Runs before the members are destroyed, so the core that was given heard is gone before heard
  // is.
  void TearDown() override { jit.SetCore(nullptr); }

  TestMachine machine{{.wii = true, .mmu = true}};
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  MMU& mmu = machine.system.GetMMU();
  Memory::MemoryManager& memory = machine.system.GetMemory();
  MemoryBreakPoints& checks = machine.system.GetPowerPC().GetMemoryBreakPoints();
  JitInterface& jit = machine.system.GetJitInterface();
  std::string heard;
};

TEST_F(PageTableMappings, ShowTheHostWhatTheGuestSees)
{
  constexpr u32 R = 0x100, C = 0x80, UNCACHED = 0x60;
  constexpr u32 TABLE = 0x00100000, FRAMES = 0x00400000, FRAME_COUNT = 16;
  // With a table mask of 0, ten bits of the hash choose the group. Page 0 falls into group 0 with
  // VSID 0, but into group 0x3FF with 0x00FFFF or 0x8003FF, which is also the secondary group of
  // the first.
  constexpr u32 VSIDS[] = {0x000000, 0x00FFFF, 0x8003FF, 0x12B400};
  // The first four differ only in bits that a small table's hash leaves out.
  constexpr u32 OFFSETS[] = {0x0000000, 0x0400000, 0x0800000, 0x1000000, 0x0001000, 0xFFFF000};

  // Each frame begins with its own address, so a word read through a view names the frame behind
  // it: 0x00403000 is the fourth.
  for (u32 i = 0; i < FRAME_COUNT; ++i)
    memory.WriteU32(FRAMES + i * 0x1000, FRAMES + i * 0x1000);
  const auto set_translation = [&](bool on)
  {
    state.msr = on ? MSR_DR : 0;
    machine.system.GetPowerPC().OnMsrChanged();
  };

  std::mt19937 random(1);
  const auto pick = [&](u32 count) { return u32(random() % count); };
  HostProbe probe;
  u32 mapped = 0;
  // The table grows and then returns to its first size, so the views have to follow SDR1 both
  // ways.
  for (const u32 table_mask : {0u, 1u, 7u, 0u})
  {
    GuestPageTable table(memory, TABLE, table_mask);
    state.spr[SPR_SDR1] = table.GetSDR1();
    mmu.ApplySDR1();

    const auto check_all = [&](u32 segments)
    {
      for (u32 segment = 0; segment < segments; ++segment)
      {
        for (const u32 offset : OFFSETS)
        {
          const u32 page = segment << 28 | offset;
          const u32 sr = state.sr[segment];
          // The top bit marks a direct-store segment, which has no pages whatever the table holds.
          const u32 entry = sr >> 31 ? 0 : table.Find(sr & 0xFFFFFF, page);
          const u32 pte2 = entry ? memory.ReadU32(entry + 4) : 0;
          const TranslationOutcome outcome = mmu.TranslateForDataPeek(page);
          const bool in_block = outcome.kind == TranslationOutcome::Kind::Block;
          HostProbe::Result expected;
          if (in_block)
          {
            expected = {true, true, memory.ReadU32(outcome.address)};
          }
          else
          {
            ASSERT_EQ(outcome.Success(), entry != 0);
            ASSERT_EQ(outcome.address, pte2 & 0xFFFFF000);
            // A page needs a view once it has been used, and may be written through it once it has
            // been written.
            if (pte2 & R && !(pte2 & UNCACHED) && !checks.OverlapsRange(page, 0x1000))
              expected = {true, (pte2 & C) != 0, outcome.address};
          }
          // Counted so that a run in which hardly anything was mapped cannot pass.
          mapped += expected.readable;
          ASSERT_EQ(probe.Look(memory.GetLogicalBase() + page), expected)
              << std::hex << page << " by the entry at " << entry;
        }
      }
    };

    constexpr u32 SEGMENTS = 4;
    for (u32 round = 0; round < 250; ++round)
    {
      SCOPED_TRACE(testing::Message() << "table mask " << table_mask << ", round " << round);
      set_translation(false);
      for (u32 i = pick(6); i > 0; --i)
      {
        const u32 vsid = VSIDS[pick(4)], page = OFFSETS[pick(6)];
        const bool secondary = pick(2);
        const u32 slot = pick(8);
        const u32 entry = table.GetEntryAddress(vsid, page, secondary, slot);
        // C may come without R here, which must not give a view.
        const u32 pte2 = (FRAMES + pick(FRAME_COUNT) * 0x1000) | (pick(4) ? R : 0) |
                         (pick(2) ? C : 0) | (pick(8) ? 0 : 0x20);
        switch (pick(6))
        {
          case 0:
            memory.WriteU32(0, entry);
            break;
          case 1:  // only the second word
            memory.WriteU32(pte2, entry + 4);
            break;
          case 2:  // one that no walk finds, as it stands in the wrong group
            // With a table mask of 0 the flipped bit even leads out of the 64 KB table, for
            // example from 0x00100000 to 0x00110000.
            memory.WriteU32(GuestPageTable::GetFirstWord(vsid, page, secondary), entry ^ 0x10000);
            break;
          default:
            table.Map(vsid, page, secondary, slot, pte2);
        }
      }
      // The writes above go straight to memory, so remembered translations have to be dropped
      // here. The segment does not matter to this call, so one for each offset is enough.
      for (const u32 offset : OFFSETS)
        mmu.InvalidateTLBEntry(offset);
      switch (pick(12))
      {
        case 0:
        case 1:
          state.sr[pick(SEGMENTS)] = VSIDS[pick(4)] | (pick(6) ? 0 : 0x80000000);
          mmu.SegmentRegistersChanged();
          break;
        case 2:
          // The block covers 128 KB from 0x10000000, so it takes over offsets 0 and 0x1000 of
          // segment 1 and leaves the others to the page table.
          state.spr[SPR_DBAT0U] = pick(2) ? 0x10000003 : 0;
          state.spr[SPR_DBAT0U + 1] = 0x00400002;
          mmu.RebuildDataBATTable();
          break;
        case 3:
          checks.Add({.start_address = 0x20000010, .end_address = 0x20000010});
          break;
        case 4:
          checks.Clear();
          break;
      }
      set_translation(true);
      // An ASSERT inside the lambda leaves only the lambda; this wrapper ends the test as well.
      ASSERT_NO_FATAL_FAILURE(check_all(SEGMENTS));

      // First uses of pages bring views without another look at the table.
      for (u32 i = 0; i < 4; ++i)
      {
        // Offset 0x10 spares the first word of the frame, which check_all compares, and in segment
        // 2 it hits the watched address.
        const u32 address = pick(SEGMENTS) << 28 | OFFSETS[pick(6)] | 0x10;
        if (pick(2))
          mmu.ReadU32(address);
        else
          mmu.WriteU32(i, address);
        state.pending_exceptions = 0;
      }
      ASSERT_NO_FATAL_FAILURE(check_all(SEGMENTS));
    }
    // This is the size of the largest table, eight times 64 KB, so the next one starts empty.
    memory.CopyToEmu(TABLE, std::vector<u8>(0x80000).data(), 0x80000);
  }
  EXPECT_GT(mapped, 5000u);

  checks.Clear();
  // The core has to go before the refresh, which is then expected to leave no page view behind.
  jit.SetCore(nullptr);
  mmu.RefreshPageTableMappings();
  state.spr[SPR_DBAT0U] = 0;
  mmu.RebuildDataBATTable();
  for (const u32 offset : OFFSETS)
    EXPECT_FALSE(probe.Look(memory.GetLogicalBase() + offset).readable);
}
