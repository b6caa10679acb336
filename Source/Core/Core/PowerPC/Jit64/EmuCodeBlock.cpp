/*
 * Emits short host sequences for guest state that recompiled code shares: the program counter, the
 * carry and the widening of singles. Rare paths go to a second region, and the emitter swaps its
 * write position with m_far_code to get there and back.
 */
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"

#include <utility>

#include "Common/Alert.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/PowerPC/RecompilerMasks.h"
#include "Core/System.h"

using namespace X64;

EmuCodeBlock::EmuCodeBlock(Core::System& system)
    : m_system(system), m_state(system.GetPowerPC().GetState()), m_mmu(system.GetMMU())
{
}

void EmuCodeBlock::SwapCodeRegion(CodeRegion& region)
{
  const CodeRegion next = region;
  region.cursor = GetCursor();
  region.limit = GetLimit();
  region.overflowed = HasOverflowed();
  SetCodeRegion(next.cursor, next.limit, next.overflowed);
}

void EmuCodeBlock::EnterFarCode()
{
  // m_far_code holds the only way back while far code is written, so the two calls must alternate.
  ASSERT(LogType::Recompiler, m_far_code.IsEnabled() && !m_in_far_code);
  m_in_far_code = true;
  SwapCodeRegion(m_far_code);
}

void EmuCodeBlock::LeaveFarCode()
{
  m_in_far_code = false;
  SwapCodeRegion(m_far_code);
}

void EmuCodeBlock::EmitStoreCurrentPC()
{
  MOV(32, GuestState::pc, Imm32(m_compile.current_address));
}

void EmuCodeBlock::EmitClearCarry()
{
  MOV(8, GuestState::xer_carry, Imm8(0));
}

void EmuCodeBlock::EmitSetCarry()
{
  MOV(8, GuestState::xer_carry, Imm8(1));
}

void EmuCodeBlock::EmitSetCarryIf(HostCondition condition)
{
  SETcc(condition, GuestState::xer_carry);
}

void EmuCodeBlock::EmitLoadAndClearCarry(bool clear_overflow)
{
  // This has to come before the shift, because AND clears the host's carry flag.
  if (clear_overflow)
    AND(8, GuestState::xer_overflow_bits, Imm8(0xFE));
  // The byte is 0 or 1, so the shift moves it into the carry flag and leaves 0 behind.
  SHR(8, GuestState::xer_carry, Imm8(1));
}

void EmuCodeBlock::EmitRestoreHostStack()
{
  MOV(64, Reg(RSP), GuestState::saved_host_stack);
}

/// Into both lanes. The host's conversion makes a signalling NaN quiet; the guest's doesn't.
void EmuCodeBlock::EmitSingleToDouble(X64Reg destination, X64Reg source, bool source_is_gpr)
{
  constexpr u32 SINGLE_QUIET_BIT = 0x00400000;

  const X64Reg bits = source_is_gpr ? source : SCRATCH_REG;
  if (source_is_gpr)
  {
    MOVD(destination, Reg(source));
  }
  else
  {
    if (destination != source)
      MOVAPS(destination, Reg(source));
    MOVD(Reg(bits), source);
  }
  // Compared with itself, only a NaN sets the parity flag, and the conversion leaves the flags
  // alone.
  UCOMISS(destination, Reg(destination));
  CVTSS2SD(destination, Reg(destination));
  const PendingJump is_nan = J_CC(CC::P, Jump::Near);
  // The far path comes back here, in front of the duplication, so that both lanes get the
  // corrected value.
  const u8* const converted = GetCursor();
  MOVDDUP(destination, Reg(destination));

  EnterFarCode();
  SetJumpTarget(is_nan);
  TEST(32, Reg(bits), Imm32(SINGLE_QUIET_BIT));
  J_CC(CC::NZ, converted);
  ANDPD(destination, Constant(PowerPC::RecompilerMasks::QUIET_BIT_CLEAR));
  JMP(converted);
  LeaveFarCode();
}
