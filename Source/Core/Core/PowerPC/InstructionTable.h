#pragma once

#include <array>

#include "Common/Types.h"
#include "Core/PowerPC/Instruction.h"

class Interpreter;

namespace PowerPC
{
enum class OpType : u32
{
  Integer = 2,
  ConditionLogic = 3,
  SpecialRegister = 4,
  System = 5,
  FPSCR = 6,
  Load = 7,
  Store = 8,
  FloatLoad = 9,
  FloatStore = 10,
  Double = 11,
  Single = 12,
  PairedLoad = 13,
  PairedStore = 14,
  Paired = 15,
  DataCache = 16,
  InstructionCache = 17,
  Branch = 18,
  Unknown = 19,
};

/// What an instruction reads, writes and may cause.
namespace OpFlags
{
enum : u64
{
  WritesCR0 = 1ull << 0,
  // What the CPU may refuse to execute at all: floating point, paired singles, and words that are
  // no instruction. Follows from the rest of the row.
  NeedsPermission = 1ull << 1,
  WritesNamedCRField = 1ull << 2,
  WritesCarry = 1ull << 3,
  ReadsCarry = 1ull << 4,
  RecordsInCR0 = 1ull << 5,  // when Rc is set
  RecordsInCR1 = 1ull << 6,  // when Rc is set
  EndsBlock = 1ull << 7,
  ReadsA = 1ull << 8,
  ReadsAOrZero = 1ull << 9,  // rA, but 0 where the field is 0
  ReadsB = 1ull << 10,
  ReadsS = 1ull << 12,
  WritesD = 1ull << 13,
  WritesA = 1ull << 14,
  ReadsTimeBase = 1ull << 15,
  ReturnsFromInterrupt = 1ull << 16,
  SynchronizesFetch = 1ull << 17,
  UsesFPU = 1ull << 18,  // needs MSR[FP]
  AccessesMemory = 1ull << 19,
  WritesFPResultFlags = 1ull << 20,
  AccessesFPSCR = 1ull << 21,
  WritesOverflow = 1ull << 22,  // when OE is set
  ReadsFA = 1ull << 23,
  ReadsFB = 1ull << 24,
  ReadsFC = 1ull << 25,
  ReadsFS = 1ull << 26,
  WritesDouble = 1ull << 27,  // frD gets double precision
  WritesFD = 1ull << 28,
  MergesPairs = 1ull << 29,
  NoArithmetic = 1ull << 30,  // moves bits, whatever number they are
  Selects = 1ull << 31,
  MayRaiseProgram = 1ull << 32,
  MayRaiseFloat = 1ull << 33,
  Divides = 1ull << 34,  // or estimates a reciprocal
  WritesCRByMask = 1ull << 35,
  CopiesCRField = 1ull << 36,
  ReadsCRBit = 1ull << 37,
  AccessesWholeCR = 1ull << 38,
  WritesMSR = 1ull << 39,
};
}

using InterpreterHandler = void (*)(Interpreter& cpu, Instruction inst);

/// All that is known of one instruction.
struct OpInfo
{
  const char* name;
  InterpreterHandler handler;
  u64 flags;
  OpType type;
  u32 cycles;

  /// What is no instruction has no cycles in its row, and takes one: time must pass.
  u32 GetCyclesTaken() const { return cycles == 0 ? 1 : cycles; }
};

/// The row of each slot, that is, of each combination of primary and extended opcode. Slots of one
/// table follow each other: first the primary opcodes, then tables 4, 19, 31, 63 and 59.
constexpr std::size_t OP_SLOTS = 64 + 4 * 1024 + 32;
constexpr std::size_t OP_COUNT = 238;
extern const std::array<OpInfo, OP_COUNT> OP_INFOS;
extern const std::array<u8, OP_SLOTS> OP_INDICES;

struct OpSlotRange
{
  u16 first;
  u16 mask;  // of the extended opcode
};

/// By primary opcode.
inline constexpr std::array<OpSlotRange, 64> OP_SLOT_RANGES = []
{
  std::array<OpSlotRange, 64> ranges{};
  for (u16 primary = 0; primary < 64; ++primary)
    ranges[primary] = {primary, 0};
  ranges[4] = {64, 1023};
  ranges[19] = {64 + 1024, 1023};
  ranges[31] = {64 + 2 * 1024, 1023};
  ranges[63] = {64 + 3 * 1024, 1023};
  ranges[59] = {64 + 4 * 1024, 31};
  return ranges;
}();

/// Words that are no instruction have the row of `unknown_instruction`.
inline const OpInfo& GetOpInfo(Instruction inst)
{
  const OpSlotRange range = OP_SLOT_RANGES[inst.word >> 26];
  return OP_INFOS[OP_INDICES[range.first + (inst.word >> 1 & range.mask)]];
}

inline bool IsKnownInstruction(Instruction inst)
{
  return GetOpInfo(inst).type != OpType::Unknown;
}
}  // namespace PowerPC
