/*
 * Checks which instruction words the table knows, first by counting the empty slots of each
 * extended table, then against the listing of objdump, and finally by the names and cycles of
 * chosen words.
 */
#include "Core/PowerPC/InstructionTable.h"

#include <set>
#include <string_view>

#include <gtest/gtest.h>

#include "ObjdumpSweep.h"

using namespace PowerPC;

TEST(InstructionTable, FillsTheSlotsOfEachTable)
{
  struct
  {
    // Table 59 is indexed by five bits and so has 32 slots; the others use ten bits and have 1024.
    u32 primary, slots, unknown;
  } const tables[] = {
      {4, 1024, 403}, {19, 1024, 1011}, {31, 1024, 917}, {59, 32, 23}, {63, 1024, 689}};
  for (const auto& table : tables)
  {
    u32 unknown = 0;
    for (u32 xo = 0; xo < table.slots; ++xo)
      unknown += !IsKnownInstruction(table.primary << 26 | xo << 1);
    EXPECT_EQ(unknown, table.unknown) << "table " << table.primary;
  }

  std::set<u32> unknown;
  for (u32 primary = 0; primary < 64; ++primary)
  {
    // The word has only its primary opcode set. 59 is left out because its slot 0 is unknown
    // although the opcode itself is in use.
    if (!IsKnownInstruction(primary << 26) && primary != 59)
      unknown.insert(primary);
  }
  EXPECT_EQ(unknown, (std::set<u32>{0, 1, 2, 5, 6, 9, 22, 30, 58, 62}));
}

TEST(InstructionTable, KnowsWhatObjdumpKnows)
{
  // Instructions that objdump gives to the processor although it lacks them, and the reverse.
  const std::set<std::string_view> only_theirs = {"fsqrt", "fsqrts", "tlbia", "tlbld", "tlbli"};
  const std::set<std::string_view> only_ours = {"mftb"};
  for (const auto& row : OBJDUMP_SWEEP)
  {
    const std::string_view text = row.text, mnemonic = text.substr(0, text.find(' '));
    const bool known =
        only_ours.contains(mnemonic) || (row.on_guest && !only_theirs.contains(mnemonic));
    EXPECT_EQ(IsKnownInstruction(row.word), known) << text;
  }
}

TEST(InstructionTable, NamesTheInstruction)
{
  struct
  {
    u32 word;
    const char* name;
    u32 cycles;
  } const cases[] = {
      {0x00000000, "unknown_instruction", 0},
      {0x7C632214, "addx", 1},
      {0x7C632614, "addox", 1},
      {0x7C6323D6, "divwx", 40},
      {0x1022182A, "ps_add", 1},
      {0x10221FEA, "ps_add", 1},  // the field above the short extended opcode does not count
      {0x1000000E, "psq_stx", 1},
      {0x10000FCE, "psq_stux", 1},
      {0xEC0007FA, "fmaddsx", 1},
      {0x100007EC, "dcbz_l", 1},
  };
  // The second ps_add has 0x3F5 in the ten bits of a long extended opcode. Its low five bits are
  // 21, as in the first one, and they alone decide.
  for (const auto& c : cases)
  {
    EXPECT_STREQ(GetOpInfo(c.word).name, c.name);
    EXPECT_EQ(GetOpInfo(c.word).cycles, c.cycles) << c.name;
  }
}
