/*
 * Fetches, checks and executes guest instructions one at a time on the CPU thread. Time goes in
 * slices: core timing advances, then blocks run until downcount is used up, with m_end_of_block
 * marking where a block ends. A step looks for an HLE hook, fetches, checks permission where the
 * table asks for it, calls the handler and delivers what that left pending. During the step pc
 * stays at the instruction; branches and exceptions redirect the guest through next_pc, which is
 * copied into pc at the end. An instruction that is unknown gets reported together with the
 * guest's state.
 */
#include "Core/PowerPC/Interpreter/Interpreter.h"

#include <cstdio>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/Debugger/Callstack.h"
#include "Core/Debugger/PPCDisassembler.h"
#include "Core/HLE/HLE.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/PowerPC/StaticRecompHooks.h"
#include "Core/System.h"

using PowerPC::Instruction;
using PowerPC::OpInfo;

// Keeps references, not copies: the five objects must outlive the interpreter.
Interpreter::Interpreter(Core::System& system, PowerPC::PowerPCState& state, PowerPC::MMU& mmu,
                         PowerPC::BranchRecorder& branch_recorder, PPCSymbolDatabase& symbols)
    : m_system(system),
      m_state(state),
      m_mmu(mmu),
      m_branch_recorder(branch_recorder),
      m_symbols(symbols)
{
}

Interpreter::~Interpreter() = default;

void Interpreter::Init()
{
  m_end_of_block = false;
}

// There is no compiled code to release or forget.
void Interpreter::Shutdown() {}
void Interpreter::ClearCache() {}

const char* Interpreter::GetName() const
{
  return "Interpreter64";
}

// RunSlice returns true with downcount at zero or below, so without Advance the next slice would
// execute nothing. The CPU state is read between slices: a stop from elsewhere waits until the
// slice is used up.
void Interpreter::Run()
{
  while (m_system.GetCPU().GetState() == CPU::State::Running)
  {
    if (!m_system.GetCoreTiming().Advance())
      return;
    const bool goes_on = Config::GetDebugModeEnabled() ? RunSlice<true>() : RunSlice<false>();
    if (!goes_on)
      return;
  }
}

/// Executes whole blocks, up to the next branch each, until the slice is used up. False when a
/// breakpoint has stopped it.
template <bool debugging>
bool Interpreter::RunSlice()
{
  // Blocks are never cut short for the slice. With a downcount of 5 and a block of four
  // instructions at 2 cycles each, 8 are taken off and the slice ends at -3.
  while (m_state.downcount > 0)
  {
    m_end_of_block = false;
    int cycles = 0;
    int last;
    do
    {
      // Looked at before the step, so the instruction with the breakpoint has not executed yet.
      // Without debugging the condition is constant and costs nothing.
      if (debugging && m_system.GetPowerPC().CheckBreakPoints())
        return false;
      last = StepOneInstruction();
      cycles += last;
    } while (!m_end_of_block);
    // What is no instruction ends a block, and its row has no cycles. It takes one: the slice must
    // end for a guest that runs through empty memory too.
    m_state.downcount -= cycles + (last == 0);
  }
  return true;
}

void Interpreter::SingleStep()
{
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  timing.Advance();
  StepOneInstruction();

  // The next step begins with a new slice. However long the instruction took, one cycle has passed.
  timing.SetSliceLength(1);
  m_state.downcount = 0;

  // The step itself delivers only what handlers raise; anything else, such as an interrupt, is
  // taken here. Each way out of the step leaves pc equal to next_pc, so the copy matters only when
  // CheckExceptions has redirected next_pc.
  if (m_state.pending_exceptions != 0)
  {
    m_system.GetPowerPC().CheckExceptions();
    m_state.pc = m_state.next_pc;
  }
}

[[gnu::always_inline]] inline int Interpreter::StepOneInstruction()
{
  if (HLE::HasHooks()) [[unlikely]]
  {
    const HLE::Hook hook = HLE::LookupHook(m_symbols, m_state.pc, HLE::CPUCore::Interpreter);
    if (hook.type != HLE::HookType::None)
      HLEFunction(hook.index);
    // A replacing hook stands in for the guest's code, so nothing is fetched and next_pc must be
    // what the hook left there. After a hook of another type the instruction still executes, but
    // the block ends with it.
    if (hook.type == HLE::HookType::Replace)
    {
      m_last_pc = m_state.pc;
      m_state.pc = m_state.next_pc;
      return int(GetOpInfo(m_instruction).cycles);
    }
  }

  const u32 pc = m_state.pc;
  // Set before the fetch and the handler, since both a branch and an exception overwrite it.
  m_state.next_pc = pc + 4;
  const Instruction inst = m_mmu.FetchInstruction(pc);
  m_instruction = inst;
  const OpInfo& op = GetOpInfo(inst);
  if (m_trace) [[unlikely]]
    Trace();

  if ((op.flags & PowerPC::OpFlags::NeedsPermission) && RefuseInstruction(inst, op)) [[unlikely]]
  {
    // For a word of 0 there may be nothing pending. The call then serves to end the block, and the
    // guest moves on by 4.
    DeliverExceptions();
  }
  else
  {
    // Other pending bits do not come from a load, store or trap. They wait for a handler that
    // delivers them itself, like sc and rfi, or for a check outside the step.
    constexpr u32 FROM_HANDLERS =
        PowerPC::EXCEPTION_DSI | PowerPC::EXCEPTION_ALIGNMENT | PowerPC::EXCEPTION_PROGRAM;
    op.handler(*this, inst);
    if (m_state.pending_exceptions & FROM_HANDLERS) [[unlikely]]
    {
      // Returns before pc and m_last_pc change, so that the same instruction is fetched again.
      if (m_state.pending_exceptions & PowerPC::EXCEPTION_MEMORY_CHECK)
      {
        StayAtWatchedInstruction();
        return int(op.cycles);
      }
      DeliverExceptions();
    }
  }

  m_last_pc = pc;
  m_state.pc = m_state.next_pc;
  if (m_state.mode_flags & PowerPC::MODE_PERFORMANCE_MONITOR) [[unlikely]]
  {
    PowerPC::UpdatePerformanceMonitor(op.GetCyclesTaken(),
                                      (op.flags & PowerPC::OpFlags::AccessesMemory) != 0,
                                      (op.flags & PowerPC::OpFlags::UsesFPU) != 0, m_state);
  }
  return int(op.cycles);
}

/// Raises what stands in the way of an instruction, if anything does.
bool Interpreter::RefuseInstruction(Instruction inst, const OpInfo& op)
{
  // Empty memory, or a fetch that has raised an exception.
  if (inst.word == 0)
    return true;

  // Clearing bits 0 and 2 maps the four opcodes to 56: 61 is 111101 in binary and becomes 111000.
  // Opcodes 58 and 59 keep bit 1 and so do not match.
  const bool is_quantized_access = (inst.OPCD & ~5u) == 56;  // 56, 57, 60, 61
  if (inst.OPCD == 4 || is_quantized_access)
  {
    const u32 hid2 = m_state.spr[PowerPC::SPR_HID2];
    // Paired singles need PSE; quantized accesses need LSQE as well. This comes before the check
    // of MSR[FP], so with both missing the guest sees an illegal instruction.
    if (!(hid2 & PowerPC::HID2_PSE) || (is_quantized_access && !(hid2 & PowerPC::HID2_LSQE)))
    {
      m_state.RaiseProgram(PowerPC::CAUSE_ILLEGAL);
      return true;
    }
  }

  if ((op.flags & PowerPC::OpFlags::UsesFPU) && !(m_state.msr & PowerPC::MSR_FP))
  {
    m_state.pending_exceptions |= PowerPC::EXCEPTION_FP_UNAVAILABLE;
    return true;
  }
  return false;
}

/// A debugger watches what the instruction has accessed, and has stopped the CPU. The instruction
/// will execute when the user goes on.
void Interpreter::StayAtWatchedInstruction()
{
  // CheckExceptions may change next_pc, so it has to run before next_pc is put back to pc.
  m_system.GetPowerPC().CheckExceptions();
  m_state.next_pc = m_state.pc;
  m_end_of_block = true;
}

// Calls just the handler: no permission check, no delivery of exceptions, and pc does not move.
// The caller has to set next_pc beforehand and see to the rest.
void Interpreter::ExecuteInstruction(Instruction inst)
{
  GetOpInfo(inst).handler(*this, inst);
}

// What RefuseInstruction checks is not part of the handler; the caller must have done it.
PowerPC::InterpreterHandler Interpreter::GetHandlerForInstruction(Instruction inst)
{
  return GetOpInfo(inst).handler;
}

// Ends the block because the hook may send the guest elsewhere. The host code runs in the default
// float mode instead of the guest's rounding, and the scope restores the mode on return.
void Interpreter::HLEFunction(u32 hook_index)
{
  m_end_of_block = true;
  ASSERT(LogType::PowerPC, Core::IsCPUThread());
  Core::CPUThreadGuard guard(m_system);
  const Common::ScopedDefaultFloatMode float_mode;
  HLE::Execute(guard, m_state.pc, hook_index);
}

// Delivery may replace next_pc, so a handler that calls this must have stored its own target
// first. The block ends because execution may go on somewhere else.
void Interpreter::DeliverExceptions()
{
  m_system.GetPowerPC().CheckExceptions();
  m_end_of_block = true;
}

void Interpreter::TakeTrap()
{
  m_state.RaiseProgram(PowerPC::CAUSE_TRAP);
  DeliverExceptions();
}

// Only leaves the exception pending. The calling handler must return at once without changing a
// register, and the step delivers.
bool Interpreter::RefusePrivileged()
{
  if (!(m_state.msr & PowerPC::MSR_PR))
    return false;
  m_state.RaiseProgram(PowerPC::CAUSE_PRIVILEGED);
  return true;
}

void Interpreter::Trace()
{
  std::string registers;
  for (u32 i = 0; i < 32; ++i)
    registers += fmt::format("r{:02d}: {:08x} ", i, m_state.gpr[i]);
  // Both halves are printed as raw bits. The width of 8 is a minimum, so longer values appear
  // whole.
  for (u32 i = 0; i < 32; ++i)
    registers += fmt::format("f{:02d}: {:08x} {:08x} ", i, m_state.ps[i].ps0, m_state.ps[i].ps1);
  Common::LogInfo(LogType::PowerPC, "{}{:08x}: {}", registers, m_state.pc,
                  PPCDisassembler::Disassemble(m_instruction.word, m_state.pc, true));
}

// Reports and then returns like other handlers: next_pc is still pc + 4, so a guest that is not
// paused continues behind the unknown word.
void Interpreter::unknown_instruction(Interpreter& cpu, Instruction inst)
{
  ASSERT(LogType::PowerPC, Core::IsCPUThread());
  Core::CPUThreadGuard guard(cpu.m_system);
  const u32 pc = cpu.m_state.pc;
  const auto& gpr = cpu.m_state.gpr;
  cpu.m_end_of_block = true;

  if (g_static_recomp_runtime && IsStaticRecompDumpEnabled(*g_static_recomp_runtime))
    cpu.DumpUnknownInstruction(guard, inst);

  Common::LogNotice(LogType::PowerPC, "Last PC = {:08x} : {}", cpu.m_last_pc,
                    PPCDisassembler::Disassemble(cpu.m_mmu.HostReadU32(guard, cpu.m_last_pc),
                                                 cpu.m_last_pc, true));
  Pelorin_Debugger::PrintCallstack(guard, LogType::PowerPC, Common::Log::LogLevel::Notice);

  const std::string message = fmt::format(
      "\nIntCPU: Unknown instruction {:08x} at PC = {:08x}  last_PC = {:08x}  LR = {:08x}\n",
      inst.word, pc, cpu.m_last_pc, cpu.m_state.spr[PowerPC::SPR_LR]);
  Common::LogNotice(LogType::PowerPC, "{}", message);
  for (u32 i = 0; i < 32; i += 4)
  {
    Common::LogNotice(LogType::PowerPC, "r{}: {:#010x} r{}: {:#010x} r{}: {:#010x} r{}: {:#010x}",
                      i, gpr[i], i + 1, gpr[i + 1], i + 2, gpr[i + 2], i + 3, gpr[i + 3]);
  }

  // The condition is constantly 0, so the alert is raised each time. The CPU stops only if the
  // user wants a pause on panic.
  ASSERT_MSG(LogType::PowerPC, 0, "{}", message);
  if (cpu.m_system.IsPauseOnPanicMode())
    cpu.m_system.GetCPU().Break();
}

/// For whoever translates guest code ahead of time.
void Interpreter::DumpUnknownInstruction(const Core::CPUThreadGuard& guard, Instruction inst)
{
  const u32 pc = m_state.pc;
  const auto& gpr = m_state.gpr;
  std::fprintf(stderr,
               "[staticrecomp] unknown guest instruction pc=0x%08x opcode=0x%08x last_pc=0x%08x "
               "lr=0x%08x ctr=0x%08x sp=0x%08x cr=0x%08x msr=0x%08x\n",
               pc, inst.word, m_last_pc, m_state.spr[PowerPC::SPR_LR],
               m_state.spr[PowerPC::SPR_CTR], gpr[1], m_state.cr.Pack(), m_state.msr);
  for (u32 i = 0; i < 32; i += 4)
  {
    std::fprintf(stderr, "[staticrecomp] regs r%-2d=%08x r%-2d=%08x r%-2d=%08x r%-2d=%08x\n", i,
                 gpr[i], i + 1, gpr[i + 1], i + 2, gpr[i + 2], i + 3, gpr[i + 3]);
  }

  // Shows four words before pc and eight after it: for 0x80003010 that is 0x80003000 to
  // 0x80003030. Below 16 the subtraction would wrap around, so the dump starts at pc. It ends at
  // the first address that is not RAM.
  for (u32 address = pc < 16 ? pc : pc - 16; address <= pc + 32; address += 4)
  {
    if (!PowerPC::HostIsRAMAddress(guard, address))
      break;
    std::fprintf(stderr, "[staticrecomp] code%s 0x%08x: 0x%08x\n", address == pc ? "*" : " ",
                 address, m_mmu.HostReadU32(guard, address));
  }

  std::vector<Pelorin_Debugger::CallstackEntry> callstack;
  if (!Pelorin_Debugger::GetCallstack(guard, &callstack))
    std::fputs("[staticrecomp] guest stack unavailable\n", stderr);
  else
  {
    for (std::size_t i = 0; i < callstack.size(); ++i)
    {
      std::fprintf(stderr, "[staticrecomp] stack[%zu]=0x%08x %s", i, callstack[i].address,
                   callstack[i].name.c_str());
    }
  }
  std::fflush(stderr);
}
