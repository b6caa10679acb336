/*
 * Checks how guest addresses become physical ones, through BAT blocks, through the page table and
 * through the remembered translations in front of it. The fixture sets up segment 4 and a 64 KB
 * page table, and its Translate method lets tables of cases choose the kind of access at run time.
 * Later tests go through the interpreter and the MMU's read and write methods, to see what a fault
 * leaves in the registers and how an access across a border is split. Most tests write registers
 * or table entries directly, so they must call the matching rebuild, apply or invalidate method
 * before the result counts.
 */
#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/Debugger/MemoryBreakPoints.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Source/Core/Core/PowerPC/MMU/GuestPageTable.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;
using Kind = TranslationOutcome::Kind;

class Translation : public testing::Test
{
protected:
  static constexpr u32 PC = 0x1000;
  static constexpr u32 PAGE = 0x45678000;  // segment 4
  static constexpr u32 VSID = 0x123456;

  // Segment 4 and SDR1 are all that a walk for PAGE needs; each test adds its own entries to the
  // table.
  void SetUp() override
  {
    state.sr[4] = VSID;
    state.spr[SPR_SDR1] = table.GetSDR1();
    mmu.ApplySDR1();
  }

  // The flag is a template argument in the MMU, so a flag known only at run time has to be matched
  // to its instance here.
  TranslationOutcome Translate(TranslationFlag flag, u32 address)
  {
    switch (flag)
    {
      case TranslationFlag::DataPeek:
        return mmu.TranslateForDataPeek(address);
      case TranslationFlag::DataRead:
        return mmu.Translate<TranslationFlag::DataRead>(address);
      case TranslationFlag::DataWrite:
        return mmu.TranslateForDataWrite(address);
      case TranslationFlag::Fetch:
        return mmu.TranslateForFetch(address);
      case TranslationFlag::FetchPeek:
        return mmu.Translate<TranslationFlag::FetchPeek>(address);
    }
    return {};
  }

  // A write to the field alone does not tell the rest of the machine, so OnMsrChanged has to
  // follow it.
  void SetMSR(u32 msr)
  {
    state.msr = msr;
    machine.system.GetPowerPC().OnMsrChanged();
  }

  // Has to be declared first, because the members below are initialised from it.
  TestMachine machine{{.wii = true, .mmu = true}};
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  MMU& mmu = machine.system.GetMMU();
  Memory::MemoryManager& memory = machine.system.GetMemory();
  GuestPageTable table{memory, 0x00100000, 0};
};

// The upper word holds the block's address, a length mask in bits 0x1FFC and two valid bits,
// either of which is enough here. A mask of 0 gives 128 KB and a full one 256 MB. The mask 0x14 of
// the case with a hole lets address bits 0x20000 and 0x80000 vary but not 0x40000: 0x80080000 is
// inside, 0x80040000 is not.
TEST_F(Translation, FollowsTheBATs)
{
  constexpr u32 NOT_MAPPED = 0;
  constexpr u32 PLAIN = BAT_VALID | BAT_PLAIN_RAM, UNCACHED = BAT_VALID | BAT_UNCACHED;
  struct
  {
    const char* what;
    u32 upper, lower;
    u32 address, physical, flags;
  } const cases[] = {
      {"valid for nobody", 0x80001FFC, 0x00000002, 0x80000000, 0, NOT_MAPPED},
      {"valid for the user", 0x80001FFD, 0x00000002, 0x81234567, 0x01234567, PLAIN},
      {"valid for the supervisor", 0x80001FFE, 0x00000002, 0x81234567, 0x01234567, PLAIN},
      {"behind the RAM", 0x80001FFF, 0x00000002, 0x8FFFFFFF, 0x0FFFFFFF, BAT_VALID},
      {"past the largest", 0x80001FFF, 0x00000002, 0x90000000, 0, NOT_MAPPED},
      {"in the smallest", 0x80000003, 0x00400002, 0x8001FFFF, 0x0041FFFF, PLAIN},
      {"past the smallest", 0x80000003, 0x00400002, 0x80020000, 0, NOT_MAPPED},
      {"mask with a hole", 0x80000017, 0x00000002, 0x80080000, 0x00080000, PLAIN},
      {"in that hole", 0x80000017, 0x00000002, 0x80040000, 0, NOT_MAPPED},
      {"write-through", 0x80001FFF, 0x00000042, 0x80003000, 0x00003000, UNCACHED},
      {"inhibited", 0xC0001FFF, 0x00000022, 0xCC008000, 0x0C008000, UNCACHED},
      {"extra RAM", 0x90001FFF, 0x10000002, 0x93FFFFFF, 0x13FFFFFF, PLAIN},
      {"L1", 0xE0000003, 0xE0000002, 0xE0003000, 0xE0003000, PLAIN},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    // Both sets get the same registers, so that one expectation serves reads and fetches.
    for (const u32 first : {SPR_IBAT0U, SPR_DBAT0U})
    {
      state.spr[first] = c.upper;
      state.spr[first + 1] = c.lower;
    }
    mmu.RebuildDataBATTable();
    mmu.RebuildInstructionBATTable();
    // The table has one entry for each 128 KB, so 0x80000000 is found at index 0x4000. With the
    // address masked off only the flags remain.
    EXPECT_EQ(mmu.GetDataBATTable()[c.address >> BAT_BLOCK_SHIFT] & ~BAT_ADDRESS_MASK, c.flags);
    for (const auto flag : {TranslationFlag::DataRead, TranslationFlag::Fetch})
    {
      const TranslationOutcome outcome = Translate(flag, c.address);
      // An address without a block goes on to the page table, which is empty here, and so ends in
      // a page fault.
      EXPECT_EQ(outcome.kind, c.flags ? Kind::Block : Kind::PageFault);
      EXPECT_EQ(outcome.address, c.physical);
      EXPECT_EQ(outcome.uncached, c.flags == UNCACHED);
    }
  }

  // Watched memory is plain no more, but only its own block.
  state.spr[SPR_DBAT0U] = 0x80001FFF;
  state.spr[SPR_DBAT0U + 1] = 0x00000002;
  // The second set counts where the guest switches it on, and comes last.
  state.spr[SPR_DBAT4U] = 0x80000003;
  state.spr[SPR_DBAT4U + 1] = 0x00400002;
  MemoryBreakPoints& checks = machine.system.GetPowerPC().GetMemoryBreakPoints();
  // No rebuild is called after the register writes above, so adding the watch has to bring the
  // table up to date itself. The watched address lies in the block from 0x80020000 to 0x8003FFFF,
  // which is index 0x4001.
  checks.Add({.start_address = 0x80034567, .end_address = 0x80034567, .is_break_on_read = true});
  EXPECT_EQ(mmu.GetDataBATTable()[0x4000], PLAIN);
  EXPECT_EQ(mmu.GetDataBATTable()[0x4001], 0x00020000 | BAT_VALID);
  EXPECT_EQ(mmu.GetDataBATTable()[0x4002], 0x00040000 | PLAIN);
  checks.Clear();
  // From here on DBAT4 overrides DBAT0 in the one block they share, index 0x4000, while index
  // 0x4001 stays with DBAT0 and is plain again without the watch.
  state.spr[SPR_HID4] = 0x02000000;
  mmu.RebuildDataBATTable();
  EXPECT_EQ(mmu.GetDataBATTable()[0x4000], 0x00400000 | PLAIN);
  EXPECT_EQ(mmu.GetDataBATTable()[0x4001], 0x00020000 | PLAIN);
}

// Each case places one entry and states the outcome and the R and C bits it must have afterwards:
// reads and fetches set R, writes set both, peeks and faults set nothing. The VSID of "another
// segment" differs in a bit above the 19 that are hashed, so the walk looks in the right group and
// must refuse the entry by comparing the VSID.
TEST_F(Translation, WalksThePageTable)
{
  constexpr u32 R = 0x100, C = 0x80, INHIBITED = 0x20;
  constexpr u32 FRAME = 0x00ABC000;
  struct
  {
    const char* what;
    TranslationFlag flag;
    u32 segment;
    bool secondary;
    u32 slot, pte2;
    Kind kind;
    u32 new_pte2;
  } const cases[] = {
      {"read", TranslationFlag::DataRead, VSID, false, 0, 0, Kind::Page, R},
      {"write", TranslationFlag::DataWrite, VSID, false, 7, 0, Kind::Page, R | C},
      {"write after a read", TranslationFlag::DataWrite, VSID, true, 0, R, Kind::Page, R | C},
      {"read after a write", TranslationFlag::DataRead, VSID, true, 7, R | C, Kind::Page, R | C},
      {"fetch", TranslationFlag::Fetch, VSID, true, 3, 0, Kind::Page, R},
      {"peek", TranslationFlag::DataPeek, VSID, false, 3, 0, Kind::Page, 0},
      {"peek at code", TranslationFlag::FetchPeek, VSID, true, 3, 0, Kind::Page, 0},
      {"inhibited", TranslationFlag::DataRead, VSID, false, 0, INHIBITED, Kind::Page,
       INHIBITED | R},
      {"no-execute", TranslationFlag::Fetch, VSID | 0x10000000, false, 0, 0, Kind::PageFault, 0},
      {"peek at no-execute", TranslationFlag::FetchPeek, VSID | 0x10000000, false, 0, 0,
       Kind::PageFault, 0},
      {"data there", TranslationFlag::DataRead, VSID | 0x10000000, false, 0, 0, Kind::Page, R},
      {"direct store", TranslationFlag::DataRead, VSID | 0x80000000, false, 0, 0, Kind::DirectStore,
       0},
      {"another segment", TranslationFlag::DataRead, VSID ^ 0x400000, false, 0, 0, Kind::PageFault,
       0},
  };
  for (const bool with_cache : {false, true})
  {
    state.data_cache_on = with_cache;
    for (const auto& c : cases)
    {
      SCOPED_TRACE(testing::Message() << c.what << (with_cache ? " with the data cache" : ""));
      state.sr[4] = c.segment;
      // PAGE is used again in each case, so a translation remembered from the case before would
      // hide the walk.
      mmu.InvalidateTLBEntry(PAGE);
      table.Map(VSID, PAGE, c.secondary, c.slot, FRAME | c.pte2);
      // Map has written to memory, and a line cached earlier would still show the old entry.
      state.data_cache.Reset();
      const TranslationOutcome outcome = Translate(c.flag, PAGE + 0x123);
      EXPECT_EQ(outcome.kind, c.kind);
      EXPECT_EQ(outcome.address, c.kind == Kind::Page ? FRAME + 0x123 : 0u);
      EXPECT_EQ(outcome.uncached, (c.pte2 & INHIBITED) != 0);

      // A page of the same group whose address differs above the hash
      EXPECT_EQ(Translate(c.flag, PAGE ^ 0x04000000).kind,
                c.kind == Kind::DirectStore ? c.kind : Kind::PageFault);

      // The guest's pager finds the bits, also after it has changed the entry beside this one.
      const u32 entry = table.GetEntryAddress(VSID, PAGE, c.secondary, c.slot);
      EXPECT_EQ(mmu.ReadU32(entry + 4), FRAME | c.new_pte2);
      // The neighbour shares a cache line with the entry, so with the cache on this write makes
      // the line dirty and the flush writes all of it to memory. Bits that the walk had set only
      // in memory, past a cached copy, would be lost at this point.
      mmu.WriteU32(0, entry ^ 8);
      state.data_cache.Flush(memory, entry);
      EXPECT_EQ(memory.ReadU32(entry + 4), FRAME | c.new_pte2);
      // Clearing the first word makes the entry invalid, so the next case finds only its own.
      memory.WriteU32(0, entry);
    }
  }
}

TEST_F(Translation, RemembersTwoPagesOfEachSet)
{
  constexpr u32 C = 0x80;
  // The pages are 0x40000 apart and so agree in address bits 12 to 17, which choose one of 64
  // sets.
  const u32 pages[] = {PAGE, PAGE + 0x40000, PAGE + 0x80000};  // of one set
  const auto map = [&](u32 i) { table.Map(VSID, pages[i], false, i, (i + 1) << 12); };
  // Takes the entry out of the table for the length of a peek, which can then succeed only from a
  // remembered translation. Mapping it again also clears R and C in memory, but not in what is
  // remembered.
  const auto is_remembered = [&](u32 i)
  {
    const u32 entry = table.GetEntryAddress(VSID, pages[i], false, i);
    memory.WriteU32(0, entry);
    const bool found = mmu.TranslateForDataPeek(pages[i]).Success();
    map(i);
    return found;
  };
  for (u32 i = 0; i < 3; ++i)
    map(i);

  Translate(TranslationFlag::DataRead, pages[0]);
  Translate(TranslationFlag::DataRead, pages[1]);
  // Using page 0 again makes page 1 the older one. If pages were replaced in order of arrival,
  // page 0 would go instead.
  Translate(TranslationFlag::DataRead, pages[0]);
  Translate(TranslationFlag::DataRead, pages[2]);  // takes the place of the second
  EXPECT_TRUE(is_remembered(0));
  EXPECT_FALSE(is_remembered(1));
  EXPECT_TRUE(is_remembered(2));

  // The first write goes to the page table once more, to leave its bit there.
  const u32 pte2 = table.GetEntryAddress(VSID, pages[0], false, 0) + 4;
  Translate(TranslationFlag::DataWrite, pages[0]);
  EXPECT_TRUE(memory.ReadU32(pte2) & C);
  // Puts back the frame of page 0 without R and C. C stays clear after the next write only if that
  // write no longer reaches the table.
  memory.WriteU32(0x1000, pte2);
  Translate(TranslationFlag::DataWrite, pages[0]);
  EXPECT_FALSE(memory.ReadU32(pte2) & C);

  // Page 1 was pushed out for data above, but a fetch remembers it separately.
  Translate(TranslationFlag::Fetch, pages[1]);
  memory.WriteU32(0, table.GetEntryAddress(VSID, pages[1], false, 1));
  EXPECT_TRUE(Translate(TranslationFlag::FetchPeek, pages[1]).Success());
  mmu.InvalidateTLBEntry(pages[2] & 0x0FFFFFFF);  // whatever the segment
  EXPECT_FALSE(is_remembered(0) || is_remembered(2));
  // The entry of page 1 is still out of the table, so this fails only if the one invalidation
  // reached fetches as well as data.
  EXPECT_FALSE(Translate(TranslationFlag::FetchPeek, pages[1]).Success());
}

// Runs one instruction per case and compares the whole register state with what it was. A vector
// of PC + 4 means that the instruction must pass without an exception. UNTOUCHED is a mark put
// into the registers beforehand, to show which of them a fault has left alone.
TEST_F(Translation, FaultsLeaveTheirCauseAndNothingElse)
{
  constexpr u32 READ = 0x40000000, WRITE = 0x42000000, UNTOUCHED = 0x1234;
  constexpr u32 SEGMENT_T = 0x50000000, SEGMENT_N = 0x60000000;
  constexpr u32 MSR = MSR_DR | MSR_FP;
  state.sr[5] = 0x80000000;
  state.sr[6] = 0x10000000 | VSID;
  // The page does exist, so nothing but the no-execute bit of its segment can refuse the fetch.
  table.Map(VSID, SEGMENT_N, false, 0, 0x00300000);
  state.spr[SPR_HID0] = 0x4000;
  state.spr[SPR_HID2] = 0xB0000000;
  state.data_cache_on = true;

  struct
  {
    const char* text;
    u32 word;  // 0: the address is fetched from
    u32 address, vector, dsisr;
  } const cases[] = {
      {"lwz r3,0(r4)", 0x80640000, PAGE, 0x300, READ},
      {"lwzu r3,16(r4)", 0x84640010, PAGE, 0x300, READ},
      {"lfsu f3,16(r4)", 0xC4640010, PAGE, 0x300, READ},
      {"lfdu f3,16(r4)", 0xCC640010, PAGE, 0x300, READ},
      {"psq_lu f3,16(r4)", 0xE4640010, PAGE, 0x300, READ},
      {"stwu r3,16(r4)", 0x94640010, PAGE, 0x300, WRITE},
      {"stfsu f3,16(r4)", 0xD4640010, PAGE, 0x300, WRITE},
      {"psq_stu f3,16(r4)", 0xF4640010, PAGE, 0x300, WRITE},
      {"lwz from a direct-store segment", 0x80640000, SEGMENT_T, 0x300, READ},
      {"dcbz r0,r4", 0x7C0027EC, PAGE, 0x300, WRITE},
      {"dcbf r0,r4", 0x7C0020AC, PAGE, 0x300, WRITE},
      {"dcbst r0,r4", 0x7C00206C, PAGE, 0x300, WRITE},
      {"dcbi r0,r4", 0x7C0023AC, PAGE, PC + 4, UNTOUCHED},
      {"dcbz in a direct-store segment", 0x7C0027EC, SEGMENT_T, PC + 4, UNTOUCHED},
      {"fetch", 0, PAGE, 0x400, UNTOUCHED},
      {"fetch from a direct-store segment", 0, SEGMENT_T, 0x400, UNTOUCHED},
      {"fetch from a no-execute segment", 0, SEGMENT_N, 0x400, UNTOUCHED},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    // Instructions at PC are fetched without translation, so only their data access can fault. The
    // fetch cases turn translation on and start at the bad address itself.
    SetMSR(c.word ? MSR : MSR | MSR_IR);
    memory.WriteU32(c.word, PC);
    state.pc = c.word ? PC : c.address;
    state.spr[SPR_DSISR] = state.spr[SPR_DAR] = state.spr[SPR_SRR0] = state.spr[SPR_SRR1] =
        UNTOUCHED;
    state.gpr[4] = c.address;
    // A load that faults must change neither half of the target, and old_gpr shows that the update
    // forms leave r4 alone.
    state.ps[3] = {1, 2};
    const auto old_gpr = state.gpr;
    machine.system.GetInterpreter().SingleStep();

    EXPECT_EQ(state.pc, c.vector);
    EXPECT_EQ(state.gpr, old_gpr);
    EXPECT_EQ(state.ps[3].ps0, 1u);
    EXPECT_EQ(state.ps[3].ps1, 2u);
    EXPECT_EQ(state.spr[SPR_DSISR], c.dsisr);
    // Words from 0x80000000 up carry a displacement, so lwzu at PAGE must report PAGE + 16. The
    // psq forms use only twelve of these bits, but the others are 0 here. The cache instructions
    // begin with 7 and add nothing.
    const u32 displacement = c.word >> 28 >= 8 ? c.word & 0xFFFF : 0;
    EXPECT_EQ(state.spr[SPR_DAR], c.vector == 0x300 ? c.address + displacement : UNTOUCHED);
    if (c.vector == PC + 4)
      continue;
    EXPECT_EQ(state.spr[SPR_SRR0], c.word ? PC : c.address);
    EXPECT_EQ(state.spr[SPR_SRR1], c.word ? MSR : MSR | MSR_IR | 0x40000000);
  }
}

// Moves an access across a page border and a block border one byte at a time, from wholly behind
// to wholly before it, and looks for each byte in physical memory.
TEST_F(Translation, TakesEachPartOfAnAccessToItsOwnPage)
{
  // Pages and blocks that are neighbours only where the guest sees them
  table.Map(VSID, PAGE, false, 0, 0x00300000);
  table.Map(VSID, PAGE + 0x1000, false, 0, 0x00200000);
  state.spr[SPR_DBAT0U] = 0x80000003;
  state.spr[SPR_DBAT0U + 1] = 0x00400002;
  state.spr[SPR_DBAT0U + 2] = 0x80020003;
  state.spr[SPR_DBAT0U + 3] = 0x00600002;
  mmu.RebuildDataBATTable();
  SetMSR(MSR_DR);
  struct
  {
    u32 border, before, after;
  } const places[] = {{PAGE + 0x1000, 0x00301000, 0x00200000},
                      {0x80020000, 0x00420000, 0x00600000}};
  for (const auto& place : places)
  {
    for (u32 bytes_before = 0; bytes_before <= 8; ++bytes_before)
    {
      SCOPED_TRACE(bytes_before);
      const u32 address = place.border - bytes_before;
      // Collects the bytes in big-endian order from the two physical places. With three bytes
      // before the page border, 0x11 to 0x33 stand from 0x00300FFD and 0x44 begins at 0x00200000.
      const auto read_back = [&](u32 size)
      {
        u64 value = 0;
        for (u32 i = 0; i < size; ++i)
        {
          value = value << 8 | memory.ReadU8(i < bytes_before ? place.before - bytes_before + i
                                                              : place.after + i - bytes_before);
        }
        return value;
      };
      mmu.WriteU64(0x1122334455667788, address);
      EXPECT_EQ(read_back(8), 0x1122334455667788u);
      EXPECT_EQ(mmu.ReadU64(address), 0x1122334455667788u);
      EXPECT_EQ(mmu.HostReadU64(guard, address), 0x1122334455667788u);
      EXPECT_EQ(mmu.ReadU32(address), 0x11223344u);
      EXPECT_EQ(mmu.ReadU16(address), 0x1122u);
      mmu.WriteU32(0xA1A2A3A4, address);
      EXPECT_EQ(read_back(4), 0xA1A2A3A4u);
      mmu.WriteU16(0xB1B2, address);
      // The last two bytes still come from the 32-bit write, which shows that the 16-bit one did
      // not reach too far.
      EXPECT_EQ(read_back(4), 0xB1B2A3A4u);
      mmu.HostWriteU32(guard, 0xC1C2C3C4, address);
      EXPECT_EQ(read_back(4), 0xC1C2C3C4u);
    }
  }
  EXPECT_EQ(state.pending_exceptions, 0u);

  // Behind the second page there is none.
  const u32 end = PAGE + 0x2000;
  mmu.WriteU32(0x11223344, end - 2);
  EXPECT_EQ(state.pending_exceptions, EXCEPTION_DSI);
  // The address reported is the first one in the missing page, not end - 2 where the access began.
  EXPECT_EQ(state.spr[SPR_DAR], end);
  state.pending_exceptions = 0;
  // The half of the write that had a page was stored, and the half of the read that has none comes
  // back as 0.
  EXPECT_EQ(mmu.ReadU32(end - 2), 0x11220000u);
  EXPECT_EQ(state.pending_exceptions, EXCEPTION_DSI);
  EXPECT_EQ(state.spr[SPR_DAR], end);
}

// Without the MMU option these addresses work although no table or segment is set up. All three
// agree in their low 25 bits, 0x1004, and have to reach the same word.
TEST(FakeVirtualMemory, NeedsNoPageTable)
{
  TestMachine machine;
  const Core::CPUThreadGuard guard(machine.system);
  MMU& mmu = machine.system.GetMMU();
  machine.state.msr = MSR_DR | MSR_IR;
  mmu.WriteU32(0x12345678, 0x40001004);
  EXPECT_EQ(mmu.ReadU32(0x7E001004), 0x12345678u);
  EXPECT_EQ(mmu.HostReadU32(guard, 0x4E001004), 0x12345678u);
  EXPECT_EQ(mmu.FetchInstruction(0x40001004), 0x12345678u);
}
