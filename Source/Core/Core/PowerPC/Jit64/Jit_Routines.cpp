/*
 * Generates the code that all blocks share: the dispatcher, the float routines, and the tables of
 * quantized accesses. The dispatcher is entered from the host through `m_entry` and looks up the
 * block for the current pc and mode, compiling it on a miss. It goes back to the host if a thunk
 * returns 0. Its other entries differ in what they still have to do: advance time, charge cycles,
 * or only look up.
 */
#include <utility>

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"

using namespace X64;

void Jit64::GenerateRoutines()
{
  // A routine belongs to no block: it has no far code and no exception path. Its caller checks.
  m_far_code = {};
  const bool memory_breakpoints_active = std::exchange(m_options.memory_breakpoints_active, false);

  // Set before the other routines are generated, so that it is in place for their host calls too.
  SetHostCallSequel(m_options.scramble_after_host_calls ? GenerateScrambler() : nullptr);
  GenerateDispatcher();
  GenerateFloatRoutines();
  m_routines.mfcr_routine = GenerateMoveFromCR();
  m_routines.double_to_single = GenerateDoubleToSingle();
  m_routines.paired_load = GenerateQuantizedTable(true, false);
  m_routines.single_load = GenerateQuantizedTable(true, true);
  m_routines.paired_store = GenerateQuantizedTable(false, false);
  m_routines.single_store = GenerateQuantizedTable(false, true);

  m_options.memory_breakpoints_active = memory_breakpoints_active;
  ASSERT(LogType::Recompiler, !HasOverflowed());
}

/// Does the worst that a host function may: it leaves nothing in the volatile registers but its
/// result, and nothing in the shadow area.
const u8* Jit64::GenerateScrambler()
{
  const u8* const start = AlignCode(16);
  MOV(64, Reg(RCX), Imm64(0xBAD0BAD1BAD2BAD3));
  for (const X64Reg reg : {RDX, R8, R9, R10, R11})
    MOV(64, Reg(reg), Reg(RCX));
  for (const X64Reg reg : {XMM1, XMM2, XMM3, XMM4, XMM5})
    MOVQ(reg, Reg(RCX));
  // At entry RSP points to the return address, so the four shadow slots start at 8.
  for (const s32 offset : {8, 16, 24, 32})
    MOV(64, Mem(RSP, offset), Reg(RCX));
  RET();
  return start;
}

/// In the dispatcher and in blocks RSP is a multiple of 16.
void Jit64::GenerateDispatcher()
{
  // Calls that never return leave their frames behind.
  constexpr u32 MAX_FRAME_BYTES = 1 << 20;
  static_assert(sizeof(JitBlockCache::TableEntry) == 16);

  // Comes first so that the jumps below have a known target. It has to undo just what `m_entry`
  // saves and reserves.
  const u8* const leave = AlignCode(16);
  EmitRestoreHostStack();
  RestoreRegistersAndReleaseFrame(CALLEE_SAVED_REGISTERS, 8);
  RET();

  m_entry = AlignCode(16);
  SaveRegistersAndReserveFrame(CALLEE_SAVED_REGISTERS, 8);
  MOV(64, Reg(STATE_REG), AddressOf(reinterpret_cast<const u8*>(&m_state) + STATE_BIAS));
  MOV(64, GuestState::saved_host_stack, Reg(RSP));
  MOV(64, Mem(RSP, 8), Imm32(0xFFFFFFFF));  // the key of no block

  m_routines.timing_entry = GetCursor();
  MOV(64, Reg(RAX), GuestState::saved_host_stack);
  // RSP is reset only if it is more than 1 MiB below the saved one. At exactly 1 MiB the two are
  // equal, and B is not met.
  LEA(64, RDX, Mem(RSP, MAX_FRAME_BYTES));
  CMP(64, Reg(RDX), Reg(RAX));
  CMOVcc(64, RSP, Reg(RAX), CC::B);
  {
    const HostCallFrame frame(*this);
    CallHostValue(AdvanceTimeThunk, this);
  }
  TEST(32, Reg(EAX), Reg(EAX));
  J_CC(CC::Z, leave);
  // Loaded again after each host call, before guest code runs.
  MOV(64, Reg(MEMBASE_REG), GuestState::memory_base);
  const PendingJump has_time = J();

  m_routines.return_mismatch_entry = AlignCode(16);
  AND(32, GuestState::pc, Imm32(~3u));
  EmitRestoreHostStack();
  // Expects the cycles to charge in `SCRATCH_REG2`. It has to come last, because the next entry
  // tests the flags of this subtraction, and the AND above would change them.
  SUB(32, GuestState::downcount, Reg(SCRATCH_REG2));

  m_routines.dispatch_entry = GetCursor();
  J_CC(CC::LE, m_routines.timing_entry);

  m_routines.dispatch_entry_linked = GetCursor();
  SetJumpTarget(has_time);
  // The key is the mode flags above the pc, inverted. The 32-bit moves clear the upper halves, so
  // the OR mixes in nothing else.
  MOV(32, Reg(EAX), GuestState::pc);
  MOV(32, Reg(EDX), GuestState::mode_flags);
  SHL(64, Reg(RDX), Imm8(32));
  OR(64, Reg(RDX), Reg(RAX));
  NOT(64, Reg(RDX));
  // The pc is a multiple of 4, so this is 4 times the index, and the scale of 4 makes it 16, the
  // size of an entry. With a masked pc of 8, entry 2 is at byte 32. The number of entries has to
  // be a power of two.
  AND(32, Reg(EAX), Imm32((JitBlockCache::TABLE_ENTRIES - 1) * 4));
  MOV(64, Reg(RCX), AddressOf(m_blocks.GetTable()));
  CMP(64, Reg(RDX), Mem(RCX, RAX, 4, offsetof(JitBlockCache::TableEntry, inverted_key)));
  const PendingJump miss = J_CC(CC::NE);
  JMPptr(Mem(RCX, RAX, 4, offsetof(JitBlockCache::TableEntry, code)));

  SetJumpTarget(miss);
  {
    const HostCallFrame frame(*this);
    CallHostValue(FindOrCompileBlockThunk, this);
  }
  TEST(64, Reg(RAX), Reg(RAX));
  J_CC(CC::Z, leave);
  MOV(64, Reg(MEMBASE_REG), GuestState::memory_base);
  JMPptr(Reg(RAX));
}

/// Shifts the 32 bits into EAX one by one, through the carry.
const u8* Jit64::GenerateMoveFromCR()
{
  const u8* const start = AlignCode(16);
  XOR(32, Reg(EAX), Reg(EAX));
  // ADC doubles EAX and adds the carry, so bit 0 goes in first and ends on top. Bits 1, 0, 1 make
  // EAX 1, 2, 5.
  for (u32 bit = 0; bit < 32; ++bit)
  {
    const HostCondition is_set = EmitCRFieldBitTest(bit / 4, GetBitInField(bit));
    if (is_set != CC::C)
    {
      // Conditions other than carry are turned into a 0 or 1, and the shift moves that into the
      // carry.
      SETcc(is_set, Reg(CL));
      SHR(8, Reg(CL), Imm8(1));
    }
    ADC(32, Reg(EAX), Reg(EAX));
  }
  RET();
  return start;
}

const u8* Jit64::GenerateDoubleToSingle()
{
  // The exponents of the doubles that become denormal singles.
  constexpr u32 FIRST_DENORMAL = 874, LAST_DENORMAL = 896;

  const u8* const start = AlignCode(16);
  MOVQ(Reg(RAX), XMM0);
  // Doubling drops the sign, and the shift leaves the 11 bits of the exponent.
  LEA(64, RDX, Mem(RAX, RAX));
  SHR(64, Reg(RDX), Imm8(53));
  // One unsigned comparison tests both ends: 873 wraps around to 0xFFFFFFFF and is out of range.
  SUB(32, Reg(EDX), Imm32(FIRST_DENORMAL));
  CMP(32, Reg(EDX), Imm32(LAST_DENORMAL - FIRST_DENORMAL));
  const PendingJump denormal = J_CC(CC::BE);

  // All others lose bits 61 to 59, and those below 29.
  MOV(64, Reg(RDX), Reg(RAX));
  // 1.0 is 0x3FF0000000000000: its top two bits are 0, and bits 58 to 29 give 0x3F800000, a single
  // 1.0.
  SHR(64, Reg(RAX), Imm8(32));
  SHR(64, Reg(RDX), Imm8(29));
  AND(32, Reg(EAX), Imm32(0xC0000000));
  AND(32, Reg(EDX), Imm32(0x3FFFFFFF));
  OR(32, Reg(EAX), Reg(EDX));
  RET();

  SetJumpTarget(denormal);
  {
    // RAX is not saved, as it brings the result. The 8 accounts for the return address that the
    // call of this routine pushed.
    const HostCallFrame frame(*this, CALLER_SAVED_REGISTERS - HostRegisterSet::Of(RAX), 8);
    MOV(64, Reg(RCX), Reg(RAX));
    CallHostFunction(PowerPC::ConvertDoubleToSingleBitsThunk);
  }
  RET();
  return start;
}

const SharedRoutines::QuantizedTable* Jit64::GenerateQuantizedTable(bool is_load, bool single)
{
  SharedRoutines::QuantizedTable routines;
  for (u32 type = 0; type < routines.size(); ++type)
  {
    routines[type] = AlignCode(16);
    if (is_load)
      EmitQuantizedLoad(single, type, SCALE_AT_RUN_TIME);
    else
      EmitQuantizedStore(single, type, SCALE_AT_RUN_TIME);
    RET();
  }
  // `EmitQuantizedCall` puts the type into the low byte of this address, which therefore must be
  // 0.
  const u8* const table = AlignCode(256);
  for (const u8* const routine : routines)
    Write64(reinterpret_cast<u64>(routine));
  return reinterpret_cast<const SharedRoutines::QuantizedTable*>(table);
}
