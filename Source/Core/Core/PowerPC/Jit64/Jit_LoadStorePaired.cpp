/*
 * Translates the quantized loads and stores of pairs. `EmitPairedAccess` forms the address in ECX
 * and updates rA around a transfer, which passes its data in XMM0 as singles. The format comes
 * from a GQR: if its value is known at compile time the transfer is inlined or calls a fixed
 * routine, otherwise the generated code picks one from a table. The exception check follows the
 * transfer, as the shared routines have none.
 */
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using namespace PowerPC;

namespace
{
// Each half of a GQR; the upper one is for loads.
constexpr u32 GQR_TYPE = 0x0007;
// Six bits, which land in DH when a GQR half is in EDX.
constexpr u32 GQR_SCALE = 0x3F00;

bool IsIndexed(Instruction inst)
{
  return inst.OPCD == 4;
}

u32 GetGQR(Instruction inst)
{
  return IsIndexed(inst) ? inst.IX : inst.I;
}

bool IsSingle(Instruction inst)
{
  return IsIndexed(inst) ? inst.WX : inst.W;
}
}  // namespace

bool Jit64::FallsBackFromPairedAccess(Instruction inst)
{
  // The shared routines test addresses in the BAT table.
  return FallsBack(inst, m_options.jit_load_store_paired_off || inst.RA == 0 ||
                             !(m_compile.mode_flags & MODE_DATA_TRANSLATION));
}

/// Puts the address into ECX for the transfer, and updates rA. It realizes `value`.
template <typename Transfer>
void Jit64::EmitPairedAccess(Instruction inst, RCHandle& value, Transfer emit_transfer)
{
  // Adding an immediate 0 needs no write to rA.
  const bool updates = (m_compile.current_op->op_info->flags & OpFlags::WritesA) &&
                       (IsIndexed(inst) || inst.SIMM_12 != 0);
  const RCHostReg address = gpr.TakeScratch(RCX);
  RCOperand a = updates ? gpr.ClaimReg(inst.RA, RCAccess::InOut) : gpr.Claim(inst.RA, RCAccess::In);
  RCOperand displacement =
      IsIndexed(inst) ? gpr.Claim(inst.RB, RCAccess::In) : RCOperand::Constant32(u32(inst.SIMM_12));
  RealizeAll(a, displacement, value);

  MoveSum(32, address, a, displacement);
  // rA is written while ECX still holds the address, unless the transfer may be cut short. Then rA
  // waits until after the check, and the sum is made again, since ECX need not outlive the
  // transfer.
  if (updates && !m_options.memory_breakpoints_active)
    MOV(32, a, address);
  emit_transfer();
  EmitMemoryExceptionCheck();
  if (updates && m_options.memory_breakpoints_active)
    ADD(32, a, displacement);
}

/// Calls the table's routine for the type that the GQR has at run time.
void Jit64::EmitQuantizedCall(const SharedRoutines::QuantizedTable* table,
                              const X64Operand& gqr_half)
{
  EmitStoreCurrentPC();
  // The mask leaves the type in DL and the scale in DH, where the routine finds it.
  MOV(32, Reg(EDX), Imm32(GQR_SCALE | GQR_TYPE));
  AND(32, Reg(EDX), gqr_half);
  LEA(64, RAX, X64Operand::RipRelative(table));
  // The low byte of the table's address is 0, and becomes 8 times the type.
  OR(8, Reg(AL), Reg(DL));
  // Type 6 makes AL 0x30, the offset of the seventh pointer. The table has to start on a multiple
  // of 256 for this.
  SHL(8, Reg(AL), Imm8(3));
  CALLptr(Mem(RAX));
}

void Jit64::EmitPairedLoad(Instruction inst)
{
  if (FallsBackFromPairedAccess(inst))
    return;
  FlushMemCheckRegs();
  const u32 gqr = GetGQR(inst);
  const bool single = IsSingle(inst);
  const auto load = [&]
  {
    const u32 known = m_compile.known_gqr_values[gqr] >> 16;
    if (m_compile.known_gqrs.Contains(gqr))
      return EmitQuantizedLoad(single, known & GQR_TYPE, int((known & GQR_SCALE) >> 8));
    // Offset 2 is the upper half on a little-endian host. What the 32-bit AND reads beyond it, the
    // mask drops.
    EmitQuantizedCall(single ? m_routines.single_load : m_routines.paired_load,
                      GuestState::spr(SPR_GQR0 + gqr).Offset(2));
  };

  RCHostReg d = m_options.memory_breakpoints_active ? fpr.ClaimRegRevertable(inst.FD, RCAccess::Out)
                                                    : fpr.ClaimReg(inst.FD, RCAccess::Out);
  EmitPairedAccess(inst, d, load);
  // `d` is first written here, behind the exception check.
  CVTPS2PD(d, Reg(XMM0));
}

void Jit64::EmitPairedStore(Instruction inst)
{
  if (FallsBackFromPairedAccess(inst))
    return;
  FlushMemCheckRegs();
  const u32 gqr = GetGQR(inst);
  const bool single = IsSingle(inst);
  RCOperand s = fpr.Claim(inst.FS, RCAccess::In);
  const auto store = [&]
  {
    if (single)
      CVTSD2SS(XMM0, s);
    else
      CVTPD2PS(XMM0, s);

    const auto* const table = single ? m_routines.single_store : m_routines.paired_store;
    if (!m_compile.known_gqrs.Contains(gqr))
      return EmitQuantizedCall(table, GuestState::spr(SPR_GQR0 + gqr));
    const u32 known = m_compile.known_gqr_values[gqr] & 0xFFFF;
    // Only an all-zero half is inlined. Other known values call the table's entry directly, with
    // the scale in EDX as `EmitQuantizedCall` would leave it.
    if (known == 0)
      return EmitQuantizedStore(single, 0, 0);
    EmitStoreCurrentPC();
    MOV(32, Reg(EDX), Imm32(known & GQR_SCALE));
    CALL((*table)[known & GQR_TYPE]);
  };
  EmitPairedAccess(inst, s, store);
}
