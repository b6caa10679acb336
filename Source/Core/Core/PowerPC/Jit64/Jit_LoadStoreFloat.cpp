/*
 * Translates the floating-point loads and stores. The data passes through `SCRATCH_REG` as raw
 * bits: a load fetches them with `EmitLoad` and then puts them into the register's lanes, while a
 * store first makes the bits and then hands them to `EmitStoreFromScratch`, so nothing between may
 * touch that register. Singles are widened on load and narrowed on store, and doubles move
 * unchanged.
 */
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using namespace PowerPC;

namespace
{
bool IsIndexed(Instruction inst)
{
  return inst.OPCD == 31;
}

bool IsSingle(Instruction inst)
{
  // 535 has bit 0x40 clear and is a single, 599 has it set and is a double. Among the displaced
  // opcodes bit 1 decides: 48 against 50.
  return IsIndexed(inst) ? !(inst.XO10 & 0x40) : !(inst.OPCD & 2);
}

bool IsUpdateOfR0(Instruction inst)
{
  return inst.RA == 0 && (GetOpInfo(inst).flags & OpFlags::WritesA);
}
}  // namespace

void Jit64::EmitFloatLoad(Instruction inst)
{
  const bool has_no_base = (inst.RA == 0 && !IsIndexed(inst)) || IsUpdateOfR0(inst);
  if (FallsBack(inst, m_options.jit_load_store_floating_off || has_no_base))
    return;
  FlushMemCheckRegs();

  if (!IsSingle(inst))
  {
    RCHostReg d = fpr.ClaimReg(inst.FD, RCAccess::InOut);  // ps1 stays
    EmitLoad(inst, 64, false, d, true);
    // A MOVQ straight into `d` would clear the upper lane; MOVSD between registers leaves it.
    MOVQ(XMM0, Reg(SCRATCH_REG));
    MOVSD(d, Reg(XMM0));
    return;
  }
  RCHostReg d = m_options.memory_breakpoints_active ? fpr.ClaimRegRevertable(inst.FD, RCAccess::Out)
                                                    : fpr.ClaimReg(inst.FD, RCAccess::Out);
  EmitLoad(inst, 32, false, d, true);
  EmitSingleToDouble(d, SCRATCH_REG, true);
}

/// Brings the bits that a store of ps0 writes into `SCRATCH_REG`.
void Jit64::EmitFloatStoreValue(u32 s, bool single)
{
  RCOperand value = fpr.Claim(s, RCAccess::In);
  RealizeAll(value);
  if (!single && value.IsSimpleReg())
  {
    MOVQ(Reg(SCRATCH_REG), value.GetSimpleReg());
  }
  else if (!single)
  {
    MOV(64, Reg(SCRATCH_REG), value);
  }
  else if ((m_compile.fprs_store_safe & m_compile.current_op->fprs_single).Contains(s))
  {
    CVTSD2SS(XMM0, value);
    MOVD(Reg(SCRATCH_REG), XMM0);
  }
  else
  {
    // CVTSD2SS would round, and make a signaling NaN quiet. The routine takes the double in XMM0
    // and picks its bits instead.
    MOVAPS(XMM0, value.Location());
    CALL(m_routines.double_to_single);
  }
}

/// Stores to the instruction's address, and updates rA.
void Jit64::EmitStoreFromScratch(Instruction inst, int bits)
{
  // The constant path updates rA itself.
  if (const std::optional<u32> address = GetKnownAddress(inst))
    return EmitConstAddressStore(inst, bits, RCOperand::HostReg(SCRATCH_REG), *address);

  const bool updates = ChangesBase(inst);
  RCOperand displacement = ClaimDisplacement(inst);
  RCOperand a = updates ? gpr.ClaimReg(inst.RA, RCAccess::InOut) : gpr.ClaimOrZero(inst.RA);
  RealizeAll(a, displacement);
  MoveSum(32, SCRATCH_REG2, a, displacement);
  const HostRegisterSet keep = updates ? HostRegisterSet::Of(SCRATCH_REG2) : HostRegisterSet();
  SafeStoreFromReg(SCRATCH_REG, SCRATCH_REG2, bits, 0, CallerSavedRegsInUse(keep));
  if (updates)
    MOV(32, a, Reg(SCRATCH_REG2));
}

void Jit64::EmitFloatStore(Instruction inst)
{
  const bool overlaps = m_options.memory_breakpoints_active && IsIndexed(inst) &&
                        inst.RA == inst.RB && ChangesBase(inst);
  if (FallsBack(inst, m_options.jit_load_store_floating_off || IsUpdateOfR0(inst) || overlaps))
    return;
  FlushMemCheckRegs();
  EmitFloatStoreValue(inst.FS, IsSingle(inst));
  EmitStoreFromScratch(inst, IsSingle(inst) ? 32 : 64);
}

void Jit64::stfiwx(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_floating_off))
    return;
  FlushMemCheckRegs();
  // The double's bits are taken without conversion, and the 32-bit store writes their low half.
  EmitFloatStoreValue(inst.FS, false);
  EmitStoreFromScratch(inst, 32);
}
