/*
 * Translates the guest's integer loads and stores to host code. The opcode is decoded to a width,
 * a sign and a byte order, then the address is formed: as a constant if the register cache knows
 * its parts, else from registers at run time. The helpers for addresses, `EmitLoad` and
 * `EmitConstAddressStore` also serve the floating-point accesses. While memory breakpoints are
 * active an access may be cut short, so the update of rA then has to take effect behind it.
 */
#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr u32 OPCD_INDEXED = 31;
constexpr u32 OPCD_LWZ = 32, OPCD_LBZ = 34, OPCD_LHZ = 40, OPCD_LHA = 42;
constexpr u32 OPCD_STW = 36, OPCD_STB = 38, OPCD_STH = 44;
constexpr u32 XO_LWBRX = 534, XO_LHBRX = 790, XO_STWBRX = 662, XO_STHBRX = 918;
constexpr u32 XO_EXTSB = 954;

struct Access
{
  int bits;  // 0 for what is no integer access
  bool is_signed = false;
  bool is_reversed = false;
};

bool IsIndexed(Instruction inst)
{
  return inst.OPCD == OPCD_INDEXED;
}

/// The indexed forms stand in the order of the displaced ones, 32 extended opcodes apart.
u32 GetDisplacedOpcode(Instruction inst)
{
  // For example, 343 / 32 is 10, which gives 42, the opcode of the displaced form; 439 gives 45,
  // an update form.
  return IsIndexed(inst) ? 32 + inst.XO10 / 32 : inst.OPCD;
}

bool IsUpdateForm(Instruction inst)
{
  return GetOpInfo(inst).flags & OpFlags::WritesA;
}

Access DecodeAccess(Instruction inst)
{
  // The reversed forms break the order of the opcodes and have to be caught first: 534 would
  // become 48, which the switch doesn't know.
  if (IsIndexed(inst) && (inst.XO10 == XO_LWBRX || inst.XO10 == XO_STWBRX))
    return {.bits = 32, .is_reversed = true};
  if (IsIndexed(inst) && (inst.XO10 == XO_LHBRX || inst.XO10 == XO_STHBRX))
    return {.bits = 16, .is_reversed = true};
  // An update form is one above its plain form, so clearing bit 0 lets both share a case.
  switch (GetDisplacedOpcode(inst) & ~1u)
  {
    case OPCD_LWZ:
    case OPCD_STW:
      return {32};
    case OPCD_LBZ:
    case OPCD_STB:
      return {8};
    case OPCD_LHZ:
    case OPCD_STH:
      return {16};
    case OPCD_LHA:
      return {.bits = 16, .is_signed = true};
    default:
      return {0};
  }
}

bool IsLoadSwitchedOff(const JitOptions& options, Instruction inst)
{
  // Bit 0 is kept here, so the update forms match neither this test nor the next.
  const bool is_lbzx = IsIndexed(inst) && GetDisplacedOpcode(inst) == OPCD_LBZ;
  const bool is_lxz = inst.OPCD == OPCD_LWZ || inst.OPCD == OPCD_LBZ || inst.OPCD == OPCD_LHZ;
  return options.jit_load_store_off || (options.jit_load_store_lbzx_off && is_lbzx) ||
         (options.jit_load_store_lxz_off && is_lxz) ||
         (options.jit_load_store_lwz_off && inst.OPCD == OPCD_LWZ);
}
}  // namespace

/// Whether it is an update form, and adds something else than a known 0.
bool Jit64::ChangesBase(Instruction inst) const
{
  // Adding 0 leaves rA as it is, so such an update form can be treated as a plain access, with no
  // write to rA.
  const bool adds_zero =
      IsIndexed(inst) ? gpr.IsConstant(inst.RB) && gpr.Imm32(inst.RB) == 0 : inst.SIMM == 0;
  return IsUpdateForm(inst) && !adds_zero;
}

std::optional<u32> Jit64::GetKnownAddress(Instruction inst) const
{
  // An rA field of 0 stands for the number 0, not for r0, so it never makes the address unknown.
  if ((inst.RA != 0 && !gpr.IsConstant(inst.RA)) || (IsIndexed(inst) && !gpr.IsConstant(inst.RB)))
    return std::nullopt;
  // The sum wraps at 32 bits: 0x80000000 with a displacement of -4 gives 0x7FFFFFFC.
  return (inst.RA != 0 ? gpr.Imm32(inst.RA) : 0) +
         (IsIndexed(inst) ? gpr.Imm32(inst.RB) : u32(inst.SIMM));
}

/// What the instruction adds to rA.
RCOperand Jit64::ClaimDisplacement(Instruction inst)
{
  if (!IsIndexed(inst))
    return RCOperand::Constant32(u32(inst.SIMM));
  if (gpr.IsConstant(inst.RB))
    return RCOperand::Constant32(gpr.Imm32(inst.RB));
  return gpr.Claim(inst.RB, RCAccess::In);
}

/// Loads from the instruction's address, and updates rA. It realizes `result` with its own claims,
/// and loads into it or into `SCRATCH_REG`.
void Jit64::EmitLoad(Instruction inst, int bits, bool sign_extend, RCHostReg& result,
                     bool through_scratch)
{
  // `keep` names registers that are read again behind the load, and so must survive a call that it
  // makes.
  const auto load = [&](const X64Operand& address, s32 offset, HostRegisterSet keep = {})
  {
    SafeLoadToReg(through_scratch ? SCRATCH_REG : X64Reg(result), address, bits, offset,
                  CallerSavedRegsInUse(keep), sign_extend);
  };
  const bool updates = ChangesBase(inst);
  // An access that is cut short must leave rA as it was.
  const bool updates_behind = updates && m_options.memory_breakpoints_active;

  // rA can become a constant ahead of the load only if the load can't be cut short. Otherwise even
  // a known address takes the general path below.
  if (const std::optional<u32> address = GetKnownAddress(inst); address && !updates_behind)
  {
    if (updates)
      gpr.SetConstant32(inst.RA, *address);
    RealizeAll(result);
    return load(Imm32(*address), 0);
  }
  // With no base and an unknown address, the instruction is indexed and rB alone is the address.
  // Callers must have turned away update forms with an rA field of 0.
  if (inst.RA == 0)
  {
    RCHostReg address = gpr.ClaimReg(inst.RB, RCAccess::In);
    RealizeAll(address, result);
    return load(address, 0);
  }

  const bool has_offset = !IsIndexed(inst) || gpr.IsConstant(inst.RB);
  RCOperand displacement = ClaimDisplacement(inst);
  // An update needs rA in a register that can be written, and a constant offset needs it in one
  // for the host's address mode. A sum can also read it from where it lies.
  RCOperand base = updates      ? gpr.ClaimReg(inst.RA, RCAccess::InOut)
                   : has_offset ? gpr.ClaimReg(inst.RA, RCAccess::In)
                                : gpr.Claim(inst.RA, RCAccess::In);
  RealizeAll(base, displacement, result);
  if (updates_behind)
  {
    // The new rA waits in `SCRATCH_REG2` until the load is through. If the load leaves the block,
    // the last MOV doesn't run.
    MoveSum(32, SCRATCH_REG2, base, displacement);
    load(Reg(SCRATCH_REG2), 0, HostRegisterSet::Of(SCRATCH_REG2));
    MOV(32, base, Reg(SCRATCH_REG2));
  }
  else if (updates)
  {
    ADD(32, base, displacement);
    load(base, 0);
  }
  else if (has_offset)
  {
    // The displacement is an immediate here, so it goes into the host's address and costs no
    // instruction.
    load(base, s32(displacement.Location().value));
  }
  else
  {
    MoveSum(32, SCRATCH_REG2, base, displacement);
    load(Reg(SCRATCH_REG2), 0);
  }
}

/// The guest has no signed load of a byte.
bool Jit64::MergeSignExtension(Instruction load)
{
  // An extsb of the loaded register onto itself becomes part of the load: a byte of 0x80 gives
  // 0xFFFFFF80 at once. With another target rD would still need the plain byte, and with Rc the
  // CR0 would have to be set.
  if (!CanMergeFollowingOps(1))
    return false;
  const Instruction next = m_compile.current_op[1].inst;
  if (!IsIndexed(next) || next.XO10 != XO_EXTSB || next.Rc || next.RS != load.RD ||
      next.RA != load.RD)
  {
    return false;
  }
  // The merged instruction is skipped, so its cycle is counted here.
  ++m_compile.block_cycles;
  m_compile.merged_op_count = 1;
  return true;
}

void Jit64::EmitIntegerLoad(Instruction inst)
{
  if (FallsBack(inst, IsLoadSwitchedOff(m_options, inst)))
    return;
  const Access access = DecodeAccess(inst);
  if (access.bits == 0 || (IsUpdateForm(inst) && (inst.RA == 0 || inst.RA == inst.RD)))
  {
    Common::ShowWarning(LogType::Recompiler, "Invalid instruction");
    return EmitInterpreterFallback(inst);
  }
  FlushMemCheckRegs();

  // The merge is asked for last, and for bytes alone, because a successful call already takes the
  // next instruction out of the block.
  const bool sign_extend = access.is_signed || (access.bits == 8 && MergeSignExtension(inst));
  RCHostReg d = m_options.memory_breakpoints_active ? gpr.ClaimRegRevertable(inst.RD, RCAccess::Out)
                                                    : gpr.ClaimReg(inst.RD, RCAccess::Out);
  EmitLoad(inst, access.bits, sign_extend, d, false);
  // The load has turned big-endian bytes into a host number, and this turns them back: 12 34 56 78
  // in memory was 0x12345678 and ends as 0x78563412.
  if (access.is_reversed)
    BSWAP(access.bits, d);
}

/// Also updates rA.
void Jit64::EmitConstAddressStore(Instruction inst, int bits, RCOperand value, u32 address)
{
  const bool updates = ChangesBase(inst);
  RealizeAll(value);
  // The store has to stay on the left of the &&, since its code is needed whether or not
  // breakpoints are active.
  const bool may_fail = StoreToConstAddress(bits, value, address, CallerSavedRegsInUse()) &&
                        m_options.memory_breakpoints_active;
  // The value may be rA itself. Its claim ends before rA is claimed or made a constant.
  value.Unlock();

  if (may_fail && updates)
  {
    // The claim comes before the check and the write behind it, so that the exception path can
    // still go back to the old rA.
    RCHostReg a = gpr.ClaimRegRevertable(inst.RA, RCAccess::Out);
    RealizeAll(a);
    EmitMemoryExceptionCheck();
    MOV(32, a, Imm32(address));
  }
  else if (may_fail)
  {
    EmitMemoryExceptionCheck();
  }
  else if (updates)
  {
    gpr.SetConstant32(inst.RA, address);
  }
}

void Jit64::stX(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off))
    return;
  if (IsUpdateForm(inst) && inst.RA == 0)
  {
    Common::ShowWarning(LogType::Recompiler, "Invalid stX");
    return EmitInterpreterFallback(inst);
  }
  const int bits = DecodeAccess(inst).bits;
  ASSERT_MSG(LogType::Recompiler, bits != 0, "stX: Invalid access size.");
  FlushMemCheckRegs();

  if (const std::optional<u32> address = GetKnownAddress(inst))
    return EmitConstAddressStore(inst, bits, gpr.Claim(inst.RS, RCAccess::In), *address);

  const bool updates = ChangesBase(inst);
  const bool needs_copy = StoreNeedsScratch(bits, true) && !gpr.IsConstant(inst.RS);
  // An rA field of 0 doesn't get here: its address is the displacement alone, and thus known.
  RCHostReg a = gpr.ClaimReg(inst.RA, updates ? RCAccess::InOut : RCAccess::In);
  RCOperand s =
      needs_copy ? gpr.Claim(inst.RS, RCAccess::In) : gpr.ClaimRegOrImm(inst.RS, RCAccess::In);
  RealizeAll(a, s);
  if (needs_copy)
    MOV(32, Reg(SCRATCH_REG2), s);
  SafeStoreFromOperand(needs_copy ? Reg(SCRATCH_REG2) : s.Location(), a, bits, inst.SIMM,
                       CallerSavedRegsInUse(), AccessFlags::KeepAddress);
  // The update has to follow the store. With rS the same as rA, as in stwu r1, -32(r1), memory
  // gets the old value.
  if (updates)
    ADD(32, a, Imm32(u32(inst.SIMM)));
}

void Jit64::stXx(Instruction inst)
{
  const bool updates = IsUpdateForm(inst);
  const bool overlaps =
      inst.RA == inst.RS || (m_options.memory_breakpoints_active && inst.RA == inst.RB);
  if (FallsBack(inst, m_options.jit_load_store_off || inst.RA == 0 || (updates && overlaps)))
    return;
  const Access access = DecodeAccess(inst);
  ASSERT_MSG(LogType::Recompiler, access.bits != 0, "stXx: invalid access size");
  FlushMemCheckRegs();

  const bool clobbers = StoreNeedsScratch(access.bits, !access.is_reversed);
  RCOperand a = updates ? gpr.ClaimReg(inst.RA, RCAccess::InOut) : gpr.Claim(inst.RA, RCAccess::In);
  RCOperand b = gpr.Claim(inst.RB, RCAccess::In);
  RCOperand s =
      clobbers ? gpr.Claim(inst.RS, RCAccess::In) : gpr.ClaimRegOrImm(inst.RS, RCAccess::In);
  RealizeAll(a, b, s);

  // The address takes `SCRATCH_REG2`, so a copy of the value goes to `SCRATCH_REG`, the other way
  // round than in `stX`.
  MoveSum(32, SCRATCH_REG2, a, b);
  const bool needs_copy = clobbers && !s.IsImm();
  if (needs_copy)
    MOV(32, Reg(SCRATCH_REG), s);
  const HostRegisterSet keep = updates ? HostRegisterSet::Of(SCRATCH_REG2) : HostRegisterSet();
  SafeStoreFromOperand(needs_copy ? Reg(SCRATCH_REG) : s.Location(), SCRATCH_REG2, access.bits, 0,
                       CallerSavedRegsInUse(keep), access.is_reversed ? AccessFlags::NoSwap : 0);
  if (updates)
    MOV(32, a, Reg(SCRATCH_REG2));
}

// An op has one exception path, which can't serve many accesses.

void Jit64::lmw(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off || m_options.memory_breakpoints_active))
    return;
  RCOperand a = gpr.ClaimOrZero(inst.RA);
  RealizeAll(a);
  // The base is copied because rA may be among the registers loaded. From r29 on, the offsets are
  // 0, 4 and 8.
  MoveSum(32, SCRATCH_REG2, a, Imm32(u32(inst.SIMM)));
  a.Unlock();

  for (u32 i = inst.RD; i < 32; ++i)
  {
    RCHostReg d = gpr.ClaimReg(i, RCAccess::Out);
    RealizeAll(d);
    SafeLoadToReg(d, Reg(SCRATCH_REG2), 32, s32(4 * (i - inst.RD)),
                  CallerSavedRegsInUse(HostRegisterSet::Of(SCRATCH_REG2)), false);
  }
}

void Jit64::stmw(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off || m_options.memory_breakpoints_active))
    return;
  for (u32 i = inst.RS; i < 32; ++i)
  {
    RCOperand a = gpr.ClaimOrZero(inst.RA);
    RCOperand s = gpr.Claim(i, RCAccess::In);
    RealizeAll(a, s);
    // Address and value are copied anew for each register, since nothing asks the store to keep
    // the scratch registers.
    MOV(32, Reg(SCRATCH_REG), a);
    if (!s.IsImm())
      MOV(32, Reg(SCRATCH_REG2), s);
    SafeStoreFromOperand(s.IsImm() ? s.Location() : Reg(SCRATCH_REG2), SCRATCH_REG, 32,
                         inst.SIMM + s32(4 * (i - inst.RS)), CallerSavedRegsInUse());
  }
}
