/*
 * Builds, at compile time, the two tables that lead from an instruction's opcodes to its
 * description. The rows are written by hand, and each gives opcodes, type, cycles, flags and the
 * interpreter's handler. `OP_INFOS` is made from them, with an entry more at index 0 for what no
 * row describes; `OP_INDICES` gives, for a slot of opcodes, the index into `OP_INFOS`. Both give
 * the row at position i the index i + 1, so they must walk `ROWS` in the same way. A new
 * instruction takes a row here and an `OP_COUNT` that is one higher.
 */
#include "Core/PowerPC/InstructionTable.h"

#include "Core/PowerPC/Interpreter/Interpreter.h"

namespace PowerPC
{
namespace
{
using enum OpType;
using namespace OpFlags;

// What groups of instructions have in common.
constexpr u64 PairedCompare = WritesNamedCRField | UsesFPU | WritesFPResultFlags | AccessesFPSCR |
                              ReadsFA | ReadsFB | MayRaiseProgram | MayRaiseFloat;
// `PairedCompare` without `MayRaiseProgram`. The result goes to the CR field that the instruction
// names, so there is neither `WritesFD` nor a record flag. `fcmpu` and `fcmpo` use it as it
// stands.
constexpr u64 FloatCompare = WritesNamedCRField | UsesFPU | WritesFPResultFlags | AccessesFPSCR |
                             ReadsFA | ReadsFB | MayRaiseFloat;
// Leaves out the source registers, which differ from row to row: `ps_add` adds `ReadsFAB`,
// `ps_mul` adds `ReadsFAC` and `ps_res` adds `ReadsFB`. A new row that forgets them would claim to
// read no register at all.
constexpr u64 PairedMath =
    RecordsInCR1 | UsesFPU | WritesFPResultFlags | WritesFD | MayRaiseProgram | MayRaiseFloat;
// Serves both single and double arithmetic. The rows of primary opcode 63 add `WritesDouble`,
// except `frspx`, whose result is rounded to single precision. As with the paired group, the
// sources are named by the row.
constexpr u64 FloatMath = RecordsInCR1 | UsesFPU | WritesFPResultFlags | WritesFD | MayRaiseFloat;
// For instructions that copy, merge, select or change a sign without computing. They have
// `NoArithmetic` in place of `WritesFPResultFlags` and `MayRaiseFloat`, so an operand that would
// trouble an addition passes through here without touching the result flags.
constexpr u64 PairedMove = RecordsInCR1 | UsesFPU | WritesFD | NoArithmetic | MayRaiseProgram;
// The counterpart of `PairedMove` for `fmrx`, `fnegx`, `fabsx`, `fnabsx` and `fselx`. The five
// rows add `WritesDouble` themselves, because the group says nothing about the width of the
// result.
constexpr u64 FloatMove = RecordsInCR1 | UsesFPU | WritesFD | NoArithmetic;
// Complete for `fctiwx` and `fctiwzx`, which add nothing: the source is FB in both. `WritesDouble`
// is here although the result is an integer, since it is the 64-bit register that receives it.
// Unlike `FloatMath`, the group doesn't claim to set the result flags.
constexpr u64 FloatToInteger =
    RecordsInCR1 | UsesFPU | ReadsFB | WritesDouble | WritesFD | MayRaiseFloat;
// For instructions that change the FPSCR and no floating-point register, hence no `WritesFD`.
// `MayRaiseFloat` is left to the rows: setting a bit or a field can make an enabled exception
// pending, so `mtfsb1x`, `mtfsfix` and `mtfsfx` add it, while `mtfsb0x`, which clears a bit, does
// not. `mffsx` and `mcrfs` stay outside the group, because they have other destinations.
constexpr u64 FPSCRWrite = RecordsInCR1 | UsesFPU | WritesFPResultFlags | AccessesFPSCR;
// The address register is read and then receives the address, so it is both a source and a
// destination. It is `ReadsA` and not `ReadsAOrZero`, since the update needs a real register.
// Indexed forms add `ReadsB`, and `lfdu` and `lfdux` add `WritesDouble`.
constexpr u64 UpdatingFloatLoad = ReadsA | WritesA | UsesFPU | AccessesMemory | WritesFD;
// The floating-point register is a source here, so `ReadsFS` takes the place of `WritesFD`. The
// one register that changes is the general-purpose one that holds the address. There is no flag
// for the width, so `stfsu` and `stfdu` have the same flags.
constexpr u64 UpdatingFloatStore = ReadsA | WritesA | UsesFPU | AccessesMemory | ReadsFS;
// `ReadsAOrZero` because an RA field of 0 means the number zero and not register 0. `lfsx` with RA
// 0 and RB 5 therefore loads from the address in r5 and doesn't depend on r0.
constexpr u64 PlainFloatLoad = ReadsAOrZero | UsesFPU | AccessesMemory | WritesFD;
// Writes no register, neither a floating-point one nor the address. `stfiwx` belongs here too,
// although it stores the low word of the register as an integer: what it reads and touches is the
// same.
constexpr u64 PlainFloatStore = ReadsAOrZero | UsesFPU | AccessesMemory | ReadsFS;
// Writes two registers: `lwzu` with RD 3, RA 4 and a displacement of 8 loads r3 from r4 + 8 and
// leaves r4 + 8 in r4. Code that tracks registers by these flags has to take account of both.
constexpr u64 UpdatingLoad = ReadsA | WritesD | WritesA | AccessesMemory;
// The value and the address are both read before RA changes. With RS and RA both 1 and a
// displacement of -32, `stwu` stores the old r1 at r1 - 32 and then lowers r1 by 32, as a function
// does to open its stack frame.
constexpr u64 UpdatingStore = ReadsA | ReadsS | WritesA | AccessesMemory;
// Used with a displacement as it stands, and with an index register by adding `ReadsB`. The width
// and the extension of the sign don't show in the flags: `lbz` and `lha` have the same ones, and
// differ by their handlers.
constexpr u64 PlainLoad = ReadsAOrZero | WritesD | AccessesMemory;
// Has no destination register. `stwcxd` adds `WritesCR0`, because a conditional store reports
// there whether it took place.
constexpr u64 PlainStore = ReadsAOrZero | ReadsS | AccessesMemory;
// RD is the destination and RA a source. `ReadsB` is left out since `negx`, `addzex`, `addmex`,
// `subfzex` and `subfmex` have no second register. `addi`, `mulli` and their like don't use the
// group: they have no record bit, so `RecordsInCR0` would be untrue of them.
constexpr u64 Arithmetic = RecordsInCR0 | ReadsA | WritesD;
// The registers change places against `Arithmetic`: RS is the source and RA the destination.
// `rlwimix` adds `ReadsA`, because it inserts bits into the old value of RA and so needs it as
// well. `ori` and `xori` have no record bit and spell out their flags, as do `andi_rc` and
// `andis_rc`, which write CR0 without being asked by a bit.
constexpr u64 Logic = RecordsInCR0 | ReadsS | WritesA;
// The three sources of a multiply-add, which computes A * C + B: C is the second factor and B is
// what is added. The selects and the paired sums read the same three.
constexpr u64 ReadsFACB = ReadsFA | ReadsFB | ReadsFC;
// For additions, subtractions, divisions and merges, whose second operand is in FB.
constexpr u64 ReadsFAB = ReadsFA | ReadsFB;
// For multiplications. Their second factor stands in the FC field and not in FB, so a row with
// `ReadsFAB` would name the wrong register and miss a real dependency.
constexpr u64 ReadsFAC = ReadsFA | ReadsFC;

/// Where an instruction stands: its opcodes, and how many bits the extended one has. Bits above
/// those are operands: the instruction has all slots that differ in them.
struct Place
{
  // The top six bits of the word, so 0 to 63. It picks the range in `OP_SLOT_RANGES` where the
  // slots of the instruction lie.
  u8 primary;
  // Counted from the bit above the record bit, as in `Instruction::XO10`. Values go up to 1014 in
  // the rows, too many for a `u8`. It must be below 1 << `extended_bits`; a larger one would start
  // the walk in `OP_INDICES` too late and miss the first slots.
  u16 extended;
  // 10 for a full extended opcode, 5 where the FC field fills the upper half, 6 for the indexed
  // quantized loads and stores, whose IX and WX fields take the upper four bits, and 0 for an
  // instruction known by its primary opcode.
  u8 extended_bits;
};

// For instructions whose primary opcode says everything, and whose remaining bits are operands.
constexpr Place Primary(u8 opcode)
{
  // With no extended bits the step between slots is 1 << 0 = 1, so the instruction takes its whole
  // range. If the range's mask is 0, that is a single slot.
  return {opcode, 0, 0};
}

// The default of 10 bits gives a step of 1024, past the end of a range with mask 1023, so such an
// instruction has one slot. A-form instructions must pass 5; left at 10, `fmaddx` would be found
// with an FC field of 0 and be unknown with the other 31 values.
constexpr Place Extended(u8 primary, u16 extended, u8 bits = 10)
{
  return {primary, extended, bits};
}

// The members are filled by position, so their order is that of the columns in `ROWS`. It differs
// from the order in `OpInfo`, which is why `OP_INFOS` copies member by member. The order of the
// rows themselves has no meaning beyond the index they get, as the opcodes decide the slots.
struct Row
{
  // Points to a string literal, which lives as long as the program, so copying the pointer into
  // `OP_INFOS` is enough.
  const char* name;
  // Used to fill `OP_INDICES` and, by its primary opcode, to decide on `NeedsPermission`. It isn't
  // copied into `OpInfo`, so the finished description doesn't know its own opcodes.
  Place place;
  // A broad class, and no substitute for the flags: `lmw`, `stmw` and `icbi` are `System` here and
  // yet have `AccessesMemory`.
  OpType type;
  // The cost of one execution. Divisions stand out, with 40 for integers, 17 for single and paired
  // and 31 for double precision, while simple operations cost 1. It is a fixed number, whatever
  // the operands or the state of the caches.
  u32 cycles;
  // What the instruction reads, writes and may raise. `NeedsPermission` is not written in the
  // rows, because `OP_INFOS` derives it; a row can't forget it that way.
  u64 flags;
  // Rows may share one. `addx` and `addox` differ by the OE bit, which is the top bit of the
  // ten-bit extended opcode: 266 + 512 = 778. They need separate rows for their flags, but the
  // same handler serves both. `mftb` likewise goes to `mfspr`, and `sync`, `isync`, `eieio`,
  // `dcbt` and `dcbtst` share `DoNothing`.
  InterpreterHandler handler;
};

// clang-format off
constexpr Row ROWS[] = {
    {"twi",        Primary(3),          System,           1,  EndsBlock | ReadsA,                            &Interpreter::twi},
    {"mulli",      Primary(7),          Integer,          3,  ReadsA | WritesD,                              &Interpreter::mulli},
    {"subfic",     Primary(8),          Integer,          1,  WritesCarry | ReadsA | WritesD,                &Interpreter::subfic},
    {"cmpli",      Primary(10),         Integer,          1,  WritesNamedCRField | ReadsA,                   &Interpreter::cmpli},
    {"cmpi",       Primary(11),         Integer,          1,  WritesNamedCRField | ReadsA,                   &Interpreter::cmpi},
    {"addic",      Primary(12),         Integer,          1,  WritesCarry | ReadsA | WritesD,                &Interpreter::addic},
    {"addic_rc",   Primary(13),         Integer,          1,  WritesCR0 | WritesCarry | ReadsA | WritesD,    &Interpreter::addic_rc},
    {"addi",       Primary(14),         Integer,          1,  ReadsAOrZero | WritesD,                        &Interpreter::addi},
    {"addis",      Primary(15),         Integer,          1,  ReadsAOrZero | WritesD,                        &Interpreter::addis},
    {"bcx",        Primary(16),         Branch,           1,  EndsBlock | ReadsCRBit,                        &Interpreter::bcx},
    {"sc",         Primary(17),         System,           2,  EndsBlock,                                     &Interpreter::sc},
    {"bx",         Primary(18),         Branch,           1,  EndsBlock,                                     &Interpreter::bx},
    {"rlwimix",    Primary(20),         Integer,          1,  Logic | ReadsA,                                &Interpreter::rlwimix},
    {"rlwinmx",    Primary(21),         Integer,          1,  Logic,                                         &Interpreter::rlwinmx},
    {"rlwnmx",     Primary(23),         Integer,          1,  Logic | ReadsB,                                &Interpreter::rlwnmx},
    {"ori",        Primary(24),         Integer,          1,  ReadsS | WritesA,                              &Interpreter::ori},
    {"oris",       Primary(25),         Integer,          1,  ReadsS | WritesA,                              &Interpreter::oris},
    {"xori",       Primary(26),         Integer,          1,  ReadsS | WritesA,                              &Interpreter::xori},
    {"xoris",      Primary(27),         Integer,          1,  ReadsS | WritesA,                              &Interpreter::xoris},
    {"andi_rc",    Primary(28),         Integer,          1,  WritesCR0 | ReadsS | WritesA,                  &Interpreter::andi_rc},
    {"andis_rc",   Primary(29),         Integer,          1,  WritesCR0 | ReadsS | WritesA,                  &Interpreter::andis_rc},
    {"lwz",        Primary(32),         Load,             1,  PlainLoad,                                     &Interpreter::lwz},
    {"lwzu",       Primary(33),         Load,             1,  UpdatingLoad,                                  &Interpreter::lwzu},
    {"lbz",        Primary(34),         Load,             1,  PlainLoad,                                     &Interpreter::lbz},
    {"lbzu",       Primary(35),         Load,             1,  UpdatingLoad,                                  &Interpreter::lbzu},
    {"stw",        Primary(36),         Store,            1,  PlainStore,                                    &Interpreter::stw},
    {"stwu",       Primary(37),         Store,            1,  UpdatingStore,                                 &Interpreter::stwu},
    {"stb",        Primary(38),         Store,            1,  PlainStore,                                    &Interpreter::stb},
    {"stbu",       Primary(39),         Store,            1,  UpdatingStore,                                 &Interpreter::stbu},
    {"lhz",        Primary(40),         Load,             1,  PlainLoad,                                     &Interpreter::lhz},
    {"lhzu",       Primary(41),         Load,             1,  UpdatingLoad,                                  &Interpreter::lhzu},
    {"lha",        Primary(42),         Load,             1,  PlainLoad,                                     &Interpreter::lha},
    {"lhau",       Primary(43),         Load,             1,  UpdatingLoad,                                  &Interpreter::lhau},
    {"sth",        Primary(44),         Store,            1,  PlainStore,                                    &Interpreter::sth},
    {"sthu",       Primary(45),         Store,            1,  UpdatingStore,                                 &Interpreter::sthu},
    {"lmw",        Primary(46),         System,           11, ReadsAOrZero | AccessesMemory,                 &Interpreter::lmw},
    {"stmw",       Primary(47),         System,           11, ReadsAOrZero | AccessesMemory,                 &Interpreter::stmw},
    {"lfs",        Primary(48),         FloatLoad,        1,  ReadsA | UsesFPU | AccessesMemory | WritesFD,  &Interpreter::lfs},
    {"lfsu",       Primary(49),         FloatLoad,        1,  UpdatingFloatLoad,                             &Interpreter::lfsu},
    {"lfd",        Primary(50),         FloatLoad,        1,  ReadsA | UsesFPU | AccessesMemory | WritesDouble | WritesFD, &Interpreter::lfd},
    {"lfdu",       Primary(51),         FloatLoad,        1,  UpdatingFloatLoad | WritesDouble,              &Interpreter::lfdu},
    {"stfs",       Primary(52),         FloatStore,       1,  PlainFloatStore,                               &Interpreter::stfs},
    {"stfsu",      Primary(53),         FloatStore,       1,  UpdatingFloatStore,                            &Interpreter::stfsu},
    {"stfd",       Primary(54),         FloatStore,       1,  PlainFloatStore,                               &Interpreter::stfd},
    {"stfdu",      Primary(55),         FloatStore,       1,  UpdatingFloatStore,                            &Interpreter::stfdu},
    {"psq_l",      Primary(56),         PairedLoad,       1,  PlainFloatLoad | MayRaiseProgram,              &Interpreter::psq_l},
    {"psq_lu",     Primary(57),         PairedLoad,       1,  UpdatingFloatLoad | MayRaiseProgram,           &Interpreter::psq_lu},
    {"psq_st",     Primary(60),         PairedStore,      1,  PlainFloatStore | MayRaiseProgram,             &Interpreter::psq_st},
    {"psq_stu",    Primary(61),         PairedStore,      1,  UpdatingFloatStore | MayRaiseProgram,          &Interpreter::psq_stu},

    {"ps_cmpu0",   Extended(4, 0),      Paired,           1,  PairedCompare,                                 &Interpreter::ps_cmpu0},
    {"psq_lx",     Extended(4, 6, 6),   PairedLoad,       1,  PlainFloatLoad | ReadsB,                       &Interpreter::psq_lx},
    {"psq_stx",    Extended(4, 7, 6),   PairedStore,      1,  PlainFloatStore | ReadsB,                      &Interpreter::psq_stx},
    {"ps_sum0",    Extended(4, 10, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_sum0},
    {"ps_sum1",    Extended(4, 11, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_sum1},
    {"ps_muls0",   Extended(4, 12, 5),  Paired,           1,  PairedMath | ReadsFAC,                         &Interpreter::ps_muls0},
    {"ps_muls1",   Extended(4, 13, 5),  Paired,           1,  PairedMath | ReadsFAC,                         &Interpreter::ps_muls1},
    {"ps_madds0",  Extended(4, 14, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_madds0},
    {"ps_madds1",  Extended(4, 15, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_madds1},
    {"ps_div",     Extended(4, 18, 5),  Paired,           17, PairedMath | ReadsFAB | Divides,               &Interpreter::ps_div},
    {"ps_sub",     Extended(4, 20, 5),  Paired,           1,  PairedMath | ReadsFAB,                         &Interpreter::ps_sub},
    {"ps_add",     Extended(4, 21, 5),  Paired,           1,  PairedMath | ReadsFAB,                         &Interpreter::ps_add},
    {"ps_sel",     Extended(4, 23, 5),  Paired,           1,  PairedMove | ReadsFACB | Selects,              &Interpreter::ps_sel},
    {"ps_res",     Extended(4, 24, 5),  Paired,           1,  PairedMath | ReadsFB | Divides,                &Interpreter::ps_res},
    {"ps_mul",     Extended(4, 25, 5),  Paired,           1,  PairedMath | ReadsFAC,                         &Interpreter::ps_mul},
    {"ps_rsqrte",  Extended(4, 26, 5),  Paired,           2,  PairedMath | ReadsFB | Divides,                &Interpreter::ps_rsqrte},
    {"ps_msub",    Extended(4, 28, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_msub},
    {"ps_madd",    Extended(4, 29, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_madd},
    {"ps_nmsub",   Extended(4, 30, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_nmsub},
    {"ps_nmadd",   Extended(4, 31, 5),  Paired,           1,  PairedMath | ReadsFACB,                        &Interpreter::ps_nmadd},
    {"ps_cmpo0",   Extended(4, 32),     Paired,           1,  PairedCompare,                                 &Interpreter::ps_cmpo0},
    {"psq_lux",    Extended(4, 38, 6),  PairedLoad,       1,  UpdatingFloatLoad | ReadsB,                    &Interpreter::psq_lux},
    {"psq_stux",   Extended(4, 39, 6),  PairedStore,      1,  UpdatingFloatStore | ReadsB,                   &Interpreter::psq_stux},
    {"ps_neg",     Extended(4, 40),     Paired,           1,  PairedMove | ReadsFB,                          &Interpreter::ps_neg},
    {"ps_cmpu1",   Extended(4, 64),     Paired,           1,  PairedCompare,                                 &Interpreter::ps_cmpu1},
    {"ps_mr",      Extended(4, 72),     Paired,           1,  PairedMove | ReadsFB,                          &Interpreter::ps_mr},
    {"ps_cmpo1",   Extended(4, 96),     Paired,           1,  PairedCompare,                                 &Interpreter::ps_cmpo1},
    {"ps_nabs",    Extended(4, 136),    Paired,           1,  PairedMove | ReadsFB,                          &Interpreter::ps_nabs},
    {"ps_abs",     Extended(4, 264),    Paired,           1,  PairedMove | ReadsFB,                          &Interpreter::ps_abs},
    {"ps_merge00", Extended(4, 528),    Paired,           1,  PairedMove | ReadsFAB | MergesPairs,           &Interpreter::ps_merge00},
    {"ps_merge01", Extended(4, 560),    Paired,           1,  PairedMove | ReadsFAB | MergesPairs,           &Interpreter::ps_merge01},
    {"ps_merge10", Extended(4, 592),    Paired,           1,  PairedMove | ReadsFAB | MergesPairs,           &Interpreter::ps_merge10},
    {"ps_merge11", Extended(4, 624),    Paired,           1,  PairedMove | ReadsFAB | MergesPairs,           &Interpreter::ps_merge11},
    {"dcbz_l",     Extended(4, 1014),   System,           1,  ReadsAOrZero | ReadsB | AccessesMemory | MayRaiseProgram, &Interpreter::dcbz_l},

    {"mcrf",       Extended(19, 0),     System,           1,  WritesNamedCRField | CopiesCRField,            &Interpreter::mcrf},
    {"bclrx",      Extended(19, 16),    Branch,           1,  EndsBlock | ReadsCRBit,                        &Interpreter::bclrx},
    {"crnor",      Extended(19, 33),    ConditionLogic,   1,  0,                                             &Interpreter::crnor},
    {"rfi",        Extended(19, 50),    System,           2,  EndsBlock | ReturnsFromInterrupt | MayRaiseProgram | WritesMSR, &Interpreter::rfi},
    {"crandc",     Extended(19, 129),   ConditionLogic,   1,  0,                                             &Interpreter::crandc},
    {"isync",      Extended(19, 150),   InstructionCache, 1,  SynchronizesFetch,                             &Interpreter::DoNothing},
    {"crxor",      Extended(19, 193),   ConditionLogic,   1,  0,                                             &Interpreter::crxor},
    {"crnand",     Extended(19, 225),   ConditionLogic,   1,  0,                                             &Interpreter::crnand},
    {"crand",      Extended(19, 257),   ConditionLogic,   1,  0,                                             &Interpreter::crand},
    {"creqv",      Extended(19, 289),   ConditionLogic,   1,  0,                                             &Interpreter::creqv},
    {"crorc",      Extended(19, 417),   ConditionLogic,   1,  0,                                             &Interpreter::crorc},
    {"cror",       Extended(19, 449),   ConditionLogic,   1,  0,                                             &Interpreter::cror},
    {"bcctrx",     Extended(19, 528),   Branch,           1,  EndsBlock | ReadsCRBit,                        &Interpreter::bcctrx},

    {"cmp",        Extended(31, 0),     Integer,          1,  WritesNamedCRField | ReadsA | ReadsB,          &Interpreter::cmp},
    {"tw",         Extended(31, 4),     System,           2,  EndsBlock | ReadsA | ReadsB,                   &Interpreter::tw},
    {"subfcx",     Extended(31, 8),     Integer,          1,  Arithmetic | WritesCarry | ReadsB,             &Interpreter::subfcx},
    {"addcx",      Extended(31, 10),    Integer,          1,  Arithmetic | WritesCarry | ReadsB,             &Interpreter::addcx},
    {"mulhwux",    Extended(31, 11),    Integer,          5,  Arithmetic | ReadsB,                           &Interpreter::mulhwux},
    {"mfcr",       Extended(31, 19),    System,           1,  WritesD | AccessesWholeCR,                     &Interpreter::mfcr},
    {"lwarx",      Extended(31, 20),    Load,             1,  PlainLoad | WritesCR0 | ReadsB,                &Interpreter::lwarx},
    {"lwzx",       Extended(31, 23),    Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lwzx},
    {"slwx",       Extended(31, 24),    Integer,          1,  Logic | ReadsB,                                &Interpreter::slwx},
    {"cntlzwx",    Extended(31, 26),    Integer,          1,  Logic,                                         &Interpreter::cntlzwx},
    {"andx",       Extended(31, 28),    Integer,          1,  Logic | ReadsB,                                &Interpreter::andx},
    {"cmpl",       Extended(31, 32),    Integer,          1,  WritesNamedCRField | ReadsA | ReadsB,          &Interpreter::cmpl},
    {"subfx",      Extended(31, 40),    Integer,          1,  Arithmetic | ReadsB,                           &Interpreter::subfx},
    {"dcbst",      Extended(31, 54),    DataCache,        5,  ReadsAOrZero | ReadsB | AccessesMemory,        &Interpreter::dcbst},
    {"lwzux",      Extended(31, 55),    Load,             1,  UpdatingLoad | ReadsB,                         &Interpreter::lwzux},
    {"andcx",      Extended(31, 60),    Integer,          1,  Logic | ReadsB,                                &Interpreter::andcx},
    {"mulhwx",     Extended(31, 75),    Integer,          5,  Arithmetic | ReadsB,                           &Interpreter::mulhwx},
    {"mfmsr",      Extended(31, 83),    System,           1,  WritesD | MayRaiseProgram,                     &Interpreter::mfmsr},
    {"dcbf",       Extended(31, 86),    DataCache,        5,  ReadsAOrZero | ReadsB | AccessesMemory,        &Interpreter::dcbf},
    {"lbzx",       Extended(31, 87),    Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lbzx},
    {"negx",       Extended(31, 104),   Integer,          1,  Arithmetic,                                    &Interpreter::negx},
    {"lbzux",      Extended(31, 119),   Load,             1,  UpdatingLoad | ReadsB,                         &Interpreter::lbzux},
    {"norx",       Extended(31, 124),   Integer,          1,  Logic | ReadsB,                                &Interpreter::norx},
    {"subfex",     Extended(31, 136),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | ReadsB, &Interpreter::subfex},
    {"addex",      Extended(31, 138),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | ReadsB, &Interpreter::addex},
    {"mtcrf",      Extended(31, 144),   System,           1,  ReadsS | WritesCRByMask | AccessesWholeCR,     &Interpreter::mtcrf},
    {"mtmsr",      Extended(31, 146),   System,           1,  EndsBlock | ReadsS | MayRaiseProgram | MayRaiseFloat | WritesMSR, &Interpreter::mtmsr},
    {"stwcxd",     Extended(31, 150),   Store,            1,  PlainStore | WritesCR0 | ReadsB,               &Interpreter::stwcxd},
    {"stwx",       Extended(31, 151),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::stwx},
    {"stwux",      Extended(31, 183),   Store,            1,  UpdatingStore | ReadsB,                        &Interpreter::stwux},
    {"subfzex",    Extended(31, 200),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry,         &Interpreter::subfzex},
    {"addzex",     Extended(31, 202),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry,         &Interpreter::addzex},
    {"mtsr",       Extended(31, 210),   System,           1,  ReadsS | MayRaiseProgram,                      &Interpreter::mtsr},
    {"stbx",       Extended(31, 215),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::stbx},
    {"subfmex",    Extended(31, 232),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry,         &Interpreter::subfmex},
    {"addmex",     Extended(31, 234),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry,         &Interpreter::addmex},
    {"mullwx",     Extended(31, 235),   Integer,          5,  Arithmetic | ReadsB,                           &Interpreter::mullwx},
    {"mtsrin",     Extended(31, 242),   System,           1,  ReadsB | ReadsS | MayRaiseProgram,             &Interpreter::mtsrin},
    {"dcbtst",     Extended(31, 246),   DataCache,        2,  ReadsAOrZero | ReadsB,                         &Interpreter::DoNothing},
    {"stbux",      Extended(31, 247),   Store,            1,  UpdatingStore | ReadsB,                        &Interpreter::stbux},
    {"addx",       Extended(31, 266),   Integer,          1,  Arithmetic | ReadsB,                           &Interpreter::addx},
    {"dcbt",       Extended(31, 278),   DataCache,        2,  ReadsAOrZero | ReadsB,                         &Interpreter::DoNothing},
    {"lhzx",       Extended(31, 279),   Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lhzx},
    {"eqvx",       Extended(31, 284),   Integer,          1,  Logic | ReadsB,                                &Interpreter::eqvx},
    {"tlbie",      Extended(31, 306),   System,           1,  ReadsB | MayRaiseProgram,                      &Interpreter::tlbie},
    {"eciwx",      Extended(31, 310),   System,           1,  PlainLoad | ReadsB,                            &Interpreter::eciwx},
    {"lhzux",      Extended(31, 311),   Load,             1,  UpdatingLoad | ReadsB,                         &Interpreter::lhzux},
    {"xorx",       Extended(31, 316),   Integer,          1,  Logic | ReadsB,                                &Interpreter::xorx},
    {"mfspr",      Extended(31, 339),   SpecialRegister,  1,  WritesD | MayRaiseProgram,                     &Interpreter::mfspr},
    {"lhax",       Extended(31, 343),   Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lhax},
    {"mftb",       Extended(31, 371),   System,           1,  WritesD | ReadsTimeBase | MayRaiseProgram,     &Interpreter::mfspr},
    {"lhaux",      Extended(31, 375),   Load,             1,  UpdatingLoad | ReadsB,                         &Interpreter::lhaux},
    {"sthx",       Extended(31, 407),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::sthx},
    {"orcx",       Extended(31, 412),   Integer,          1,  Logic | ReadsB,                                &Interpreter::orcx},
    {"ecowx",      Extended(31, 438),   System,           1,  PlainStore | ReadsB,                           &Interpreter::ecowx},
    {"sthux",      Extended(31, 439),   Store,            1,  UpdatingStore | ReadsB,                        &Interpreter::sthux},
    {"orx",        Extended(31, 444),   Integer,          1,  Logic | ReadsB,                                &Interpreter::orx},
    {"divwux",     Extended(31, 459),   Integer,          40, Arithmetic | ReadsB,                           &Interpreter::divwux},
    {"mtspr",      Extended(31, 467),   SpecialRegister,  2,  EndsBlock | ReadsS | MayRaiseProgram,          &Interpreter::mtspr},
    {"dcbi",       Extended(31, 470),   DataCache,        5,  ReadsAOrZero | ReadsB | AccessesMemory | MayRaiseProgram, &Interpreter::dcbi},
    {"nandx",      Extended(31, 476),   Integer,          1,  Logic | ReadsB,                                &Interpreter::nandx},
    {"divwx",      Extended(31, 491),   Integer,          40, Arithmetic | ReadsB,                           &Interpreter::divwx},
    {"mcrxr",      Extended(31, 512),   System,           1,  WritesNamedCRField | WritesCarry | ReadsCarry, &Interpreter::mcrxr},
    {"subfcox",    Extended(31, 520),   Integer,          1,  Arithmetic | WritesCarry | ReadsB | WritesOverflow, &Interpreter::subfcx},
    {"addcox",     Extended(31, 522),   Integer,          1,  Arithmetic | WritesCarry | ReadsB | WritesOverflow, &Interpreter::addcx},
    {"lswx",       Extended(31, 533),   Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lswx},
    {"lwbrx",      Extended(31, 534),   Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lwbrx},
    {"lfsx",       Extended(31, 535),   FloatLoad,        1,  PlainFloatLoad | ReadsB,                       &Interpreter::lfsx},
    {"srwx",       Extended(31, 536),   Integer,          1,  Logic | ReadsB,                                &Interpreter::srwx},
    {"subfox",     Extended(31, 552),   Integer,          1,  Arithmetic | ReadsB | WritesOverflow,          &Interpreter::subfx},
    {"tlbsync",    Extended(31, 566),   System,           1,  MayRaiseProgram,                               &Interpreter::tlbsync},
    {"lfsux",      Extended(31, 567),   FloatLoad,        1,  UpdatingFloatLoad | ReadsB,                    &Interpreter::lfsux},
    {"mfsr",       Extended(31, 595),   System,           3,  WritesD | MayRaiseProgram,                     &Interpreter::mfsr},
    {"lswi",       Extended(31, 597),   Load,             1,  PlainLoad,                                     &Interpreter::lswi},
    {"sync",       Extended(31, 598),   System,           3,  0,                                             &Interpreter::DoNothing},
    {"lfdx",       Extended(31, 599),   FloatLoad,        1,  PlainFloatLoad | ReadsB | WritesDouble,        &Interpreter::lfdx},
    {"negox",      Extended(31, 616),   Integer,          1,  Arithmetic | WritesOverflow,                   &Interpreter::negx},
    {"lfdux",      Extended(31, 631),   FloatLoad,        1,  UpdatingFloatLoad | ReadsB | WritesDouble,     &Interpreter::lfdux},
    {"subfeox",    Extended(31, 648),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | ReadsB | WritesOverflow, &Interpreter::subfex},
    {"addeox",     Extended(31, 650),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | ReadsB | WritesOverflow, &Interpreter::addex},
    {"mfsrin",     Extended(31, 659),   System,           3,  ReadsB | WritesD | MayRaiseProgram,            &Interpreter::mfsrin},
    {"stswx",      Extended(31, 661),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::stswx},
    {"stwbrx",     Extended(31, 662),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::stwbrx},
    {"stfsx",      Extended(31, 663),   FloatStore,       1,  PlainFloatStore | ReadsB,                      &Interpreter::stfsx},
    {"stfsux",     Extended(31, 695),   FloatStore,       1,  UpdatingFloatStore | ReadsB,                   &Interpreter::stfsux},
    {"subfzeox",   Extended(31, 712),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | WritesOverflow, &Interpreter::subfzex},
    {"addzeox",    Extended(31, 714),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | WritesOverflow, &Interpreter::addzex},
    {"stswi",      Extended(31, 725),   Store,            1,  PlainStore,                                    &Interpreter::stswi},
    {"stfdx",      Extended(31, 727),   FloatStore,       1,  PlainFloatStore | ReadsB,                      &Interpreter::stfdx},
    {"subfmeox",   Extended(31, 744),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | WritesOverflow, &Interpreter::subfmex},
    {"addmeox",    Extended(31, 746),   Integer,          1,  Arithmetic | WritesCarry | ReadsCarry | WritesOverflow, &Interpreter::addmex},
    {"mullwox",    Extended(31, 747),   Integer,          5,  Arithmetic | ReadsB | WritesOverflow,          &Interpreter::mullwx},
    {"dcba",       Extended(31, 758),   DataCache,        5,  ReadsAOrZero | ReadsB,                         &Interpreter::dcba},
    {"stfdux",     Extended(31, 759),   FloatStore,       1,  UpdatingFloatStore | ReadsB,                   &Interpreter::stfdux},
    {"addox",      Extended(31, 778),   Integer,          1,  Arithmetic | ReadsB | WritesOverflow,          &Interpreter::addx},
    {"lhbrx",      Extended(31, 790),   Load,             1,  PlainLoad | ReadsB,                            &Interpreter::lhbrx},
    {"srawx",      Extended(31, 792),   Integer,          1,  Logic | WritesCarry | ReadsB,                  &Interpreter::srawx},
    {"srawix",     Extended(31, 824),   Integer,          1,  Logic | WritesCarry,                           &Interpreter::srawix},
    {"eieio",      Extended(31, 854),   System,           1,  0,                                             &Interpreter::DoNothing},
    {"sthbrx",     Extended(31, 918),   Store,            1,  PlainStore | ReadsB,                           &Interpreter::sthbrx},
    {"extshx",     Extended(31, 922),   Integer,          1,  Logic,                                         &Interpreter::extshx},
    {"extsbx",     Extended(31, 954),   Integer,          1,  Logic,                                         &Interpreter::extsbx},
    {"divwuox",    Extended(31, 971),   Integer,          40, Arithmetic | ReadsB | WritesOverflow,          &Interpreter::divwux},
    {"icbi",       Extended(31, 982),   System,           4,  EndsBlock | ReadsAOrZero | ReadsB | AccessesMemory, &Interpreter::icbi},
    {"stfiwx",     Extended(31, 983),   FloatStore,       1,  PlainFloatStore | ReadsB,                      &Interpreter::stfiwx},
    {"divwox",     Extended(31, 1003),  Integer,          40, Arithmetic | ReadsB | WritesOverflow,          &Interpreter::divwx},
    {"dcbz",       Extended(31, 1014),  DataCache,        5,  ReadsAOrZero | ReadsB | AccessesMemory,        &Interpreter::dcbz},

    {"fdivsx",     Extended(59, 18, 5), Single,           17, FloatMath | ReadsFAB | Divides,                &Interpreter::fdivsx},
    {"fsubsx",     Extended(59, 20, 5), Single,           1,  FloatMath | ReadsFAB,                          &Interpreter::fsubsx},
    {"faddsx",     Extended(59, 21, 5), Single,           1,  FloatMath | ReadsFAB,                          &Interpreter::faddsx},
    {"fresx",      Extended(59, 24, 5), Single,           1,  FloatMath | ReadsFB | Divides,                 &Interpreter::fresx},
    {"fmulsx",     Extended(59, 25, 5), Single,           1,  FloatMath | ReadsFAC,                          &Interpreter::fmulsx},
    {"fmsubsx",    Extended(59, 28, 5), Single,           1,  FloatMath | ReadsFACB,                         &Interpreter::fmsubsx},
    {"fmaddsx",    Extended(59, 29, 5), Single,           1,  FloatMath | ReadsFACB,                         &Interpreter::fmaddsx},
    {"fnmsubsx",   Extended(59, 30, 5), Single,           1,  FloatMath | ReadsFACB,                         &Interpreter::fnmsubsx},
    {"fnmaddsx",   Extended(59, 31, 5), Single,           1,  FloatMath | ReadsFACB,                         &Interpreter::fnmaddsx},

    {"fcmpu",      Extended(63, 0),     Double,           1,  FloatCompare,                                  &Interpreter::fcmpu},
    {"frspx",      Extended(63, 12),    Double,           1,  FloatMath | ReadsFB,                           &Interpreter::frspx},
    {"fctiwx",     Extended(63, 14),    Double,           1,  FloatToInteger,                                &Interpreter::fctiwx},
    {"fctiwzx",    Extended(63, 15),    Double,           1,  FloatToInteger,                                &Interpreter::fctiwzx},
    {"fdivx",      Extended(63, 18, 5), Double,           31, FloatMath | ReadsFAB | WritesDouble | Divides, &Interpreter::fdivx},
    {"fsubx",      Extended(63, 20, 5), Double,           1,  FloatMath | ReadsFAB | WritesDouble,           &Interpreter::fsubx},
    {"faddx",      Extended(63, 21, 5), Double,           1,  FloatMath | ReadsFAB | WritesDouble,           &Interpreter::faddx},
    {"fselx",      Extended(63, 23, 5), Double,           1,  FloatMove | ReadsFACB | WritesDouble | Selects, &Interpreter::fselx},
    {"fmulx",      Extended(63, 25, 5), Double,           1,  FloatMath | ReadsFAC | WritesDouble,           &Interpreter::fmulx},
    {"frsqrtex",   Extended(63, 26, 5), Double,           1,  FloatMath | ReadsFB | WritesDouble | Divides,  &Interpreter::frsqrtex},
    {"fmsubx",     Extended(63, 28, 5), Double,           1,  FloatMath | ReadsFACB | WritesDouble,          &Interpreter::fmsubx},
    {"fmaddx",     Extended(63, 29, 5), Double,           1,  FloatMath | ReadsFACB | WritesDouble,          &Interpreter::fmaddx},
    {"fnmsubx",    Extended(63, 30, 5), Double,           1,  FloatMath | ReadsFACB | WritesDouble,          &Interpreter::fnmsubx},
    {"fnmaddx",    Extended(63, 31, 5), Double,           1,  FloatMath | ReadsFACB | WritesDouble,          &Interpreter::fnmaddx},
    {"fcmpo",      Extended(63, 32),    Double,           1,  FloatCompare,                                  &Interpreter::fcmpo},
    {"mtfsb1x",    Extended(63, 38),    FPSCR,            3,  FPSCRWrite | MayRaiseFloat,                    &Interpreter::mtfsb1x},
    {"fnegx",      Extended(63, 40),    Double,           1,  FloatMove | ReadsFB | WritesDouble,            &Interpreter::fnegx},
    {"mcrfs",      Extended(63, 64),    FPSCR,            1,  WritesNamedCRField | UsesFPU | AccessesFPSCR,  &Interpreter::mcrfs},
    {"mtfsb0x",    Extended(63, 70),    FPSCR,            3,  FPSCRWrite,                                    &Interpreter::mtfsb0x},
    {"fmrx",       Extended(63, 72),    Double,           1,  FloatMove | ReadsFB | WritesDouble,            &Interpreter::fmrx},
    {"mtfsfix",    Extended(63, 134),   FPSCR,            3,  FPSCRWrite | MayRaiseFloat,                    &Interpreter::mtfsfix},
    {"fnabsx",     Extended(63, 136),   Double,           1,  FloatMove | ReadsFB | WritesDouble,            &Interpreter::fnabsx},
    {"fabsx",      Extended(63, 264),   Double,           1,  FloatMove | ReadsFB | WritesDouble,            &Interpreter::fabsx},
    {"mffsx",      Extended(63, 583),   FPSCR,            1,  RecordsInCR1 | UsesFPU | AccessesFPSCR | WritesDouble | WritesFD, &Interpreter::mffsx},
    {"mtfsfx",     Extended(63, 711),   FPSCR,            3,  FPSCRWrite | ReadsFB | MayRaiseFloat,          &Interpreter::mtfsfx},
};
// clang-format on

constexpr OpInfo UNKNOWN_INSTRUCTION = {"unknown_instruction", &Interpreter::unknown_instruction,
                                        EndsBlock | NeedsPermission, Unknown, 0};
// The 1 is for the unknown instruction at index 0. Without this check, a row added without raising
// `OP_COUNT` would be left out of both tables, as their loops end at `OP_COUNT`.
static_assert(std::size(ROWS) + 1 == OP_COUNT);
}  // namespace

// The descriptions by index, with the unknown instruction first and the rows after it in their
// order. An index is valid together with the `OP_INDICES` of the same build, since a row put in
// the middle shifts those behind it.
constexpr std::array<OpInfo, OP_COUNT> OP_INFOS = []
{
  std::array<OpInfo, OP_COUNT> infos{};
  // Index 0 is what an unclaimed slot holds, so an opcode without a row ends up here without a
  // special case. The entry has `NeedsPermission` written out, as it doesn't pass through the loop
  // that derives it.
  infos[0] = UNKNOWN_INSTRUCTION;
  // Starts at 1 to leave the unknown instruction alone. Index 1 is row 0, `twi`.
  for (std::size_t i = 1; i < OP_COUNT; ++i)
  {
    const Row& row = ROWS[i - 1];
    // `UsesFPU` covers the floating-point and paired instructions, including the quantized loads
    // and stores of primary opcodes 56 to 61. The test for primary opcode 4 makes a difference for
    // `dcbz_l`, the one row of that table without `UsesFPU`.
    const bool needs_permission = (row.flags & UsesFPU) || row.place.primary == 4;
    // The order is that of `OpInfo`: the handler comes second, and the type follows the flags. The
    // cast gives both arms of the conditional the 64-bit type of the flags, so the OR works on the
    // full width.
    infos[i] = {row.name, row.handler, row.flags | (needs_permission ? u64(NeedsPermission) : 0),
                row.type, row.cycles};
  }
  return infos;
}();

// For a slot, the index into `OP_INFOS`. A slot is the first one of the primary opcode's range
// plus the extended opcode, so decoding takes two lookups and no search. Instructions with operand
// bits inside the ten-bit field are entered once for each value of those bits, which costs some
// bytes and spares a second decoding step.
constexpr std::array<u8, OP_SLOTS> OP_INDICES = []
{
  // The zeros matter: 0 is the index of the unknown instruction, and also the mark of a free slot
  // for the check below.
  std::array<u8, OP_SLOTS> indices{};
  // The same numbering as in `OP_INFOS`. If the two loops disagreed, an opcode would get the
  // handler and the flags of a neighbouring row.
  for (std::size_t i = 1; i < OP_COUNT; ++i)
  {
    const Place& place = ROWS[i - 1].place;
    // `first` is where the primary opcode's slots begin, and `mask` is the highest offset among
    // them, so the range has `mask` + 1 slots.
    const OpSlotRange range = OP_SLOT_RANGES[place.primary];
    // Walks the values that agree in the low `extended_bits` bits. With mask 1023, `fmaddx` (29, 5
    // bits) takes 29, 61, 93 and so on up to 1021, 32 slots for the 32 values of FC; `psq_lx` (6,
    // 6 bits) takes 6, 70 and on to 966, 16 slots. The bound is inclusive. An extended opcode
    // above the mask would enter nothing.
    for (u32 slot = place.extended; slot <= range.mask; slot += 1u << place.extended_bits)
    {
      // An earlier row has claimed this slot. The table is computed at compile time, where
      // reaching a `throw` is an error, so the clash stops the build instead of letting the later
      // row win. A row at `Extended(4, 42)`, for instance, would collide with `ps_sum0`, whose 10
      // with 5 bits also covers 42.
      if (indices[range.first + slot] != 0)
        throw "two instructions in one slot";
      // One byte for each slot keeps the table small, but limits it to indices up to 255. With an
      // `OP_COUNT` above 256 the cast would cut off the high bits and lead to a wrong row without
      // an error, so the element type would have to grow first.
      indices[range.first + slot] = u8(i);
    }
  }
  return indices;
}();
}  // namespace PowerPC
