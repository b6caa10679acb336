/*
 * Checks the disassembler in two ways. The sweep reduces its output and objdump's text to a
 * mnemonic and numbers, so that notation drops out, and Expected translates the intended
 * differences first. It also collects the instruction slots that objdump knows, and the remaining
 * slots must print as illegal or, for paired singles, as an unknown number. The second test
 * compares exact text, which the sweep cannot judge.
 */
#include <algorithm>
#include <cctype>
#include <set>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Core/Debugger/PPCDisassembler.h"
#include "Source/Core/Core/PowerPC/ObjdumpSweep.h"

using PPCDisassembler::Disassemble;

namespace
{
/// What is meant to differ. `order` picks from objdump's operands.
constexpr struct
{
  // Each digit of order is the index of one of objdump's numbers. With "021", subf 3 4 5 becomes
  // sub 3 5 4. An empty order leaves just the mnemonic, which is what Tokenize returns for
  // "(ill)".
  std::string_view theirs, ours, order;
} DIFFERENCES[] = {
    // named for the difference that they compute, not for the order of the sources
    {"subf", "sub", "021"},
    {"subfo", "subo", "021"},
    {"subfc", "subc", "021"},
    {"subfco", "subco", "021"},
    // printed in the order of the halves
    {"ps_sum0", "ps_sum0", "0132"},
    {"ps_sum1", "ps_sum1", "0213"},
    {"mftb", "mftbl", "0"},
    // hints in rD came later
    {"dcbt", "(ill)", ""},
    {"dcbtst", "(ill)", ""},
    // supervisor and conversion instructions of other processors
    {"tlbld", "(ill)", ""},
    {"tlbli", "(ill)", ""},
    {"rfid", "(ill)", ""},
    {"mtmsrd", "(ill)", ""},
    {"mtsrd", "(ill)", ""},
    {"mtsrdin", "(ill)", ""},
    {"slbmte", "(ill)", ""},
    {"slbmfev", "(ill)", ""},
    {"slbmfee", "(ill)", ""},
    {"rotldi", "(ill)", ""},
    {"sradi", "(ill)", ""},
    {"fctid", "(ill)", ""},
    {"fctidz", "(ill)", ""},
    {"fcfid", "(ill)", ""},
};

using Tokens = std::vector<std::string>;

/// The mnemonic and the numbers among the operands: "lwz r3, 0x0010 (sp)" and "lwz r3,16(r1)" both
/// become lwz 3 16 1. What paired singles spell out ("0=", "[1]", ">=0", "(1/") is no number.
Tokens Tokenize(std::string text)
{
  const std::size_t end = std::min(text.find_first_of(" \t"), text.size());
  Tokens tokens = {text.substr(0, end)};
  if (tokens[0] == "(ill)")
    return tokens;
  // The mnemonic has to go before "sp" is replaced, or the one inside mtspr would be taken for the
  // register.
  text.erase(0, end);
  if (tokens[0].starts_with("rlw"))
    text.resize(std::min(text.find(" ("), text.size()));  // the mask
  if (const std::size_t sp = text.find("sp"); sp != std::string::npos)
    text.replace(sp, 2, "r1");

  for (std::size_t i = 1; i < text.size(); ++i)
  {
    if (!std::isdigit(text[i]))
      continue;
    const char before = text[i - 1];
    std::size_t length;
    const long value = std::stol(text.substr(i), &length, text[i + 1] == 'x' ? 16 : 10);
    // Now at the character after the number, which tells "0=" and "(1/" from operands. At the end
    // of the text this reads the string's terminating zero.
    i += length;
    if (before != '[' && before != '=' && text[i] != '=' && !(before == '(' && text[i] == '/'))
      tokens.push_back(std::to_string(before == '-' ? -value : value));
  }
  return tokens;
}

Tokens Expected(const char* objdump_text)
{
  const Tokens theirs = Tokenize(objdump_text);
  for (const auto& difference : DIFFERENCES)
  {
    if (difference.theirs != theirs[0])
      continue;
    Tokens expected = {std::string(difference.ours)};
    for (char operand : difference.order)
      expected.push_back(theirs.at(1 + operand - '0'));
    return expected;
  }
  return theirs;
}

/// The bits that select an instruction.
u32 Slot(u32 word)
{
  // Primaries 4, 19, 31 and 63 are told apart by ten more bits and 59 by five. For the others the
  // top six bits are enough, so their operands don't make new slots.
  switch (word >> 26)
  {
    case 4:
    case 19:
    case 31:
    case 63:
      return word & 0xFC0007FE;
    case 59:
      return word & 0xFC00003E;
    default:
      return word & 0xFC000000;
  }
}
}  // namespace

TEST(PPCDisassembler, AgreesWithObjdump)
{
  std::set<u32> known;
  for (const auto& row : OBJDUMP_SWEEP)
  {
    EXPECT_EQ(Tokenize(Disassemble(row.word, 0, true)), Expected(row.text)) << row.text;
    known.insert(Slot(row.word));
  }

  for (u32 primary = 0; primary < 64; ++primary)
  {
    for (u32 xo = 0; xo < 1024; ++xo)
    {
      const u32 word = primary << 26 | xo << 1;
      // Words with bits outside their slot would repeat another one: a primary without further
      // selecting bits is tried once, with xo 0. The zero word has a text of its own, "---".
      if (word == 0 || Slot(word) != word || known.contains(word))
        continue;
      // Paired singles never print as illegal: unknown ones show their number, and fields that an
      // instruction does not use are not looked at.
      EXPECT_THAT(Disassemble(word, 0, true), testing::StartsWith(primary == 4 ? "ps_" : "(ill)"));
    }
  }
}

TEST(PPCDisassembler, PrintsOperandsInItsOwnNotation)
{
  // Branches are disassembled at 0x80003100, so a distance of 12 prints 0x8000310C. A backward
  // conditional branch gets "+" and a forward one "-", unless the hint bit turns it round, as in
  // 0x41A2000C. The mask after rlwinm shows the bits of the source: a rotation by 8 that keeps
  // bits 24 to 31 takes them from ff000000.
  struct
  {
    u32 word;
    const char* text;
  } const cases[] = {
      {0x00000000, "\t---"},
      {0x60000000, "nop\t"},
      {0x38600001, "li\tr3, 1"},
      {0x3C608000, "lis\tr3, 0x8000"},
      {0x3863FFFF, "subi\tr3, r3, 1"},
      {0x80610010, "lwz\tr3, 0x0010 (sp)"},
      {0x8061FFF8, "lwz\tr3, -0x0008 (sp)"},
      {0x80628000, "lwz\tr3, -0x8000 (rtoc)"},
      {0xC0230000, "lfs\tf1, 0 (r3)"},
      {0xE8610011, "ldu\tr3, 0x0010 (sp)"},
      {0x4E800020, "blr\t"},
      {0x4182000C, "beq-\t ->0x8000310C"},  // predicted not taken
      {0x4182FFF0, "beq+\t ->0x800030F0"},
      {0x41A2000C, "beq+\t ->0x8000310C"},
      {0x418600AE, "beqa-\tcr1 ->0x000000AC"},
      {0x4280FFF1, "bcl\t20, 0 ->0x800030F0"},
      {0x4200FFF0, "bdnz+\t ->0x800030F0"},
      {0x4BFFFFFD, "bl\t->0x800030FC"},
      {0x7C0802A6, "mflr\tr0"},
      {0x7C73FBA6, "mtspr\tHID4, r3"},
      {0x7C6322A6, "mfspr\tr3, 131"},
      {0x7C6C42E6, "mftbl\tr3"},
      {0x7C632378, "or\tr3, r3, r4"},
      {0x7C641B79, "mr.\tr4, r3"},
      {0x7C6FF120, "mtcr\tr3"},
      {0x7C680120, "mtcrf\t0x80,r3"},
      {0x7C832000, "cmpw\tcr1,r3, r4"},
      {0x2C830005, "cmpwi\tcr1, r3, 5"},
      {0x7FE00008, "trap\t"},
      {0x0FE30005, "twi\t31, r3, 5"},
      {0x5463463E, "rlwinm\tr3, r3, 8, 24, 31 (ff000000)"},
      {0x5463043E, "rlwinm\tr3, r3, 0, 16, 31 (0000ffff)"},
      {0x5463073A, "rlwinm\tr3, r3, 0, 28, 29 (0000000c)"},
      {0x5463F0FE, "rlwinm\tr3, r3, 30, 3, 31 (7ffffffc)"},
      {0x5463003C, "rlwinm\tr3, r3, 0, 0, 30 (fffffffe)"},
      {0x546307C0, "rlwinm\tr3, r3, 0, 31, 0 (80000001)"},
      {0xFC010801, "(ill)\tfc010801"},
      {0x10221810, "ps_8\t---"},
      {0x1022182A, "ps_add\tp1, p2+p3"},
      {0x102220D4, "ps_sum0\tp1, 0=p2+p4, 1=p3"},
      {0xE0232008, "psq_l\tp1, 0x0008(r3), 0, qr2"},
      {0xF0218FF8, "psq_st\tp1, -0x0008(r1), 1, qr0"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Disassemble(c.word, 0x80003100, true), c.text);
  // With false the word's bytes are taken in reverse, so 0x20008060 is read as 0x60800020.
  EXPECT_EQ(Disassemble(0x20008060, 0, false), "ori\tr0, r4, 0x0020");
}
