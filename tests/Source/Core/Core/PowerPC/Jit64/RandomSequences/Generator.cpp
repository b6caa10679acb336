/*
 * Draws random guest states and instructions from one seeded engine, weighted towards edge values
 * and towards operands that depend on each other. `BeginSequence` picks the theme that `ChooseOp`
 * draws from, so it has to come before the first `ChooseOp`. `MakeInstruction` then fills in the
 * operands of the chosen op from the previous instruction and the current register values. The
 * draws form a single stream: one more or one fewer changes everything that follows for the same
 * seed.
 */
#include "Generator.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <limits>

#include "Common/Swap.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"

using namespace PowerPC;
using namespace PowerPC::OpFlags;

namespace RandomSequences
{
namespace
{
using Ops = std::vector<const OpInfo*>;

// `Pick` is uniform, so a value listed twice comes twice as often. 0xFFFF8000 and 0x7FFF are the
// ends of what a signed 16-bit immediate can hold; 0x8000 is just past them.
constexpr u32 INTEGERS[] = {
    0,          0,          1,          2,          3,          4,          5,          7,
    8,          9,          10,         31,         32,         33,         63,         64,
    0x7F,       0x80,       0xFF,       1000,       0x7FFF,     0x8000,     0xFFFF,     0x10000,
    0x7FFFFFFF, 0x80000000, 0x80000000, 0x80000001, 0xFFFF8000, 0xFFFFFF80, 0xFFFFFFF9, 0xFFFFFFFB,
    0xFFFFFFFC, 0xFFFFFFFD, 0xFFFFFFFE, 0xFFFFFFFF, 0xFFFFFFFF};

constexpr double INFINITE = std::numeric_limits<double>::infinity();
// Many of these sit on the edges of single precision: 0x1p-149 is its smallest denormal,
// 0x1.fffffep127 its largest finite value, and 0x1.000001p0 lies halfway between 1 and the next
// single, 0x1.000002p0.
constexpr double DOUBLES[] = {0,
                              0,
                              1,
                              1,
                              2,
                              3,
                              1.5,
                              2.5,
                              1.0 / 3,
                              255,
                              32767.5,
                              INFINITE,
                              0x1p31,
                              0x1p-149,
                              0x1.8p-127,
                              0x1p-126,
                              0x1p-1074,
                              0x1p-1022,
                              0x1p-24,
                              0x1p-80,
                              0x1.001p0,
                              0x1.000002p0,
                              0x1.000001p0,
                              0x1.0000008p0,
                              0x1.fffffep127,
                              0x1.fffffffffffffp1023,
                              2147483647.5};
// The first two and the last are quiet, the others signaling. 0x7FF0000000000001 has its payload
// in the low 29 bits, which a single has no room for.
constexpr u64 NANS[] = {0x7FF8000000000000, 0x7FF8000020000000, 0x7FF4000040000000,
                        0x7FF0000000000001, 0x7FFFFFFFFFFFFFFF};
constexpr u32 QUANTIZATION_TYPES[] = {0, 0, 4, 5, 6, 7};

bool IsAmong(std::string_view name, std::initializer_list<std::string_view> names)
{
  return std::ranges::find(names, name) != names.end();
}

/// Never those that leave the sequence, change the translation, read the clock or raise an alert.
Ops Select(const std::function<bool(const OpInfo&)>& wanted)
{
  Ops ops;
  for (const OpInfo& op : OP_INFOS)
  {
    if (op.type != OpType::Unknown && wanted(op) &&
        !IsAmong(op.name, {"sc", "rfi", "mtmsr", "mtsr", "mtsrin", "tlbie", "eciwx", "ecowx",
                           "icbi", "mftb", "dcba", "dcbi", "dcbz_l"}))
    {
      ops.push_back(&op);
    }
  }
  return ops;
}

/// The word with all operands zero.
Instruction GetBareWord(const OpInfo& op)
{
  // Built once, by looking up every pair of primary opcode and ten-bit extended opcode. Slots run
  // downwards, so the lowest one of an op is written last and stays. An op without an extended
  // opcode fills 1024 slots and ends with the bits of the last, as `addi` does with 0x38000000;
  // where operands share the ten bits, they end as zero too.
  static const auto WORDS = []
  {
    std::array<u32, OP_COUNT> words{};
    for (u32 slot = 64 << 10; slot-- > 0;)
    {
      const u32 word = slot >> 10 << 26 | (slot & 1023) << 1;
      words[&GetOpInfo(word) - OP_INFOS.data()] = word;
    }
    return words;
  }();
  return WORDS[&op - OP_INFOS.data()];
}

/// The CR field that an instruction writes, or -1.
int GetWrittenField(Instruction inst)
{
  // A named field comes from the word itself, so a compare into cr1 gives 1. Otherwise the answer
  // is 0 for ops that always write CR0, and for recording ops only when Rc is set.
  const u64 flags = GetOpInfo(inst).flags;
  if (flags & WritesNamedCRField)
    return inst.CRFD;
  return flags & WritesCR0 || (flags & RecordsInCR0 && inst.Rc) ? 0 : -1;
}
}  // namespace

Generator::Generator(u32 seed, bool translated) : m_random(seed), m_translated(translated) {}

u32 Generator::BeginSequence()
{
  // `THEME_CHANCES` holds indices into this list, so the order matters. Of its twelve entries,
  // three each go to the first three themes and one each to the others. The lists are static
  // because `m_ops` is only a span over one of them.
  static const Ops THEMES[] = {
      Select([](const OpInfo&) { return true; }),
      Select([](const OpInfo& op) { return op.type == OpType::Integer; }),
      Select([](const OpInfo& op) { return op.flags & UsesFPU; }),
      Select(
          [](const OpInfo& op) {
            return op.flags & (WritesCarry | ReadsCarry) || IsAmong(op.name, {"mfspr", "mtspr"});
          }),
      Select(
          [](const OpInfo& op) {
            return std::string_view(op.name).starts_with("rlw") ||
                   IsAmong(op.name, {"divwx", "divwux"});
          }),
      Select(
          [](const OpInfo& op)
          {
            return op.flags & (WritesNamedCRField | AccessesWholeCR | WritesCRByMask | EndsBlock) ||
                   op.type == OpType::ConditionLogic;
          }),
  };
  constexpr int THEME_CHANCES[] = {0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 4, 5};
  m_ops = THEMES[Pick(THEME_CHANCES)];
  // A long one has more live registers than the host.
  m_all_registers = OneIn(16);
  return m_all_registers ? 80 : 1 + Below(12);
}

u32 Generator::Register()
{
  // With four registers, instructions keep reading and overwriting each other's results. Register
  // 0 is among them because as a base it reads as zero in many ops.
  constexpr u32 FEW[] = {0, 3, 4, 30};
  return m_all_registers ? Below(32) : Pick(FEW);
}

u32 Generator::Address()
{
  // Only the lower half of the scratch memory is drawn, so an access that runs on from the address
  // still has room. Three in four are word-aligned; the rest may have any alignment. The
  // `UNCACHED` alias needs translation to exist.
  const u32 offset = Below(SCRATCH_SIZE / 2) & (OneIn(4) ? ~0u : ~3u);
  return (m_translated && OneIn(4) ? UNCACHED : 0) + SCRATCH + offset;
}

u32 Generator::Integer()
{
  // One in five is an address, a quarter of the remaining four fifths is fully random, and three
  // in five come from the table.
  return OneIn(5) ? Address() : OneIn(4) ? u32(m_random()) : Pick(INTEGERS);
}

u64 Generator::Double()
{
  const u64 sign = u64(OneIn(3)) << 63;
  if (OneIn(12))
    return sign | Pick(NANS);
  if (OneIn(2))
    return sign | std::bit_cast<u64>(Pick(DOUBLES));
  // 32 random bits above 20 more fill the 52-bit fraction. Exponents from 1015 to 1038 are powers
  // of two from -8 to 15. Clearing the low 29 bits in half the cases leaves 23, which a single
  // holds exactly.
  const u64 fraction = u64(m_random()) << 20 | Below(1 << 20);
  return sign | u64(1015 + Below(24)) << 52 | (OneIn(2) ? fraction : fraction >> 29 << 29);
}

u32 Generator::Quantization()
{
  // The type lies in the low bits and the six-bit scale from bit 8 up. The load half goes into the
  // upper 16 bits of the register, the store half into the lower.
  const auto half = [&] { return Pick(QUANTIZATION_TYPES) | (OneIn(2) ? 0 : Below(64)) << 8; };
  const u32 load = half();
  return load << 16 | half();
}

Snapshot Generator::MakeState(u32 first, u32 last)
{
  // Reaches `last` + 3, so `last` itself can be hit and the low two bits may be set; branches
  // through LR and CTR ignore those.
  const auto word_in_sequence = [&] { return first + Below(last - first + 4); };
  Snapshot state;
  std::ranges::generate(state.gpr, [&] { return Integer(); });
  std::ranges::generate(state.ps, [&] { return PairedSingle{Double(), Double()}; });
  std::ranges::generate(state.gqr, [&] { return Quantization(); });
  state.cr = u32(m_random());
  // Keeps SO, OV and CA, and limits the byte count of the string instructions to 15.
  state.xer = u32(m_random()) & 0xE000000F;
  // Rounding is to nearest unless the one-in-three draw picks a mode. The five bits from 12 up are
  // the result flags, and the exception enables stay zero.
  state.fpscr = (OneIn(3) ? Below(4) : 0) | (OneIn(8) ? FPSCR_NI : 0) | Below(32) << 12;
  state.lr = word_in_sequence();
  // Small counts let a decrementing branch reach zero soon, while a count of 0 wraps to
  // 0xFFFFFFFF.
  state.ctr = OneIn(2) ? word_in_sequence() : Below(3);
  for (u32 at = 0; at < SCRATCH_SIZE; at += 8)
  {
    const u32 high = OneIn(2) ? Integer() : ConvertDoubleToSingleBits(Double());
    const u64 words = u64(high) << 32 | ConvertDoubleToSingleBits(Double());
    Common::WriteBigEndian<u64>(&state.memory[at], OneIn(3) ? Double() : words);
  }
  return state;
}

std::vector<u32> Generator::MaybeLoadConstant()
{
  constexpr u32 LI = 14 << 26, LIS = 15 << 26, ORI = 24 << 26;
  if (!OneIn(5))
    return {};
  const u32 reg = Register(), value = Integer();
  // 0xFFFF8000 equals its sign-extended low half and takes one `li`. 0x8000 does not, since `li`
  // would make it negative, so it takes `lis` with 0 and `ori` with 0x8000.
  if (s32(value) == s16(value))
    return {LI | reg << 21 | u16(value)};
  return {LIS | reg << 21 | value >> 16, ORI | reg << 21 | reg << 16 | u16(value)};
}

const OpInfo& Generator::ChooseOp(Instruction previous)
{
  static const Ops FIELD_READERS = Select(
      [](const OpInfo& op) {
        return IsAmong(op.name, {"bcx", "bclrx", "bcctrx", "cror"});
      });
  static const Ops CARRY_READERS = Select([](const OpInfo& op) { return op.flags & ReadsCarry; });
  static const Ops SIGN_EXTENSION =
      Select([](const OpInfo& op) { return IsAmong(op.name, {"extsbx"}); });
  // These follow-ups are drawn whatever the theme, and the first that applies wins. They put a
  // producer and its consumer side by side, such as a compare and a branch, or a carry and its
  // reader.
  if (GetWrittenField(previous) >= 0 && OneIn(2))
    return *(OneIn(2) ? FIELD_READERS[0] : Pick(FIELD_READERS));
  if (GetOpInfo(previous).flags & WritesCarry && OneIn(2))
    return *Pick(CARRY_READERS);
  if (std::string_view(GetOpInfo(previous).name).starts_with("lbz") && OneIn(2))
    return *SIGN_EXTENSION[0];
  return *Pick(m_ops);
}

void Generator::ChooseMask(Instruction& inst)
{
  const u32 shift = inst.SH;
  // Reads SH, which must be set by now. With a shift of 8, {0, 23} is a plain left shift, {24, 31}
  // a right shift by 24, and {16, 23} moves the low byte up. Bounds can leave the range, as 32 - 0
  // does, and wrap in the `& 31` below.
  const std::pair<u32, u32> masks[] = {{0, 31},
                                       {24, 31},
                                       {16, 31},
                                       {0, 31 - shift},
                                       {32 - shift, 31},
                                       {Below(32), 31},
                                       {24 - shift, 31 - shift},
                                       {16 - shift, 31 - shift},
                                       {0, 23},
                                       {Below(32), Below(32)}};
  const auto [begin, end] = Pick(masks);
  inst.MB = begin & 31;
  inst.ME = end & 31;
}

void Generator::ChooseDisplacement(Instruction& inst, const OpInfo& op, const Snapshot& state)
{
  const u32 base = inst.RA == 0 ? 0 : state.gpr[inst.RA];
  // Aims at scratch memory from the base's present value: a target 0x80 below the base gives
  // 0xFF80, which sign-extends to -0x80. If the base is more than 16 bits can bridge, the address
  // lands elsewhere.
  const u32 displacement = OneIn(4) ? 0 : (Address() - base) & 0xFFFF;
  if (op.type != OpType::PairedLoad && op.type != OpType::PairedStore)
    inst.UIMM = displacement;
  else
    inst.UIMM = Below(16) << 12 | (displacement & 0xFFF);
}

void Generator::ChooseBranch(Instruction& inst, u32 field, u32 words_left)
{
  constexpr u32 CONDITIONS[] = {4, 4, 4, 4, 12, 12, 12, 12, 20, 16, 18, 0, 2, 8, 10};
  // `words_left` must be at least 1. The branch goes forward only and at most to the end of the
  // sequence: with one word left the distance is 1.
  const u32 distance = 1 + Below(std::min(words_left, 4u));
  inst.word = GetBareWord(GetOpInfo(inst)).word;
  inst.LK = OneIn(4);
  if (inst.OPCD == 18)
  {
    inst.LI = s32(distance);
    return;
  }
  inst.BO = Pick(CONDITIONS);
  inst.BI = 4 * field + Below(4);
  if (inst.OPCD == 16)
    inst.BD = s32(distance);
  else if (inst.XO10 == 528)
    inst.BO = inst.BO | 4;  // bcctr cannot count
}

void Generator::ChooseSpecialFields(Instruction& inst, std::string_view name, u32 field)
{
  if (IsAmong(name, {"mfspr", "mtspr"}))
  {
    const u32 numbers[] = {SPR_XER, SPR_XER, SPR_LR, SPR_CTR, SPR_SRR0, SPR_GQR0 + Below(8)};
    const u32 spr = Pick(numbers);
    // The SPR number is encoded with its halves swapped: 912 puts 16 into RA and 28 into RB.
    inst.RA = spr & 31;
    inst.RB = spr >> 5;
  }
  else if (IsAmong(name, {"srawix", "rlwinmx", "rlwimix", "lswi", "stswi"}))
  {
    // For `lswi` and `stswi` the same bits are the byte count, where 0 means 32.
    constexpr u32 AMOUNTS[] = {0, 0, 1, 2, 3, 8, 16, 24};
    inst.SH = OneIn(3) ? Below(32) : Pick(AMOUNTS);
  }
  else if (IsAmong(name, {"tw", "twi", "mtfsb0x", "mtfsb1x"}))
  {
    inst.TO = Below(32);
  }
  else if (name == "mtcrf")
  {
    inst.CRM = OneIn(3) ? 0xFF : Below(256);
  }
  else if (name == "mtfsfx")
  {
    inst.FM = OneIn(3) ? 0xFF : Below(256);
  }
  else if (IsAmong(name, {"mtfsfix", "mcrf", "mcrfs"}))
  {
    // The field number takes the upper three of RD's five bits, so field 3 is 12.
    inst.RD = 4 * Below(8);
    name == "mtfsfix" ? inst.IMM = Below(16) : inst.CRFS = name == "mcrf" ? field : Below(8);
  }
  else if (name.starts_with("cr"))
  {
    const auto bit = [&] { return 4 * (OneIn(4) ? Below(2) : field) + Below(4); };
    inst.CRBD = bit();
    inst.CRBA = bit();
    inst.CRBB = bit();
  }
  else if (name.starts_with("psq") && name.ends_with("x"))
  {
    inst.IX = Below(8);
    inst.WX = Below(2);
  }
}

Instruction Generator::MakeInstruction(const OpInfo& op, Instruction previous,
                                       const Snapshot& state, u32 words_left)
{
  const std::string_view name = op.name;
  const u32 field = GetWrittenField(previous) >= 0 ? GetWrittenField(previous) : Below(2);
  Instruction inst = GetBareWord(op);
  if (op.type == OpType::Branch)
  {
    ChooseBranch(inst, field, words_left);
    return inst;
  }

  inst.RD = op.flags & WritesNamedCRField ? 4 * Below(2) : Register();
  if (op.flags & (ReadsA | ReadsAOrZero | WritesA | ReadsFA))
    inst.RA = Register();
  const bool updates_base = op.flags & AccessesMemory && op.flags & WritesA;
  // Update forms are invalid with base 0, and loads also when the base is the target. Redrawing
  // ends soon, as even the short list has other registers.
  while (updates_base && (inst.RA == 0 || (op.flags & WritesD && inst.RA == inst.RD)))
    inst.RA = Register();
  if (op.flags & (ReadsB | ReadsFB))
    inst.RB = Register();
  if (op.flags & ReadsFC)
    inst.FC = Register();
  if (op.flags & (RecordsInCR0 | RecordsInCR1))
    inst.Rc = OneIn(op.flags & RecordsInCR0 ? 2 : 16);
  // Comes after the registers, since it replaces some of them, and before `ChooseMask`, which
  // needs SH.
  ChooseSpecialFields(inst, name, field);
  if (name == "extsbx" && OneIn(2))
    inst.RA = inst.RS = previous.RD;

  // No mask means that the primary opcode alone names the op, so its low 16 bits are free for an
  // immediate. The rotates with a mask are such ops too and must be told apart first.
  const bool has_immediate = OP_SLOT_RANGES[inst.OPCD].mask == 0;
  if (name.starts_with("rlw"))
    ChooseMask(inst);
  else if (has_immediate && op.flags & AccessesMemory)
    ChooseDisplacement(inst, op, state);
  else if (has_immediate)
    inst.UIMM = Integer() & 0xFFFF;
  return inst;
}
}  // namespace RandomSequences
