/*
 * Turns one PowerPC instruction word into a line of text, with the mnemonic and the operands
 * separated by a tab. The primary opcode picks a printer or one of the tables for opcodes that are
 * shared by many instructions, where an extended opcode decides further. The printers take the
 * word's fields and return both halves of the text; words that they reject because of an unknown
 * opcode or a stray reserved bit mostly end in one common text for illegal words. There is no
 * state between calls, and the address matters only for the targets of relative branches.
 */
#include "Core/Debugger/PPCDisassembler.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <iterator>

#include <fmt/format.h>

#include "Common/Swap.h"
#include "Core/PowerPC/Instruction.h"

namespace PPCDisassembler
{
using PowerPC::Instruction;

namespace
{
struct Text
{
  std::string mnemonic;
  std::string operands;
};

/// Takes its values by copy, since a field of an instruction binds to no reference.
template <typename... Args>
std::string Format(fmt::format_string<Args...> pattern, Args... values)
{
  return fmt::vformat(pattern, fmt::make_format_args(values...));
}

const char* RecordDot(Instruction inst)
{
  return inst.Rc ? "." : "";
}

constexpr std::array<const char*, 32> GPR_NAMES = {
    "r0",  "sp",  "rtoc", "r3",  "r4",  "r5",  "r6",  "r7",  "r8",  "r9",  "r10",
    "r11", "r12", "r13",  "r14", "r15", "r16", "r17", "r18", "r19", "r20", "r21",
    "r22", "r23", "r24",  "r25", "r26", "r27", "r28", "r29", "r30", "r31"};
// Indexed by the L bit, plus 2 for the logical, that is unsigned, comparisons. The immediate forms
// append an "i".
constexpr std::array<const char*, 4> COMPARE_NAMES = {"cmpw", "cmpd", "cmplw", "cmpld"};
constexpr std::array<const char*, 4> PAIRED_COMPARE_NAMES = {"ps_cmpu0", "ps_cmpo0", "ps_cmpu1",
                                                             "ps_cmpo1"};
// Indexed by the absolute bit times 2 plus the link bit: 3 is "la".
constexpr std::array<const char*, 4> BRANCH_SUFFIXES = {"", "l", "a", "la"};
// Indexed by the bit within a condition field, plus 4 if the branch wants that bit set. Bit 2 is
// thus "ne" when clear and "eq" when set.
constexpr std::array<const char*, 8> CONDITION_NAMES = {"ge", "le", "ne", "ns",
                                                        "lt", "gt", "eq", "so"};
// Indexed by the primary opcode minus 32, so the order is fixed: opcode 36 is entry 4, "stw". The
// floating-point names start at entry 16, for opcode 48.
constexpr std::array<const char*, 24> LOAD_STORE_NAMES = {
    "lwz", "lwzu", "lbz", "lbzu", "stw", "stwu", "stb", "stbu", "lhz",  "lhzu",  "lha",  "lhau",
    "sth", "sthu", "lmw", "stmw", "lfs", "lfsu", "lfd", "lfdu", "stfs", "stfsu", "stfd", "stfdu"};

struct NumberName
{
  u32 number;
  const char* name;
};

// Returns null for a number without a name; callers that can meet one have to check.
template <std::size_t N>
const char* FindName(const NumberName (&names)[N], u32 number)
{
  const auto* const found = std::ranges::find(names, number, &NumberName::number);
  return found == std::end(names) ? nullptr : found->name;
}

/// By the BO field without its lowest bit.
constexpr NumberName DECREMENT_NAMES[] = {{0, "nzf"}, {1, "zf"}, {4, "nzt"}, {5, "zt"},
                                          {8, "nz"},  {9, "z"},  {12, "nz"}, {13, "z"}};

// By the TO field, whose bits are conditions that add up: 8 is "gt" and 4 is "eq", so 12 is "ge".
// Sums that are not listed have no short name.
constexpr NumberName TRAP_NAMES[] = {{1, "lgt"}, {2, "llt"}, {4, "eq"},  {5, "lge"}, {6, "lle"},
                                     {8, "gt"},  {12, "ge"}, {16, "lt"}, {20, "le"}, {24, "ne"}};

// By the register number after `SplitRegisterNumber` has put its halves in order, not by the raw
// field of the word.
constexpr NumberName SPR_NAMES[] = {
    {1, "XER"},      {8, "LR"},       {9, "CTR"},      {18, "DSISR"},   {19, "DAR"},
    {22, "DEC"},     {25, "SDR1"},    {26, "SRR0"},    {27, "SRR1"},    {268, "TBLr"},
    {269, "TBUr"},   {272, "SPRG0"},  {273, "SPRG1"},  {274, "SPRG2"},  {275, "SPRG3"},
    {282, "EAR"},    {284, "TBLw"},   {285, "TBUw"},   {287, "PVR"},    {528, "IBAT0U"},
    {529, "IBAT0L"}, {530, "IBAT1U"}, {531, "IBAT1L"}, {532, "IBAT2U"}, {533, "IBAT2L"},
    {534, "IBAT3U"}, {535, "IBAT3L"}, {536, "DBAT0U"}, {537, "DBAT0L"}, {538, "DBAT1U"},
    {539, "DBAT1L"}, {540, "DBAT2U"}, {541, "DBAT2L"}, {542, "DBAT3U"}, {543, "DBAT3L"},
    {560, "IBAT4U"}, {561, "IBAT4L"}, {562, "IBAT5U"}, {563, "IBAT5L"}, {564, "IBAT6U"},
    {565, "IBAT6L"}, {566, "IBAT7U"}, {567, "IBAT7L"}, {568, "DBAT4U"}, {569, "DBAT4L"},
    {570, "DBAT5U"}, {571, "DBAT5L"}, {572, "DBAT6U"}, {573, "DBAT6L"}, {574, "DBAT7U"},
    {575, "DBAT7L"}, {912, "GQR0"},   {913, "GQR1"},   {914, "GQR2"},   {915, "GQR3"},
    {916, "GQR4"},   {917, "GQR5"},   {918, "GQR6"},   {919, "GQR7"},   {920, "HID2"},
    {921, "WPAR"},   {922, "DMAU"},   {923, "DMAL"},   {924, "ECID_U"}, {925, "ECID_M"},
    {926, "ECID_L"}, {936, "UMMCR0"}, {937, "UPMC1"},  {938, "UPMC2"},  {939, "USIA"},
    {940, "UMMCR1"}, {941, "UPMC3"},  {942, "UPMC4"},  {943, "USDA"},   {952, "MMCR0"},
    {953, "PMC1"},   {954, "PMC2"},   {955, "SIA"},    {956, "MMCR1"},  {957, "PMC3"},
    {958, "PMC4"},   {959, "SDA"},    {1008, "HID0"},  {1009, "HID1"},  {1010, "IABR"},
    {1011, "HID4"},  {1012, "TDCL"},  {1013, "DABR"},  {1017, "L2CR"},  {1018, "TDCH"},
    {1019, "ICTC"},  {1020, "THRM1"}, {1021, "THRM2"}, {1022, "THRM3"},
};

Text PrintIllegal(Instruction inst)
{
  // A zero word is more likely data or empty memory than code, so it gets a neutral text instead
  // of the "(ill)" mark.
  if (inst.word == 0)
    return {"", "---"};
  return {"(ill)", Format("{:08x}", inst.word)};
}

/// A signed displacement of `bits` bits.
std::string FormatDisplacement(u32 field, int bits)
{
  // The field comes in unsigned and must have no bits above `bits`, or the sign test below would
  // misjudge it.
  if (field == 0)
    return "0";
  if (field >> (bits - 1) == 0)
    return Format("0x{:04X}", field);
  // The two's complement by hand, for a sign in front of the hex digits: 0xFFF8 with 16 bits gives
  // 0x10000 - 0xFFF8, printed as "-0x0008".
  return Format("-0x{:04X}", (1u << bits) - field);
}

// A negative offset arrives as a large unsigned number, and the sum wraps to the right target:
// 0x80003100 + 0xFFFFFFF0 is 0x800030F0.
std::string BranchTarget(u32 offset, bool absolute, u32 address)
{
  return Format("->0x{:08X}", absolute ? offset : address + offset);
}

// In the logical instructions rA is the destination and the D field holds the source, hence the
// reversed order compared with the arithmetic ones.
Text LogicalImmediate(const char* name, Instruction inst)
{
  return {name, Format("{}, {}, 0x{:04X}", GPR_NAMES[inst.RA], GPR_NAMES[inst.RD], inst.UIMM)};
}

Text SignedImmediate(const char* name, Instruction inst)
{
  return {name, Format("{}, {}, {}", GPR_NAMES[inst.RD], GPR_NAMES[inst.RA], inst.SIMM)};
}

// `suffix` is what follows "add", "sub" or "l" in the name. `zero_register_is_0` is for the
// instructions where an rA of 0 means the number 0 and not the contents of r0; these then only
// load a constant.
Text AddImmediate(const char* suffix, bool zero_register_is_0, Instruction inst)
{
  if (zero_register_is_0 && inst.RA == 0)
  {
    // The comparison goes through a string view because two plain C strings would be compared by
    // their addresses. A shifted constant is the upper half of a word, which reads better as hex
    // digits than as a signed number.
    const bool shifted = suffix == std::string_view("is");
    return {Format("l{}", suffix), shifted ? Format("{}, 0x{:04X}", GPR_NAMES[inst.RD], inst.UIMM)
                                           : Format("{}, {}", GPR_NAMES[inst.RD], inst.SIMM)};
  }
  // A negative constant turns the addition into a subtraction of its absolute value: adding -8 to
  // r3 prints as "subi" with 8.
  return {Format("{}{}", inst.SIMM < 0 ? "sub" : "add", suffix),
          Format("{}, {}, {}", GPR_NAMES[inst.RD], GPR_NAMES[inst.RA], std::abs(inst.SIMM))};
}

Text CompareImmediate(bool logical, Instruction inst)
{
  // The bit between the condition field and L is reserved and must be zero.
  if (inst.word & 0x400000)
    return PrintIllegal(inst);
  // Condition field 0 is the default in assembly and is left out.
  const std::string field = inst.CRFD ? Format("cr{}, ", inst.CRFD) : "";
  // With L = 0 and a logical comparison the index is 2, which makes "cmplwi". The constant is then
  // taken as unsigned, otherwise as signed.
  return {Format("{}i", COMPARE_NAMES[inst.L + (logical ? 2 : 0)]),
          Format("{}{}, {}", field, GPR_NAMES[inst.RA], logical ? s32(inst.UIMM) : inst.SIMM)};
}

Text CompareRegisters(bool logical, Instruction inst)
{
  // Besides the reserved bit, the lowest bit must be clear too: a comparison has no recording
  // form.
  if (inst.Rc || inst.word & 0x400000)
    return PrintIllegal(inst);
  const std::string field = inst.CRFD ? Format("cr{},", inst.CRFD) : "";
  return {COMPARE_NAMES[inst.L + (logical ? 2 : 0)],
          Format("{}{}, {}", field, GPR_NAMES[inst.RA], GPR_NAMES[inst.RB])};
}

/// `target_register` is empty, "lr" or "ctr"; only the first has a displacement and an absolute
/// bit.
Text BranchConditional(const char* target_register, s32 displacement, Instruction inst)
{
  const bool to_register = *target_register != 0;
  // The D and A fields hold the branch options and the number of the condition bit here.
  const u32 bo = inst.RD, bi = inst.RA;
  // The register forms have no absolute bit, as that place belongs to their extended opcode. Only
  // the link bit picks their suffix, "" or "l".
  const char* const suffix = BRANCH_SUFFIXES[to_register ? inst.LK : inst.AA << 1 | inst.LK];
  // Backward branches are predicted taken, forward ones not; the lowest bit of BO reverses it.
  const bool predicted_taken = (displacement < 0) != bool(bo & 1);
  // A displacement of -8 with the lowest BO bit clear gives '+', and with the bit set '-'. The
  // register forms pass 0 and so count as forward.
  const char hint = predicted_taken ? '+' : '-';

  // With this bit clear the branch decrements CTR and tests it, perhaps together with a condition
  // bit.
  if (!(bo & 4))
  {
    // BO shifted right by one can only be 0, 1, 4, 5, 8, 9, 12 or 13 here, as the bit for 2 is
    // clear, and the table has all eight, so the name can't be null. BO 16 becomes 8 and prints
    // "bdnz". Its bit for 16 says that no condition is tested, and the condition bit is then left
    // out.
    return {Format("bd{}{}{}{}", FindName(DECREMENT_NAMES, bo >> 1), target_register, suffix, hint),
            bo & 16 ? "" : Format("{}", bi)};
  }
  // CTR is left alone from here on; with this bit clear the condition alone decides.
  if (!(bo & 16))
  {
    // The condition bit number splits into a field, `bi >> 2`, and a bit in it. BO 12 with bit 6
    // gives index 4 + 2, "beq", and the operand "cr1"; BO 4 with bit 2 gives "bne" and no operand.
    return {Format("b{}{}{}{}", CONDITION_NAMES[(bo & 8 ? 4 : 0) + (bi & 3)], target_register,
                   suffix, hint),
            bi >> 2 ? Format("cr{}", bi >> 2) : ""};
  }
  // Neither CTR nor a condition is tested, so the branch is unconditional and needs no hint: "blr"
  // or "bctrl", for example.
  if (to_register)
    return {Format("b{}{}", target_register, suffix), ""};
  return {Format("bc{}", suffix), Format("{}, {}", bo, bi)};
}

Text BranchConditionalRelative(Instruction inst, u32 address)
{
  // The field counts instructions of four bytes: -2 is a displacement of -8. The sign is passed
  // on, since the prediction hint depends on it.
  const s32 displacement = inst.BD * 4;
  Text text = BranchConditional("", displacement, inst);
  text.operands += " " + BranchTarget(displacement, inst.AA, address);
  return text;
}

Text Branch(Instruction inst, u32 address)
{
  const s32 displacement = inst.LI * 4;
  return {Format("b{}", BRANCH_SUFFIXES[inst.AA << 1 | inst.LK]),
          BranchTarget(displacement, inst.AA, address)};
}

Text TrapImmediate(char width, Instruction inst)
{
  const std::string operands = Format("{}, {}", GPR_NAMES[inst.RA], inst.SIMM);
  // The D field holds the conditions of the trap. A combination without a name is printed as a
  // number in front of the operands: 4 gives "tweqi", while 3 gives "twi" with 3 first.
  if (const char* const condition = FindName(TRAP_NAMES, inst.RD))
    return {Format("t{}{}i", width, condition), operands};
  return {Format("t{}i", width), Format("{}, {}", inst.RD, operands)};
}

Text TrapRegisters(char width, Instruction inst)
{
  if (const char* const condition = FindName(TRAP_NAMES, inst.RD))
  {
    return {Format("t{}{}", width, condition),
            Format("{}, {}", GPR_NAMES[inst.RA], GPR_NAMES[inst.RB])};
  }
  // 31 has all five condition bits set and so traps whatever is compared, which is why its text
  // doesn't name the registers of the word. Other unnamed combinations are rejected, unlike in the
  // immediate form.
  if (inst.RD != 31)
    return PrintIllegal(inst);
  return width == 'w' ? Text{"trap", ""} : Text{"td", "31,0,0"};
}

Text Rotate(const char* suffix, bool by_register, Instruction inst)
{
  const u32 mb = inst.FC, me = inst.ME;
  // Bits are numbered from the highest, 0, to the lowest, 31. From 16 to 23 this is 0xFFFF ^ 0xFF
  // = 0xFF00. An end of 31 is handled apart because a shift by 32 would be undefined.
  u32 mask = (0xFFFFFFFFu >> mb) ^ (me == 31 ? 0 : 0xFFFFFFFFu >> (me + 1));
  // When the end lies before the start, the mask wraps round the word. From 24 to 7 the line above
  // gives 0x00FFFF00, the gap between the two parts, and its inverse 0xFF0000FF is the mask.
  if (me < mb)
    mask = ~mask;
  // The bits of the source that survive. How far a register rotates is not known here.
  if (!by_register)
    mask = std::rotr(mask, int(inst.RB));
  // The B field is a count in the immediate forms and a register in the other one, where an "r"
  // marks it.
  return {Format("rlw{}{}", suffix, RecordDot(inst)),
          Format("{}, {}, {}{}, {}, {} ({:08x})", GPR_NAMES[inst.RA], GPR_NAMES[inst.RD],
                 by_register ? "r" : "", inst.RB, mb, me, mask)};
}

// The displacement is a parameter of its own because the doubleword forms must first clear the
// opcode bits in it.
Text LoadStore(const char* name, u32 displacement, Instruction inst)
{
  return {name, Format("{}, {} ({})", GPR_NAMES[inst.RD], FormatDisplacement(displacement, 16),
                       GPR_NAMES[inst.RA])};
}

Text FloatLoadStore(const char* name, Instruction inst)
{
  return {name,
          Format("f{}, {} ({})", inst.RD, FormatDisplacement(inst.UIMM, 16), GPR_NAMES[inst.RA])};
}

/// Loads and stores of doublewords keep their extended opcode in the displacement's low bits.
template <std::size_t N>
Text DoublewordLoadStore(const char* const (&names)[N], Instruction inst)
{
  const u32 xo = inst.word & 3;
  // A value past the end of the names is illegal: 3 for the loads, 2 and 3 for the stores. The low
  // bits are cleared since they are no part of the displacement.
  return xo < N ? LoadStore(names[xo], inst.UIMM & ~3, inst) : PrintIllegal(inst);
}

Text MoveConditionField(const char* name, Instruction inst)
{
  // The mask covers the bits outside both opcodes and the two condition fields; they must be zero.
  if (inst.word & 0x63F801)
    return PrintIllegal(inst);
  return {name, Format("cr{}, cr{}", inst.CRFD, inst.CRFS)};
}

/// `same_source_name`: what the operation amounts to when both sources are one bit; may be null.
Text ConditionLogical(const char* name, const char* same_source_name, Instruction inst)
{
  if (inst.Rc)
    return PrintIllegal(inst);
  // A bit combined with itself has a simpler meaning: "xor" always gives 0 and is named "crclr",
  // "eqv" always gives 1 and is "crset". Example: an "or" of bit 3 with itself into bit 5 prints
  // "crmove" with 5, 3.
  if (inst.RA == inst.RB && same_source_name)
    return {Format("cr{}", same_source_name), Format("{}, {}", inst.RD, inst.RA)};
  return {Format("cr{}", name), Format("{}, {}, {}", inst.RD, inst.RA, inst.RB)};
}

Text Table19(Instruction inst)
{
  switch (inst.XO10)
  {
    case 0:
      return MoveConditionField("mcrf", inst);
    case 16:
      // There is no displacement to predict from, so 0 stands in for it and counts as forward.
      return BranchConditional("lr", 0, inst);
    case 528:
      return BranchConditional("ctr", 0, inst);
    case 50:
    case 150:
      // These two have no operands: everything but the primary and the extended opcode must be
      // zero.
      if (inst.word & 0x3FFF801)
        return PrintIllegal(inst);
      return {inst.XO10 == 50 ? "rfi" : "isync", ""};
    case 33:
      return ConditionLogical("nor", "not", inst);
    case 129:
      return ConditionLogical("andc", nullptr, inst);
    case 193:
      return ConditionLogical("xor", "clr", inst);
    case 225:
      return ConditionLogical("nand", nullptr, inst);
    case 257:
      return ConditionLogical("and", nullptr, inst);
    case 289:
      return ConditionLogical("eqv", "set", inst);
    case 417:
      return ConditionLogical("orc", nullptr, inst);
    case 449:
      return ConditionLogical("or", "move", inst);
    default:
      return PrintIllegal(inst);
  }
}

// Which register fields an instruction names. The others must be zero.
enum : u8
{
  FieldB = 1,
  FieldA = 2,
  FieldD = 4,
  AllFields = FieldD | FieldA | FieldB,
};

/// What the lowest bit of the word does.
enum class Record : u8
{
  // The bit is allowed, and a set one adds a dot to the name.
  Optional,
  // A set bit makes the word illegal.
  Never,
  // A clear bit makes the word illegal. The dot is part of the name in the table, as in "stwcx.".
  Always,
};

enum : u8
{
  SourceInD = 1,   // the result goes to rA: it is printed first
  HasOE = 2,       // also at the extended opcode + 512, with an "o" to its name
  SwapSources = 4  // printed as "subtract b from a" rather than "subtract from"
};

// One instruction whose operands are plain general registers. A row with `SourceInD` must name the
// fields D and A, and one with `SwapSources` A and B, because the printer swaps the values but not
// the field flags.
struct RegisterForm
{
  // For rows with `HasOE` this is the number without the overflow bit, hence below 512.
  u16 xo;
  const char* name;
  u8 fields;
  Record record;
  u8 flags = 0;
};

// The lookup takes the first matching row, and a row with `HasOE` answers to two numbers. A new
// row must therefore not use the number of such a row plus 512. Numbers that `Table31` handles in
// its switch don't get here.
constexpr RegisterForm REGISTER_FORMS[] = {
    {8, "subc", AllFields, Record::Optional, HasOE | SwapSources},
    {9, "mulhdu", AllFields, Record::Optional},
    {10, "addc", AllFields, Record::Optional, HasOE},
    {11, "mulhwu", AllFields, Record::Optional},
    {19, "mfcr", FieldD, Record::Never},
    {20, "lwarx", AllFields, Record::Never},
    {21, "ldx", AllFields, Record::Never},
    {23, "lwzx", AllFields, Record::Never},
    {24, "slw", AllFields, Record::Optional, SourceInD},
    {26, "cntlzw", FieldD | FieldA, Record::Optional, SourceInD},
    {27, "sld", AllFields, Record::Optional, SourceInD},
    {28, "and", AllFields, Record::Optional, SourceInD},
    {40, "sub", AllFields, Record::Optional, HasOE | SwapSources},
    {53, "ldux", AllFields, Record::Never},
    {54, "dcbst", FieldA | FieldB, Record::Never},
    {55, "lwzux", AllFields, Record::Never},
    {58, "cntlzd", FieldD | FieldA, Record::Optional, SourceInD},
    {60, "andc", AllFields, Record::Optional, SourceInD},
    {73, "mulhd", AllFields, Record::Optional},
    {75, "mulhw", AllFields, Record::Optional},
    {83, "mfmsr", FieldD, Record::Never},
    {84, "ldarx", AllFields, Record::Never},
    {86, "dcbf", FieldA | FieldB, Record::Never},
    {87, "lbzx", AllFields, Record::Never},
    {104, "neg", FieldD | FieldA, Record::Optional, HasOE},
    {119, "lbzux", AllFields, Record::Never},
    {136, "subfe", AllFields, Record::Optional, HasOE},
    {138, "adde", AllFields, Record::Optional, HasOE},
    {146, "mtmsr", FieldD, Record::Never},
    {149, "stdx", AllFields, Record::Never},
    {150, "stwcx.", AllFields, Record::Always},
    {151, "stwx", AllFields, Record::Never},
    {181, "stdux", AllFields, Record::Never},
    {183, "stwux", AllFields, Record::Never},
    {200, "subfze", FieldD | FieldA, Record::Optional, HasOE},
    {202, "addze", FieldD | FieldA, Record::Optional, HasOE},
    {214, "stdcx.", AllFields, Record::Always},
    {215, "stbx", AllFields, Record::Never},
    {232, "subfme", FieldD | FieldA, Record::Optional, HasOE},
    {233, "mulld", AllFields, Record::Optional, HasOE},
    {234, "addme", FieldD | FieldA, Record::Optional, HasOE},
    {235, "mullw", AllFields, Record::Optional, HasOE},
    {242, "mtsrin", FieldD | FieldB, Record::Never},
    {246, "dcbtst", FieldA | FieldB, Record::Never},
    {247, "stbux", AllFields, Record::Never},
    {266, "add", AllFields, Record::Optional, HasOE},
    {278, "dcbt", FieldA | FieldB, Record::Never},
    {279, "lhzx", AllFields, Record::Never},
    {284, "eqv", AllFields, Record::Optional, SourceInD},
    {306, "tlbie", FieldB, Record::Never},
    {310, "eciwx", AllFields, Record::Never},
    {311, "lhzux", AllFields, Record::Never},
    {316, "xor", AllFields, Record::Optional, SourceInD},
    {341, "lwax", AllFields, Record::Never},
    {343, "lhax", AllFields, Record::Never},
    {370, "tlbia", 0, Record::Never},
    {373, "lwaux", AllFields, Record::Never},
    {375, "lhaux", AllFields, Record::Never},
    {407, "sthx", AllFields, Record::Never},
    {412, "orc", AllFields, Record::Optional, SourceInD},
    {434, "slbie", FieldB, Record::Never},
    {438, "ecowx", AllFields, Record::Never},
    {439, "sthux", AllFields, Record::Never},
    {457, "divdu", AllFields, Record::Optional, HasOE},
    {459, "divwu", AllFields, Record::Optional, HasOE},
    {470, "dcbi", FieldA | FieldB, Record::Never},
    {476, "nand", AllFields, Record::Optional, SourceInD},
    {489, "divd", AllFields, Record::Optional, HasOE},
    {491, "divw", AllFields, Record::Optional, HasOE},
    {498, "slbia", 0, Record::Never},
    {533, "lswx", AllFields, Record::Never},
    {534, "lwbrx", AllFields, Record::Never},
    {536, "srw", AllFields, Record::Optional, SourceInD},
    {539, "srd", AllFields, Record::Optional, SourceInD},
    {566, "tlbsync", 0, Record::Never},
    {598, "sync", 0, Record::Never},
    {659, "mfsrin", FieldD | FieldB, Record::Never},
    {661, "stswx", AllFields, Record::Never},
    {662, "stwbrx", AllFields, Record::Never},
    {790, "lhbrx", AllFields, Record::Never},
    {792, "sraw", AllFields, Record::Optional, SourceInD},
    {794, "srad", AllFields, Record::Optional, SourceInD},
    {854, "eieio", 0, Record::Never},
    {918, "sthbrx", AllFields, Record::Never},
    {922, "extsh", FieldD | FieldA, Record::Optional, SourceInD},
    {954, "extsb", FieldD | FieldA, Record::Optional, SourceInD},
    {982, "icbi", FieldA | FieldB, Record::Never},
    {986, "extsw", FieldD | FieldA, Record::Optional, SourceInD},
    {1014, "dcbz", FieldA | FieldB, Record::Never},
};

Text PrintRegisterForm(const RegisterForm& form, Instruction inst)
{
  if ((form.record == Record::Never && inst.Rc) || (form.record == Record::Always && !inst.Rc))
    return PrintIllegal(inst);

  // Copies, so that they can be swapped for printing while the instruction stays as it is.
  u32 d = inst.RD, a = inst.RA, b = inst.RB;
  // Checked before the swaps, while the values still belong to the fields that they are named
  // after.
  if ((!(form.fields & FieldD) && d) || (!(form.fields & FieldA) && a) ||
      (!(form.fields & FieldB) && b))
  {
    return PrintIllegal(inst);
  }
  // With D = 4, A = 3 and B = 5, "and" prints r3, r4, r5: the destination comes first.
  if (form.flags & SourceInD)
    std::swap(d, a);
  // The machine subtracts rA from rB. With D = 3, A = 4 and B = 5 the text is "sub" with r3, r5,
  // r4, which reads as r3 = r5 - r4.
  if (form.flags & SwapSources)
    std::swap(a, b);

  Text text;
  text.mnemonic = form.name;
  // The "o" has to come before the dot, as in "addo.". Without `HasOE` the same bit is an ordinary
  // part of the extended opcode and says nothing about overflow.
  if (form.flags & HasOE && inst.OE)
    text.mnemonic += 'o';
  if (form.record == Record::Optional)
    text.mnemonic += RecordDot(inst);
  const auto add_register = [&](u8 field, u32 number)
  {
    // Fields that the form doesn't name are left out together with their comma.
    if (!(form.fields & field))
      return;
    if (!text.operands.empty())
      text.operands += ", ";
    text.operands += GPR_NAMES[number];
  };
  add_register(FieldD, d);
  add_register(FieldA, a);
  add_register(FieldB, b);
  return text;
}

/// "or" and "nor" have names of their own where both sources are one register.
Text LogicalOrMove(const char* name, const char* move_name, Instruction inst)
{
  // The sources are in D and B. The number 0 is a filler, as the printer doesn't look at a form's
  // opcode.
  if (inst.RD != inst.RB)
    return PrintRegisterForm({0, name, AllFields, Record::Optional, SourceInD}, inst);
  // An "or" of r4 with itself into r3 is a plain copy and prints as "mr" with r3, r4.
  return {Format("{}{}", move_name, RecordDot(inst)),
          Format("{}, {}", GPR_NAMES[inst.RA], GPR_NAMES[inst.RD])};
}

Text IndexedFloat(const char* name, Instruction inst)
{
  // Only the first operand is a floating-point register; the other two are general registers that
  // form the address.
  return {name, Format("f{}, {}, {}", inst.RD, GPR_NAMES[inst.RA], GPR_NAMES[inst.RB])};
}

Text StringImmediate(const char* name, Instruction inst)
{
  if (inst.Rc)
    return PrintIllegal(inst);
  // The B field is a byte count here, so it is printed as a number and not as a register name.
  return {name, Format("{}, {},{}", GPR_NAMES[inst.RD], GPR_NAMES[inst.RA], inst.RB)};
}

Text MoveToConditionFields(Instruction inst)
{
  if (inst.word & 0x100801)
    return PrintIllegal(inst);
  // One bit for each of the eight condition fields. With all of them set, the whole register is
  // written and the short name applies.
  const u32 mask = inst.CRM;
  if (mask == 0xFF)
    return {"mtcr", GPR_NAMES[inst.RD]};
  return {"mtcrf", Format("0x{:02x},{}", mask, GPR_NAMES[inst.RD])};
}

u32 SplitRegisterNumber(Instruction inst)
{
  // The instruction stores the two 5-bit halves of the number in swapped order. GQR0 is 912, or 28
  // * 32 + 16: it has 16 in the A field and 28 in the B field.
  return inst.RB << 5 | inst.RA;
}

Text MoveSpecialRegister(bool to, Instruction inst)
{
  if (inst.Rc)
    return PrintIllegal(inst);
  const char direction = to ? 't' : 'f';
  const char* const gpr = GPR_NAMES[inst.RD];
  const u32 number = SplitRegisterNumber(inst);
  // These three have mnemonics of their own, which already tell the register, so that only the
  // general register remains as operand.
  switch (number)
  {
    case 1:
      return {Format("m{}xer", direction), gpr};
    case 8:
      return {Format("m{}lr", direction), gpr};
    case 9:
      return {Format("m{}ctr", direction), gpr};
  }
  const char* const name = FindName(SPR_NAMES, number);
  // A register without a name is still a valid text: its number is printed in decimal.
  const std::string spr = name ? name : Format("{}", number);
  // The destination comes first, so the order depends on the direction.
  return {Format("m{}spr", direction),
          to ? Format("{}, {}", spr, gpr) : Format("{}, {}", gpr, spr)};
}

Text MoveFromTimeBase(Instruction inst)
{
  if (inst.Rc)
    return PrintIllegal(inst);
  const char* const gpr = GPR_NAMES[inst.RD];
  const u32 number = SplitRegisterNumber(inst);
  // The lower and the upper half of the time base have short names; other numbers are printed as
  // they are.
  if (number == 268)
    return {"mftbl", gpr};
  if (number == 269)
    return {"mftbu", gpr};
  return {"mftb", Format("{},{}", gpr, number)};
}

Text MoveSegmentRegister(bool to, Instruction inst)
{
  // The segment number has only four bits. The bit above it, the B field and the lowest bit are
  // reserved.
  if (inst.word & 0x10F801)
    return PrintIllegal(inst);
  const char* const gpr = GPR_NAMES[inst.RD];
  const u32 segment = inst.SR;
  if (to)
    return {"mtsr", Format("{}, {}", segment, gpr)};
  return {"mfsr", Format("{}, {}", gpr, segment)};
}

Text Table31(Instruction inst)
{
  // Instructions with an irregular text or operands that are not all general registers come first;
  // what remains is looked up in the table of register forms.
  switch (inst.XO10)
  {
    case 0:
    case 32:
      return CompareRegisters(inst.XO10 == 32, inst);
    case 4:
      return inst.Rc ? PrintIllegal(inst) : TrapRegisters('w', inst);
    case 68:
      return TrapRegisters('d', inst);
    case 124:
      return LogicalOrMove("nor", "not", inst);
    case 444:
      return LogicalOrMove("or", "mr", inst);
    case 824:
      // The B field is the shift count, not a register.
      return {Format("srawi{}", RecordDot(inst)),
              Format("{}, {},{}", GPR_NAMES[inst.RA], GPR_NAMES[inst.RD], inst.RB)};
    case 597:
      return StringImmediate("lswi", inst);
    case 725:
      return StringImmediate("stswi", inst);
    case 535:
      return IndexedFloat("lfsx", inst);
    case 567:
      return IndexedFloat("lfsux", inst);
    case 599:
      return IndexedFloat("lfdx", inst);
    case 631:
      return IndexedFloat("lfdux", inst);
    case 663:
      return IndexedFloat("stfsx", inst);
    case 695:
      return IndexedFloat("stfsux", inst);
    case 727:
      return IndexedFloat("stfdx", inst);
    case 759:
      return IndexedFloat("stfdux", inst);
    case 983:
      return IndexedFloat("stfiwx", inst);
    case 144:
      return MoveToConditionFields(inst);
    case 210:
      return MoveSegmentRegister(true, inst);
    case 595:
      return MoveSegmentRegister(false, inst);
    case 339:
      return MoveSpecialRegister(false, inst);
    case 467:
      return MoveSpecialRegister(true, inst);
    case 371:
      return MoveFromTimeBase(inst);
    case 512:
      if (inst.word & 0x7FF801)
        return PrintIllegal(inst);
      return {"mcrxr", Format("cr{}", inst.CRFD)};
  }

  // Rows with an overflow form are compared without the highest opcode bit: 778 & 0x1FF is 266, so
  // "addo" finds the row of "add". The others need all ten bits, or "srw", 536, would be taken for
  // "slw", 24.
  const auto* const form = std::ranges::find_if(
      REGISTER_FORMS, [&](const RegisterForm& row)
      { return row.xo == (row.flags & HasOE ? inst.XO10 & 0x1FF : inst.XO10); });
  return form == std::end(REGISTER_FORMS) ? PrintIllegal(inst) : PrintRegisterForm(*form, inst);
}

// Operands of the floating-point forms, in the order of printing. Unused fields must be zero unless
// `AnyUnused` is given.
enum : u8
{
  FloatB = 1,
  FloatC = 2,
  FloatA = 4,
  // Accepts whatever the unused source fields hold, for instructions where such a field overlaps
  // the extended opcode.
  AnyUnused = 8,
};

Text FloatForm(const char* name, u8 fields, Instruction inst)
{
  const struct
  {
    // The rows stand in the order of printing, A, C, B, which is not the order in the word.
    // "fmadds" thus shows its two factors first and the addend last.
    u8 field;
    u32 number;
  } sources[] = {{FloatA, inst.RA}, {FloatC, inst.FC}, {FloatB, inst.RB}};
  std::string operands = Format("f{}", inst.RD);
  for (const auto& source : sources)
  {
    // A field that the form uses is printed even if it is 0, since f0 is a register like the
    // others. A field that it doesn't use must be 0.
    if (fields & source.field)
      operands += Format(", f{}", source.number);
    else if (source.number && !(fields & AnyUnused))
      return PrintIllegal(inst);
  }
  return {Format("f{}{}", name, RecordDot(inst)), operands};
}

Text Table59(Instruction inst)
{
  // Only the five low bits of the extended opcode count, because the C operand takes the place of
  // the upper five.
  switch (inst.XO5)
  {
    case 18:
      return FloatForm("divs", FloatA | FloatB, inst);
    case 20:
      return FloatForm("subs", FloatA | FloatB, inst);
    case 21:
      return FloatForm("adds", FloatA | FloatB, inst);
    case 22:
      return FloatForm("sqrts", FloatB, inst);
    case 24:
      return FloatForm("res", FloatB, inst);
    case 25:
      return FloatForm("muls", FloatA | FloatC, inst);
    case 28:
      return FloatForm("msubs", FloatA | FloatC | FloatB, inst);
    case 29:
      return FloatForm("madds", FloatA | FloatC | FloatB, inst);
    case 30:
      return FloatForm("nmsubs", FloatA | FloatC | FloatB, inst);
    case 31:
      return FloatForm("nmadds", FloatA | FloatC | FloatB, inst);
    default:
      return PrintIllegal(inst);
  }
}

Text DoubleArithmetic(Instruction inst)
{
  switch (inst.XO5)
  {
    case 18:
      return FloatForm("div", FloatA | FloatB, inst);
    case 20:
      return FloatForm("sub", FloatA | FloatB, inst);
    case 21:
      return FloatForm("add", FloatA | FloatB, inst);
    case 22:
      return FloatForm("sqrt", FloatB, inst);
    case 23:
      return FloatForm("sel", FloatA | FloatC | FloatB, inst);
    case 25:
      return FloatForm("mul", FloatA | FloatC, inst);
    case 26:
      return FloatForm("rsqrte", FloatB, inst);
    case 28:
      return FloatForm("msub", FloatA | FloatC | FloatB, inst);
    case 29:
      return FloatForm("madd", FloatA | FloatC | FloatB, inst);
    case 30:
      return FloatForm("nmsub", FloatA | FloatC | FloatB, inst);
    case 31:
      return FloatForm("nmadd", FloatA | FloatC | FloatB, inst);
    default:
      return PrintIllegal(inst);
  }
}

Text Table63(Instruction inst)
{
  // The opcodes with a C operand are five bits long and all have this bit set, while it is clear
  // in the ten-bit ones below. So one test tells the two kinds apart before the full number is
  // compared.
  if (inst.XO10 & 16)
    return DoubleArithmetic(inst);

  // The text is built before the test and dropped if a reserved bit is set, so building it must
  // work for any word.
  const auto unless = [&](u32 reserved_bits, Text text)
  { return inst.word & reserved_bits ? PrintIllegal(inst) : text; };
  const char* const dot = RecordDot(inst);
  switch (inst.XO10)
  {
    case 0:
    case 32:
      // The mask holds the two bits behind the condition field and the lowest bit: these
      // comparisons have no recording form.
      return unless(0x600001, {inst.XO10 ? "fcmpo" : "fcmpu",
                               Format("cr{}, f{}, f{}", inst.CRFD, inst.RA, inst.RB)});
    case 12:
      return FloatForm("rsp", FloatB, inst);
    case 14:
      return FloatForm("ctiw", FloatB, inst);
    case 15:
      return FloatForm("ctiwz", FloatB, inst);
    // The C field is the upper half of the ten-bit opcode: 40 is 1 * 32 + 8, so it reads 1 here.
    // Without `AnyUnused` this and the next three instructions would be rejected as illegal.
    case 40:
      return FloatForm("neg", FloatB | AnyUnused, inst);
    case 72:
      return FloatForm("mr", FloatB | AnyUnused, inst);
    case 136:
      return FloatForm("nabs", FloatB | AnyUnused, inst);
    case 264:
      return FloatForm("abs", FloatB | AnyUnused, inst);
    case 38:
      // The mask is the A and the B field, neither of which this instruction uses. The D field is
      // the number of a status bit, not a register.
      return unless(0x1FF800, {Format("mtfsb1{}", dot), Format("{}", inst.RD)});
    case 70:
      return unless(0x1FF800, {Format("mtfsb0{}", dot), Format("{}", inst.RD)});
    case 64:
      return MoveConditionField("mcrfs", inst);
    case 134:
      return unless(0x6F0800, {Format("mtfsfi{}", dot), Format("cr{},{}", inst.CRFD, inst.IMM)});
    case 583:
      return unless(0x1FF800, {Format("mffs{}", dot), Format("f{}", inst.RD)});
    case 711:
      // The two reserved bits lie on either side of the field mask.
      return unless(0x2010000, {Format("mtfsf{}", dot), Format("0x{:x}, f{}", inst.FM, inst.RB)});
    default:
      return PrintIllegal(inst);
  }
}

/// `operands` is a format pattern of the fields D, A, B and C, numbered 0 to 3.
struct PairedForm
{
  // Five bits long in the arithmetic table, ten bits in the table of moves; the lookup has to use
  // the matching length.
  u16 xo;
  const char* name;
  const char* operands;
};

// The numbers in the patterns let a text leave out or reorder fields. {3} is the C field, which is
// a factor in the multiplications, while {2}, the B field, is the addend.
constexpr PairedForm PAIRED_ARITHMETIC[] = {
    {10, "ps_sum0", "p{0}, 0=p{1}+p{2}, 1=p{3}"},
    {11, "ps_sum1", "p{0}, 0=p{3}, 1=p{1}+p{2}"},
    {12, "ps_muls0", "p{0}, p{1}*p{3}[0]"},
    {13, "ps_muls1", "p{0}, p{1}*p{3}[1]"},
    {14, "ps_madds0", "p{0}, p{1}*p{3}[0]+p{2}"},
    {15, "ps_madds1", "p{0}, p{1}*p{3}[1]+p{2}"},
    {18, "ps_div", "p{0}, p{1}/p{2}"},
    {20, "ps_sub", "p{0}, p{1}-p{2}"},
    {21, "ps_add", "p{0}, p{1}+p{2}"},
    {23, "ps_sel", "p{0}, p{1}>=0?p{3}:p{2}"},
    {24, "ps_res", "p{0}, (1/p{2})"},
    {25, "ps_mul", "p{0}, p{1}*p{3}"},
    {26, "ps_rsqrte", "p{0}, p{2}"},
    {28, "ps_msub", "p{0}, p{1}*p{3}-p{2}"},
    {29, "ps_madd", "p{0}, p{1}*p{3}+p{2}"},
    {30, "ps_nmsub", "p{0}, -(p{1}*p{3}-p{2})"},
    {31, "ps_nmadd", "p{0}, -(p{1}*p{3}+p{2})"},
};

// These have no C operand, so all ten bits of the opcode identify them. The index in brackets
// tells which half of a pair is taken.
constexpr PairedForm PAIRED_MOVES[] = {
    {40, "ps_neg", "p{0}, -p{2}"},
    {72, "ps_mr", "p{0}, p{2}"},
    {136, "ps_nabs", "p{0}, -|p{2}|"},
    {264, "ps_abs", "p{0}, |p{2}|"},
    {528, "ps_merge00", "p{0}, p{1}[0], p{2}[0]"},
    {560, "ps_merge01", "p{0}, p{1}[0], p{2}[1]"},
    {592, "ps_merge10", "p{0}, p{1}[1], p{2}[0]"},
    {624, "ps_merge11", "p{0}, p{1}[1], p{2}[1]"},
};

Text PairedSingle(Instruction inst)
{
  const u32 short_xo = inst.XO5, xo = inst.XO10;
  // The indexed quantized accesses keep their other settings in the upper opcode bits, where 32
  // marks the form that updates rA: 6 is "psq_lx" and 38 is "psq_lux".
  if (short_xo == 6 || short_xo == 7)
  {
    return {Format("psq_{}{}x", short_xo == 6 ? "l" : "st", inst.XO10 & 32 ? "u" : ""),
            Format("p{}, r{}, r{}, {}, qr{}", inst.RD, inst.RA, inst.RB, inst.WX, inst.IX)};
  }

  // Searched first by the short opcode. This can't catch a move by mistake: the low five bits of
  // the moves are 8 or 16, and neither is in this table.
  const PairedForm* form = std::ranges::find(PAIRED_ARITHMETIC, short_xo, &PairedForm::xo);
  if (form == std::end(PAIRED_ARITHMETIC))
  {
    form = std::ranges::find(PAIRED_MOVES, xo, &PairedForm::xo);
    if (form == std::end(PAIRED_MOVES))
      form = nullptr;
  }
  // The pattern comes from a table and is not known at compile time, so its check must be put off
  // with `fmt::runtime`. A mistake in a pattern shows only when that instruction is printed.
  if (form)
    return {form->name, Format(fmt::runtime(form->operands), inst.RD, inst.RA, inst.RB, inst.FC)};

  // True for 0, 32, 64 and 96 only, so the shift gives an index from 0 to 3.
  if ((xo & ~0x60u) == 0)
  {
    const std::string field = inst.CRFD ? Format("cr{}, ", inst.CRFD) : "";
    return {PAIRED_COMPARE_NAMES[xo >> 5], Format("{}p{}, p{}", field, inst.RA, inst.RB)};
  }
  if (xo == 1014)
    return PrintRegisterForm({1014, "dcbz_l", FieldA | FieldB, Record::Never}, inst);
  // Other words under this primary opcode show their short opcode instead of the text for illegal
  // ones.
  return {Format("ps_{}", short_xo), "---"};
}

Text QuantizedLoadStore(const char* name, Instruction inst)
{
  return {name, Format("p{}, {}(r{}), {}, qr{}", inst.RD, FormatDisplacement(inst.word & 0xFFF, 12),
                       inst.RA, inst.W, inst.I)};
}

Text Decode(Instruction inst, u32 address)
{
  // Both lists are indexed by the two lowest bits of the word, and their lengths set which values
  // are legal.
  static constexpr const char* DOUBLEWORD_LOADS[] = {"ld", "ldu", "lwa"};
  static constexpr const char* DOUBLEWORD_STORES[] = {"std", "stdu"};

  const u32 primary = inst.OPCD;
  // These ranges are regular enough for a table of names. They return before the switch, which has
  // no cases for them.
  if (primary >= 32 && primary < 48)
    return LoadStore(LOAD_STORE_NAMES[primary - 32], inst.UIMM, inst);
  // The same table and the same base: opcode 48 leads to entry 16, "lfs". Only the printer
  // differs, as the first operand is a floating-point register.
  if (primary >= 48 && primary < 56)
    return FloatLoadStore(LOAD_STORE_NAMES[primary - 32], inst);

  switch (primary)
  {
    case 2:
      return TrapImmediate('d', inst);
    case 3:
      return TrapImmediate('w', inst);
    case 4:
      return PairedSingle(inst);
    case 7:
      return SignedImmediate("mulli", inst);
    case 8:
      return SignedImmediate("subfic", inst);
    case 10:
      return CompareImmediate(true, inst);
    case 11:
      return CompareImmediate(false, inst);
    case 12:
      // The carrying additions read r0 like any other register, so they must not become a load of
      // a constant, unlike opcodes 14 and 15.
      return AddImmediate("ic", false, inst);
    case 13:
      return AddImmediate("ic.", false, inst);
    case 14:
      return AddImmediate("i", true, inst);
    case 15:
      return AddImmediate("is", true, inst);
    case 16:
      return BranchConditionalRelative(inst, address);
    case 17:
      // The one legal form has just bit 2 set besides the opcode.
      return (inst.word & 0x3FFFFFF) == 2 ? Text{"sc", ""} : PrintIllegal(inst);
    case 18:
      return Branch(inst, address);
    case 19:
      return Table19(inst);
    case 20:
      return Rotate("imi", false, inst);
    case 21:
      return Rotate("inm", false, inst);
    case 23:
      // The only rotation by a register; the mask it prints is therefore the one that applies
      // after rotating.
      return Rotate("nm", true, inst);
    case 24:
      // Only the word with all other bits zero is called "nop". An "ori" of another register with
      // 0 changes nothing either, but is printed in full.
      return (inst.word & 0x3FFFFFF) == 0 ? Text{"nop", ""} : LogicalImmediate("ori", inst);
    case 25:
      return LogicalImmediate("oris", inst);
    case 26:
      return LogicalImmediate("xori", inst);
    case 27:
      return LogicalImmediate("xoris", inst);
    case 28:
      return LogicalImmediate("andi.", inst);
    case 29:
      return LogicalImmediate("andis.", inst);
    case 31:
      return Table31(inst);
    case 56:
      return QuantizedLoadStore("psq_l", inst);
    case 57:
      return QuantizedLoadStore("psq_lu", inst);
    case 58:
      return DoublewordLoadStore(DOUBLEWORD_LOADS, inst);
    case 59:
      return Table59(inst);
    case 60:
      return QuantizedLoadStore("psq_st", inst);
    case 61:
      return QuantizedLoadStore("psq_stu", inst);
    case 62:
      return DoublewordLoadStore(DOUBLEWORD_STORES, inst);
    case 63:
      return Table63(inst);
    default:
      return PrintIllegal(inst);
  }
}
}  // namespace

std::string Disassemble(u32 word, u32 address, bool big_endian)
{
  // With `big_endian` false the bytes of the word are still reversed and get swapped first:
  // 0x01000048 becomes 0x48000001, a "bl" to its own address.
  const Text text = Decode({big_endian ? word : Common::SwapBytes(word)}, address);
  // The tab is there even when one half is empty, so a caller can split the line at it.
  return text.mnemonic + '\t' + text.operands;
}
}  // namespace PPCDisassembler
