/*
 * Compares the disassembler with objdump over the opcode maps in 16-, 32- and 64-bit mode, then
 * pins chosen texts and table entries. `EverySlot` makes the instructions, `Walker` and
 * `HostObjdump` read the same bytes, and `Read` reduces both texts to a mnemonic and its
 * registers. Filters let known differences pass, and the others are collected and reported at the
 * end. Since a filter could hide an instruction altogether, each mnemonic of ours must also be
 * confirmed by objdump at least once, apart from a few that are excused.
 */
#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "Source/Core/Common/X64/HostObjdump.h"
#include "Walker.h"

using namespace HostX86;

namespace
{
using Bytes = std::vector<u8>;

// Takes `a` by value, so that a chain starting with `std::move(code)` goes on filling one buffer
// instead of copying it for each slot.
Bytes operator+(Bytes a, const Bytes& b)
{
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Cuts at everything but letters, digits, `_` and `.`, so `[rax+rcx*8-0x10]` gives `rax`, `rcx`,
// `8` and `0x10`. The last word is the one being built; a separator starts a new one only if it
// isn't empty, and an empty one left at the end is dropped.
std::vector<std::string> Words(std::string_view text)
{
  std::vector<std::string> words(1);
  for (const char c : text)
  {
    if (std::isalnum(c) || c == '_' || c == '.')
      words.back() += c;
    else if (!words.back().empty())
      words.emplace_back();
  }
  if (words.back().empty())
    words.pop_back();
  return words;
}

std::set<std::string> SetOf(std::string_view text)
{
  const std::vector<std::string> words = Words(text);
  return {words.begin(), words.end()};
}

/// One operand in a register and one in memory; for an opcode that ModRM extends, all extensions.
std::vector<Bytes> ModRMs(bool is_group, bool names_instructions)
{
  std::vector<Bytes> choices;
  // If `reg` only names a register, the value 1 stands for all eight; in a group each value is
  // another instruction.
  for (u8 reg = is_group ? 0 : 1; reg < (is_group ? 8 : 2); ++reg)
  {
    // 0x44 is mode 1 with `rm` 4: a SIB byte and a displacement follow, here `[rsi+rbx*4+0x50]`
    // with 32-bit registers or wider. With 16-bit addresses it means `[si]` plus a displacement,
    // which is then 0x9E, and 0x50 is left to whatever follows.
    choices.push_back({u8(0x44 | reg << 3), 0x9E, 0x50});
    // Mode 3 names a register by `rm`. Where that field chooses the instruction too, all eight
    // values are tried, otherwise 6 stands for them.
    for (u8 rm = names_instructions ? 0 : 6; rm < (names_instructions ? 8 : 7); ++rm)
      choices.push_back({u8(0xC0 | reg << 3 | rm)});
  }
  return choices;
}

/// An instruction for every slot of every map, without its immediates.
std::vector<Bytes> EverySlot(int mode_bits)
{
  const auto among = [](u8 opcode, const Bytes& list)
  { return std::ranges::count(list, opcode) != 0; };
  // 0x0F leads to the larger maps and the others are prefixes, so none of them is an instruction
  // by itself.
  const Bytes prefixes{0x0F, 0x26, 0x2E, 0x36, 0x3E, 0x64, 0x65, 0x66, 0x67, 0xF0, 0xF2, 0xF3};
  // In these opcodes the `reg` field of ModRM chooses the instruction; the lists are for the
  // one-byte, the 0F and the VEX or XOP maps.
  const Bytes groups{0x80, 0x81, 0x82, 0x83, 0x8C, 0x8E, 0xC0, 0xC1, 0xC6,
                     0xC7, 0xD0, 0xD1, 0xD2, 0xD3, 0xF6, 0xF7, 0xFE, 0xFF};
  const Bytes groups_0f{0x00, 0x01, 0x0D, 0x18, 0x71, 0x72, 0x73, 0xAE, 0xBA, 0xC7};
  const Bytes groups_vex{0x01, 0x02, 0x12, 0x71, 0x72, 0x73, 0xAE, 0xF3};
  // 0x66, 0xF3 and 0xF2 can choose another instruction in the larger maps, so each opcode there is
  // tried with them and without. 64-bit mode adds REX bytes: 0x48 sets W, 0x4A W and X, 0x4D W, R
  // and B. REX counts only right before the opcode, hence after 0x66.
  std::vector<Bytes> leads{{}, {0x66}, {0xF3}, {0xF2}};
  if (mode_bits == 64)
    leads.insert(leads.end(), {{0x4D}, {0x66, 0x4A}, {0xF3, 0x48}, {0xF2, 0x48}});

  std::vector<Bytes> slots;
  const auto add = [&](const Bytes& start, bool is_group, bool names_instructions = false)
  {
    for (const Bytes& modrm : ModRMs(is_group, names_instructions))
      slots.push_back(start + modrm);
  };
  for (int number = 0; number < 256; ++number)
  {
    const u8 op = u8(number);
    // objdump takes FWAIT for a prefix too, and newer ones know REX2.
    const bool is_prefix =
        among(op, prefixes) || op == 0x9B || (mode_bits == 64 && (op >> 4 == 4 || op == 0xD5));
    // The x87 opcodes 0xD8 to 0xDF share their upper five bits.
    const bool is_x87 = op >> 3 == 0xD8 >> 3;
    for (const Bytes& lead : leads)
    {
      // With ModRM 0, 0x8F is POP, and outside 64-bit mode 0xC4 and 0xC5 are LES and LDS. Other
      // values can begin an XOP or VEX prefix, and those get their own slots below.
      if (op == 0x8F || op == 0xC4 || op == 0xC5)
        slots.push_back(lead + Bytes{op, 0x00});
      else if (!is_prefix && !among(lead.empty() ? 0 : lead[0], {0xF2, 0xF3}))
        add(lead + Bytes{op}, is_x87 || among(op, groups), is_x87 && lead.empty());
      // These three lead on to further maps, which are filled separately below.
      if (!among(op, {0x0F, 0x38, 0x3A}))
        add(lead + Bytes{0x0F, op}, among(op, groups_0f), op == 0x01 || op == 0xAE);
      add(lead + Bytes{0x0F, 0x38, op}, false);
      add(lead + Bytes{0x0F, 0x3A, op}, false);
    }
    // 3DNow! has its opcode last, after the operands: 0xCE names two registers, 0x4E with 0x10 a
    // register and memory.
    slots.push_back({0x0F, 0x0F, 0xCE, op});
    slots.push_back({0x0F, 0x0F, 0x4E, 0x10, op});

    // R, X and B are stored inverted. 0x40 thus turns R and B on and X off. Outside 64-bit mode
    // the upper two bits must be 1, because otherwise the bytes are LES with a memory operand, and
    // 0xE0 turns all three off.
    const u8 rxb = mode_bits == 64 ? 0x40 : 0xE0;
    // 0x78 has W and L clear, 0x7C sets L, 0xF8 sets W and 0xFC both. The four bits in between
    // hold an extra register, inverted, so that all ones mean register 0 or none. The lowest two,
    // filled by `pp`, stand for no prefix, 66, F3 or F2.
    for (const u8 w_l : {0x78, 0x7C, 0xF8, 0xFC})
    {
      for (u8 map = 0; map < 3; ++map)
      {
        add({0x8F, u8(rxb + 8 + map), w_l, op}, among(op, groups_vex));
        for (u8 pp = 0; pp < 4; ++pp)
          add({0xC4, u8(rxb + 1 + map), u8(w_l + pp), op}, among(op, groups_vex));
      }
    }
    // The short form of VEX: 0xE9 has the extra register 2, stored inverted as 1101, L clear and
    // the prefix 66.
    add({0xC5, 0xE9, op}, false);
  }
  // The loop passes over FWAIT among the one-byte opcodes, so it gets its slot here.
  slots.push_back({0x9B});
  return slots;
}

// What both sides must agree on; numbers and operand sizes are written too differently to compare.
struct Reading
{
  std::string mnemonic;
  std::vector<std::string> registers;
};

bool IsRegister(const std::string& word)
{
  static const std::set<std::string> NAMES = []
  {
    std::set<std::string> names;
    const RegisterNames& n = INTEL_NAMES;
    for (const auto& table : {n.words, n.dwords, n.qwords, n.bytes_with_rex})
      names.insert(table.begin(), table.end());
    for (const auto& table : {n.legacy_bytes, n.segments})
      names.insert(table.begin(), table.end());
    for (int i = 0; i < 16; ++i)
    {
      for (const char* file : {"xmm", "ymm", "mm", "cr", "dr", "st"})
        names.insert(file + std::to_string(i));
    }
    return names;
  }();
  return NAMES.contains(word);
}

// Takes the first word that isn't a prefix as the mnemonic and keeps the registers after it in
// their order. `add dword ptr [rax+rcx*8-0x10], edx` gives `add` with `rax`, `rcx` and `edx`.
// `Words` cuts `st(3)` into `st` and `3`, which are joined to `st3`, and a bare `st` becomes
// `st0`.
Reading Read(std::string_view text)
{
  static const auto UNUSED_PREFIXES = SetOf("data16 data32 repz repnz bnd");
  Reading reading;
  const std::vector<std::string> words = Words(text);
  for (std::size_t i = 0; i < words.size(); ++i)
  {
    const std::string& word = words[i];
    // objdump may write `{vex}` or a REX byte such as `rex.W` in front of the mnemonic.
    if (reading.mnemonic.empty() && word != "vex" && !word.starts_with("rex") &&
        !UNUSED_PREFIXES.contains(word))
      reading.mnemonic = word;
    else if (word == "st")
      reading.registers.push_back(
          i + 1 < words.size() && words[i + 1].size() == 1 ? "st" + words[i + 1] : "st0");
    else if (IsRegister(word))
      reading.registers.push_back(word);
  }
  return reading;
}

/// Ours, then objdump's.
bool IsSameName(const std::string& ours, const std::string& theirs)
{
  // A multimap, because one name of ours can have several counterparts, as `mov` has `movabs` and
  // `movsxd`.
  static const std::multimap<std::string, std::string> SPELLINGS = {
      {"feni", "fneni"},        {"fdisi", "fndisi"}, {"fsetpm", "fnsetpm"},
      {"ud2a", "ud2"},          {"ud2b", "ud1"},     {"multibyte", "nop"},
      {"prefetch_hint", "nop"}, {"jcxz", "jecxz"},   {"iretd", "iret"},
      {"pushad", "pusha"},      {"popad", "popa"},   {"pushfd", "pushf"},
      {"popfd", "popf"},        {"pushfq", "pushf"}, {"popfq", "popf"},
      {"mov", "movabs"},        {"mov", "movsxd"},   {"nop", "xchg"},
      {"xchg", "nop"},          {"vmovq", "vmovd"},  // outside 64-bit mode the processor ignores W
  };
  const auto [first, last] = SPELLINGS.equal_range(ours);
  // objdump marks an operand size that no operand shows.
  const bool is_suffixed =
      theirs.starts_with(ours) && SetOf("w d q 64").contains(theirs.substr(ours.size()));
  // For `iret` and `iretw` the rest is `w`, which passes. Equal names leave an empty rest, which
  // is not in the set, so they are compared by themselves.
  return ours == theirs || is_suffixed ||
         std::any_of(first, last, [&](const auto& pair) { return pair.second == theirs; });
}

// Tells the instructions of objdump that the comparison leaves aside. The list holds beginnings,
// so the lone `k` covers whatever starts with that letter. An entry must not fit an instruction of
// ours: its slots would be skipped, and the last check would then miss its confirmation. Names of
// the form `cmp...xadd` and moves of test registers `tr` have no beginning of their own and are
// told apart separately.
bool BelongsToAnotherExtension(const std::string& text, const std::string& mnemonic)
{
  static const auto BEGINNINGS = Words(
      "aadd aand aor axor aesdec128 aesdec256 aesdecwide aesenc128 aesenc256 aesencwide bnd "
      "cldemote clflushopt clrssbsy clui clwb clzero encl encodekey enqcmd eret frstpm gf2p8 "
      "incssp invlpgb k ldtilecfg lkgs llwpcb loadiwkey lwp mcommit monitorx movdir movrs mwaitx "
      "pbndkb pconfig prefetchrst prefetchwt1 psmash ptwrite pvalidate rdmsrlist rdpid rdpkru "
      "rdpru rdssp rmp rstorssp saveprevssp seam senduipi serialize setssbsy slwpcb sttilecfg stui "
      "tdcall tdp testui tile tlbsync tpause uiret umonitor umwait urdmsr uwrmsr vbcstne vcvtne "
      "vgf2p8 vmgexit vpdp vpmadd52 vsha512 vsm3 vsm4 wbnoinvd wrmsrlist wrmsrns wrpkru wrss wruss "
      "xend xresldtrk xrstors xsaves xsusldtrk xtest");
  const bool is_cmpccxadd = mnemonic.starts_with("cmp") && mnemonic.ends_with("xadd");
  const bool moves_test_register = mnemonic == "mov" && text.find("tr") != std::string::npos;
  return is_cmpccxadd || moves_test_register ||
         std::ranges::any_of(BEGINNINGS, [&](const auto& b) { return mnemonic.starts_with(b); });
}

/// Where the tables say "only without a prefix", objdump may let one pass.
bool HasRefusedPrefix(const Bytes& slot, const std::string& text, const std::string& mnemonic)
{
  static const auto WITHOUT_PREFIX = SetOf("rdrand rdseed vldmxcsr vstmxcsr vzeroupper vzeroall");
  // In a VEX prefix of three bytes the lowest two bits of the last one stand for the prefix. The
  // 0xE9 that follows 0xC5 in the slots carries 66 in the same place.
  const bool has_prefix = slot[0] == 0xC4 ? (slot[2] & 3) != 0 : slot[0] == 0x66 || slot[0] == 0xC5;
  // A text that begins with `data16` or `rep` shows a prefix that objdump could not make part of
  // the instruction.
  return text.starts_with("data") || text.starts_with("rep") ||
         (has_prefix && WITHOUT_PREFIX.contains(mnemonic));
}

/// Encodings that no assembler makes, and whose registers objdump names by a bit that is ignored.
bool HasIgnoredSize(const Bytes& slot, const std::string& mnemonic, int mode_bits)
{
  // These work on a 16-bit selector, whatever width the register's name suggests.
  static const auto OF_SELECTORS = SetOf("arpl lldt ltr verr verw");
  // The length 6 picks out `vmovss` and `vmovsd`. They move a single number, so the L bit, which
  // is 4 here, has no meaning for them.
  const bool is_long_scalar = slot[0] == 0xC4 && (slot[2] & 4) != 0 &&
                              mnemonic.starts_with("vmovs") && mnemonic.size() == 6;
  const bool is_nop =
      std::ranges::count(slot, 0x90) != 0 && (mnemonic == "nop" || mnemonic == "xchg");
  // A second byte other than the opcode 0x63 is a REX byte with W, which asks for another operand
  // size than the 0x66 before it.
  const bool has_two_sizes = mnemonic == "movsxd" && slot[0] == 0x66 && slot[1] != 0x63;
  return is_long_scalar || is_nop || has_two_sizes || OF_SELECTORS.contains(mnemonic) ||
         (mode_bits == 16 && mnemonic.ends_with("sbase"));
}

class HostX86Slots : public testing::TestWithParam<int>
{
};

TEST_P(HostX86Slots, ReadAsObjdumpReadsThem)
{
  // One side leaves out a fixed register.
  const auto implied_operands = SetOf(
      "blendvps blendvpd pblendvb sha256rnds2 maskmovq maskmovdqu "
      "vmaskmovdqu xlat");

  // The filler serves as immediates, and what is left of it is one instruction, so that objdump
  // finds the next slot after whatever it made of this one.
  const Bytes filler = Bytes(12, 0x66) + Bytes{0x90};
  const std::vector<Bytes> slots = EverySlot(GetParam());
  // An immediate of four bytes takes four of the twelve 0x66, and the other eight become prefixes
  // of the NOP. Even with nothing taken, the filler has 13 bytes and stays within the 15 that an
  // instruction may have.
  Bytes code;
  for (const Bytes& slot : slots)
    code = std::move(code) + slot + filler;
  // A length is measured up to the next entry of the listing, so this makes sure that one follows
  // the last slot.
  code.push_back(0x90);
  const auto listing = HostObjdump(code, GetParam());

  Walker walker(GetParam());
  std::map<std::string, std::string> faults;  // one for each pair of names
  std::set<std::string> ours_seen, ours_confirmed;
  std::size_t next_offset = 0;
  for (const Bytes& slot : slots)
  {
    // `exchange` hands out the start of this slot and moves on to the next, so a `continue` below
    // cannot upset the count.
    const std::size_t offset =
        std::exchange(next_offset, next_offset + slot.size() + filler.size());
    const auto judged = listing.find(offset);
    ASSERT_NE(judged, listing.end()) << fmt::format("{:02X}", fmt::join(slot, " "));
    const Walker::Line line = walker.Disassemble(std::span(code).subspan(offset));
    if (line.IsValid())
      ours_seen.insert(line.mnemonic);
    // The tables do not know which vector lengths, W bits and prefixes an instruction refuses.
    if (judged->second.find("(bad)") != std::string::npos)
      continue;

    const Reading ours = Read(line.Text()), theirs = Read(judged->second);
    // Such a slot says nothing about our tables. The refused prefix excuses us only if we found no
    // instruction at all; a wrong one still counts.
    if (BelongsToAnotherExtension(judged->second, theirs.mnemonic) ||
        (!line.IsValid() && HasRefusedPrefix(slot, judged->second, theirs.mnemonic)))
    {
      continue;
    }
    // Agreement takes the same length, a matching name and the same registers in the same order.
    // Only the registers may differ, for the instructions named by the two exceptions.
    if (line.length == std::next(judged)->first - offset &&
        IsSameName(ours.mnemonic, theirs.mnemonic) &&
        (ours.registers == theirs.registers || implied_operands.contains(theirs.mnemonic) ||
         HasIgnoredSize(slot, theirs.mnemonic, GetParam())))
    {
      ours_confirmed.insert(line.mnemonic);
      continue;
    }
    // `emplace` keeps the first slot of each pair of names, so one cause that spoils a whole row
    // of opcodes is reported once.
    faults.emplace(
        ours.mnemonic + " " + theirs.mnemonic,
        fmt::format("{:02X}: {} | {}", fmt::join(slot, " "), line.Text(), judged->second));
  }

  for (const auto& [names, fault] : faults)
    ADD_FAILURE() << fault;
  // An instruction that was skipped in every slot turns up here, as it was seen but never
  // confirmed.
  for (const std::string& name : ours_seen)
  {
    // It leaves out the undocumented SALC; and a gather has no 16-bit address.
    const bool is_excused =
        name == "salc" || (GetParam() == 16 && name.find("gather") != std::string::npos);
    EXPECT_TRUE(ours_confirmed.contains(name) || is_excused) << "objdump does not know " << name;
  }
}

INSTANTIATE_TEST_SUITE_P(Mode, HostX86Slots, testing::Values(16, 32, 64),
                         testing::PrintToStringParamName());

TEST(HostX86Disassembler, PrintsBothSyntaxes)
{
  // In the first case 0x54 is mode 1 with `edx` and a SIB byte; 0xC8 there means `rax+rcx*8`, and
  // 0xF0 is the displacement -0x10. In `movzx` register 4 is `ah`, but any REX byte, even the
  // empty 0x40, makes it `spl`. Immediates are extended by their sign and shown without one in the
  // operand's width, so 0xFE becomes 0xfffffffe.
  const struct
  {
    int mode_bits;
    Bytes code;
    const char *intel, *att;
  } cases[] = {
      {64,
       {0x01, 0x54, 0xC8, 0xF0},
       "add dword ptr [rax+rcx*8-0x10], edx",
       "addl %edx, -0x10(%rax,%rcx,8)"},
      {16, {0x26, 0x01, 0x00}, "add word ptr es:[bx+si], ax", "addw %ax, %es:(%bx,%si)"},
      {64, {0x0F, 0xB6, 0xC4}, "movzx eax, ah", "movzbl %ah, %eax"},
      {64, {0x40, 0x0F, 0xB6, 0xC4}, "movzx eax, spl", "movzbl %spl, %eax"},
      {64, {0x48, 0x63, 0xC1}, "movsxd rax, ecx", "movslq %ecx, %rax"},
      {64, {0x48, 0x98}, "cdqe", "cltq"},
      {32, {0x83, 0xC0, 0xFE}, "add eax, 0xfffffffe", "addl $0xfffffffe, %eax"},
      {64,
       {0x48, 0x05, 0, 0, 0, 0x80},
       "add rax, 0xffffffff80000000",
       "addq $0xffffffff80000000, %rax"},
      {64, {0xD0, 0xE1}, "shl cl, 1", "shlb $1, %cl"},
      {64, {0xC8, 0x10, 0, 0}, "enter 0x0010, 0x00", "enter $0x00, $0x0010"},
      {32,
       {0xEA, 0xBC, 0x9A, 0x78, 0x56, 0x34, 0x12},
       "jmp 0x1234:56789abc",
       "ljmpl 0x1234:56789abc"},
      {16, {0xA1, 0x34, 0x12}, "mov ax, word ptr ds:0x1234", "movw %ds:0x1234, %ax"},
      {64,
       {0x64, 0xA4},
       "movs byte ptr es:[rdi], byte ptr fs:[rsi]",
       "movsb %fs:(%rsi), %es:(%rdi)"},
      {64, {0xDB, 0x28}, "fld tbyte ptr [rax]", "fldt (%rax)"},
      {64, {0xD8, 0xC3}, "fadd st(0), st(3)", "fadd %st(3), %st(0)"},
      {64,
       {0xC5, 0xED, 0x58, 0x08},
       "vaddpd ymm1, ymm2, qqword ptr [rax]",
       "vaddpd (%rax), %ymm2, %ymm1"},
      {64, {0x8D, 0xC0}, "lea eax, (bad)", "leal (bad), %eax"},
      {64, {0x0F, 0x38, 0x17, 0xC0}, "(invalid)", "(invalid)"},
  };
  // The last two cases differ: `lea` with a register keeps its name and only the operand is bad,
  // while 0F 38 17 without 0x66 is no instruction at all. The second argument of `Walker` chooses
  // Intel syntax, or AT&T if false.
  for (const auto& c : cases)
  {
    EXPECT_EQ(Walker(c.mode_bits, true).Disassemble(c.code).Text(), c.intel);
    EXPECT_EQ(Walker(c.mode_bits, false).Disassemble(c.code).Text(), c.att);
  }

  Walker without_sizes;
  without_sizes.show_size = false;
  EXPECT_EQ(without_sizes.Disassemble(Bytes{0xFF, 0x00}).Text(), "inc [rax]");
}

TEST(HostX86Disassembler, PrintsBranchTargets)
{
  // 0xEB 0xFC is a jump of two bytes by -4, counted from its end: 0x1000 + 2 - 4 = 0xffe. In
  // 32-bit mode the target from address 0 wraps to 0xfffffffe. Without a known address only the
  // distance is printed.
  const struct
  {
    int mode_bits;
    bool hex;
    u64 address;
    const char* text;
  } cases[] = {
      {64, false, 0x1000, ".-4 (0x0000000000000ffe)"},
      {64, true, 0x1000, ".+0xfffffffffffffffc (0x0000000000000ffe)"},
      {64, false, Walker::UNKNOWN_ADDRESS, ".-4"},
      {32, true, 0, ".+0xfffffffc (0xfffffffe)"},
      {16, true, 0x1000, ".+0xfffc (0x00010ffe)"},
  };
  for (const auto& c : cases)
  {
    Walker walker(c.mode_bits);
    walker.hex_relative = c.hex;
    EXPECT_EQ(walker.Disassemble(Bytes{0xEB, 0xFC}, c.address).operands, c.text);
  }
}

TEST(HostX86Tables, LeadThroughTheKindsThatWalkersExpect)
{
  using enum ElementKind;
  // A path starts at an opcode byte and goes down through `table`; `kind` tells how an element is
  // to be read, and `form` holds the name at the end.
  const auto name = [](const OpcodeElement& e) { return std::string(e.form->intel_mnemonic); };
  const OpcodeElement* const two_byte = TWO_BYTE_MAPS[LONG_32];
  const OpcodeElement* const map_38 = two_byte[0x38].table;

  EXPECT_EQ(name(ONE_BYTE_MAPS[LONG_32][0x0F]), "(error)");
  // 0x40 to 0x4F are REX prefixes in 64-bit mode but INC and DEC elsewhere, so the two maps must
  // differ there.
  EXPECT_EQ(name(ONE_BYTE_MAPS[LONG_32][0x41]), "rex");
  EXPECT_EQ(name(ONE_BYTE_MAPS[LEGACY_32][0x41]), "inc");
  // Without the prefix 0xF2 the same opcode is MOVBE, so the path has to pass a choice by prefix.
  EXPECT_EQ(name(map_38[0xF0].table[1].table[3]), "crc32");
  EXPECT_EQ(name(two_byte[0x3A].table[0x16].table[2]), "pextrq");
  EXPECT_EQ(two_byte[0x01].table[0].table[0].kind, ByRm);
  // MOVUPS, MOVUPD, MOVSS and MOVSD share this opcode, and the prefix alone decides between them.
  EXPECT_EQ(two_byte[0x10].kind, ByMandatoryPrefix);
  // PSHUFB exists for MMX registers and, with 0x66, for XMM registers.
  EXPECT_EQ(map_38[0x00].kind, By66Prefix);
  // PTEST exists only with 0x66, which is why the same bytes without it are `(invalid)` in the
  // test of both syntaxes.
  EXPECT_EQ(map_38[0x17].kind, FormWith66);
  EXPECT_EQ(two_byte[0xC7].table[0].table[6].kind, FormWithoutPrefix);
  // W decides between VMOVD and VMOVQ.
  EXPECT_EQ(VEX_MAPS[0][0x6E].kind, ByW);
}
}  // namespace
