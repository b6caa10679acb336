/*
 * Executes branches, condition register logic, system calls and returns from exceptions. A
 * conditional branch first counts CTR down, then tests its CR bit, and ends in Branch or
 * DoNotBranch, which both write LR if asked, end the block and tell the branch recorder. Targets
 * go into next_pc, while pc stays valid as the base of relative branches and return addresses.
 * Exceptions that belong to the instruction itself are delivered from within the handler.
 */
#include "Core/Debugger/BranchRecorder.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using PowerPC::Instruction;

namespace
{
// The bits of the BO field.
constexpr u32 BO_IGNORE_CONDITION = 0x10;
constexpr u32 BO_CONDITION = 0x08;  // the value that the CR bit must have
constexpr u32 BO_KEEP_CTR = 0x04;
constexpr u32 BO_CTR_ZERO = 0x02;  // branch when CTR has become zero, not while it has not
}  // namespace

// Only reads, so its order relative to CountDown matters just because CountDown must not be
// skipped.
bool Interpreter::IsConditionMet(Instruction inst) const
{
  return (inst.BO & BO_IGNORE_CONDITION) ||
         m_state.cr.GetBit(inst.BI) == ((inst.BO & BO_CONDITION) != 0);
}

// Returns whether the counter permits the branch. With BO_CTR_ZERO clear, a CTR of 3 goes to 2 and
// 1, which branch, then to 0, which does not: a loop body runs three times. A CTR of 0 wraps to
// 0xFFFFFFFF and branches.
bool Interpreter::CountDown(Instruction inst)
{
  if (inst.BO & BO_KEEP_CTR)
    return true;
  const u32 count = --m_state.spr[PowerPC::SPR_CTR];
  return (count == 0) == ((inst.BO & BO_CTR_ZERO) != 0);
}

void Interpreter::Branch(Instruction inst, u32 target)
{
  if (inst.LK)
    m_state.spr[PowerPC::SPR_LR] = m_state.pc + 4;
  m_state.next_pc = target;
  m_end_of_block = true;
  if (m_branch_recorder.IsRecording()) [[unlikely]]
    m_branch_recorder.HitTaken(m_state.pc, target, inst, m_state.msr & PowerPC::MSR_IR);
}

void Interpreter::DoNotBranch(Instruction inst)
{
  // Programs find their own address by a call that is never taken.
  if (inst.LK)
    m_state.spr[PowerPC::SPR_LR] = m_state.pc + 4;
  m_end_of_block = true;
  if (m_branch_recorder.IsRecording()) [[unlikely]]
    m_branch_recorder.HitNotTaken(m_state.pc, inst, m_state.msr & PowerPC::MSR_IR);
}

void Interpreter::bx(Interpreter& cpu, Instruction inst)
{
  const u32 base = inst.AA ? 0 : cpu.m_state.pc;
  // LI is signed and the sum wraps: an LI of -2 at 0x80003010 gives 0x80003008.
  cpu.Branch(inst, base + u32(inst.LI * 4));
}

void Interpreter::bcx(Interpreter& cpu, Instruction inst)
{
  // Counted in a statement of its own, so that CTR goes down even when the condition is not met.
  const bool counted = cpu.CountDown(inst);
  if (!counted || !cpu.IsConditionMet(inst))
    return cpu.DoNotBranch(inst);

  const u32 base = inst.AA ? 0 : cpu.m_state.pc;
  cpu.Branch(inst, base + u32(inst.BD * 4));
}

void Interpreter::bclrx(Interpreter& cpu, Instruction inst)
{
  const bool counted = cpu.CountDown(inst);
  if (!counted || !cpu.IsConditionMet(inst))
    return cpu.DoNotBranch(inst);

  // The target is computed before Branch runs. With LK set, the jump still goes to the old LR and
  // not to the return address just written.
  cpu.Branch(inst, cpu.m_state.spr[PowerPC::SPR_LR] & ~3);
}

void Interpreter::bcctrx(Interpreter& cpu, Instruction inst)
{
  // CTR is the target here, so it is not counted down.
  if (!cpu.IsConditionMet(inst))
    return cpu.DoNotBranch(inst);

  cpu.Branch(inst, cpu.m_state.spr[PowerPC::SPR_CTR] & ~3);
}

void Interpreter::mcrf(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.cr.SetField(inst.CRFD, cpu.m_state.cr.GetField(inst.CRFS));
}

void Interpreter::crand(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) & cr.GetBit(inst.CRBB));
}

void Interpreter::crandc(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) & !cr.GetBit(inst.CRBB));
}

// With the same bit as both sources the result is 1, whatever the bit was; crxor gives 0 in that
// case.
void Interpreter::creqv(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) == cr.GetBit(inst.CRBB));
}

void Interpreter::crnand(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, !(cr.GetBit(inst.CRBA) & cr.GetBit(inst.CRBB)));
}

void Interpreter::crnor(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, !(cr.GetBit(inst.CRBA) | cr.GetBit(inst.CRBB)));
}

void Interpreter::cror(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) | cr.GetBit(inst.CRBB));
}

void Interpreter::crorc(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) | !cr.GetBit(inst.CRBB));
}

void Interpreter::crxor(Interpreter& cpu, Instruction inst)
{
  auto& cr = cpu.m_state.cr;
  cr.SetBit(inst.CRBD, cr.GetBit(inst.CRBA) != cr.GetBit(inst.CRBB));
}

// The step does not deliver system calls by itself, so this must.
void Interpreter::sc(Interpreter& cpu, Instruction)
{
  cpu.m_state.pending_exceptions |= PowerPC::EXCEPTION_SYSTEM_CALL;
  cpu.DeliverExceptions();
}

void Interpreter::rfi(Interpreter& cpu, Instruction)
{
  // What SRR1 gives back to the MSR. The power-management bit never returns.
  constexpr u32 RESTORED = 0x87C0FFFF;
  // Not among the restored bits, so it would survive from the old MSR if it were not masked out
  // separately.
  constexpr u32 CLEARED = 0x00040000;

  if (cpu.RefusePrivileged())
    return;

  // next_pc is set before the delivery below, because an exception taken there must interrupt the
  // code being returned to.
  auto& state = cpu.m_state;
  state.next_pc = state.spr[PowerPC::SPR_SRR0];
  state.msr = ((state.msr & ~RESTORED) | (state.spr[PowerPC::SPR_SRR1] & RESTORED)) & ~CLEARED;
  cpu.m_system.GetPowerPC().OnMsrChanged();
  // What waited for MSR[EE] comes now.
  cpu.DeliverExceptions();
}

/// The interpreter fetches nothing ahead and reorders nothing.
void Interpreter::DoNothing(Interpreter&, Instruction) {}
