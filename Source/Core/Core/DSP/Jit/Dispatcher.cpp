/*
 * Runs blocks of compiled code until a budget of cycles is spent or the DSP halts. The constructor
 * emits one entry and one exit stub, and the blocks lie behind them, so dropping all blocks only
 * moves the cursor back. Each pass marks a running loop, drops stale blocks, then enters a block
 * or lets the interpreter take one step.
 */
#include <algorithm>
#include <new>

#include "Core/DSP/Interpreter/DSPInterpreter.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

DSPJitEmitter::DSPJitEmitter(DSPCore& core_, std::size_t code_space)
    : block_cycles(0x10000), blocks(0x10000), unresolved_jumps(0x10000), core(&core_)
{
  if (!m_code_space.Allocate(code_space))
    throw std::bad_alloc();
  SetCodeRegion(m_code_space.GetData(), m_code_space.GetEnd());
  EmitDispatcher();
  m_first_block = GetCursor();
}

void DSPJitEmitter::EmitDispatcher()
{
  // The blocks use no vector register.
  constexpr auto SAVED = CALLEE_SAVED_REGISTERS & GENERAL_REGISTERS;

  m_enter = reinterpret_cast<Entry>(GetCursor());
  SaveRegistersAndReserveFrame(SAVED, 8);
  MOV(64, Reg(R15), AddressOf(static_cast<RegisterFile*>(&core->g_dsp)));
  JMPptr(Reg(RCX));

  return_dispatcher = AlignCode(16);
  // A compiled write of ACn.H leaves bits 48 to 63 as they were.
  for (std::size_t n = 0; n < 2; ++n)
  {
    const X64Operand accumulator =
        StateOperand(offsetof(RegisterFile, ac) + n * sizeof(Accumulator));
    // Bit 39 is copied into bits 40 to 63: 0x0000008000000000 becomes 0xFFFFFF8000000000.
    SHL(64, accumulator, Imm8(24));
    SAR(64, accumulator, Imm8(24));
  }
  RestoreRegistersAndReleaseFrame(SAVED, 8);
  RET();
}

void DSPJitEmitter::Run(u32 cycles)
{
  const CoreState& state = core->g_dsp;
  while (cycles != 0 && !state.IsHalted())
  {
    // The counter has 16 bits, so 70000 cycles run as 65535 and then 4465.
    cycles_left = u16(std::min<u32>(cycles, 0xFFFF));
    cycles -= cycles_left;
    while (cycles_left != 0 && !state.IsHalted())
      Dispatch();
  }
}

void DSPJitEmitter::Dispatch()
{
  // Comes first, since it may invalidate code, and a stale block must not be looked up.
  MarkEndOfActiveLoop();
  if (m_blocks_are_stale)
    DropBlocks();

  const u8* const block = FindOrCompile(core->g_dsp.pc);
  if (!block)
  {
    core->interpreter->Step();
    --cycles_left;
    return;
  }

  ++m_entry_count;
  m_must_leave = false;
  const u16 spent = m_enter(block);
  // A block may spend more than was left. Without the minimum, 300 spent of 200 would wrap to
  // 65436.
  cycles_left -= std::min(spent, cycles_left);
  core->g_dsp.TakeExceptions();
}

/// Data that looks like an instruction of two words can hide a loop from the analyzer. Every set-up
/// of a loop returns here before the body runs, whichever engine has executed it.
void DSPJitEmitter::MarkEndOfActiveLoop()
{
  const CoreState& state = core->g_dsp;
  const u16 end = state.st[LOOP_ADDRESS_STACK];
  if (state.st[LOOP_COUNTER_STACK] == 0 || HasFlag(end, CodeFlag::LoopEnd))
    return;
  core->code_flags[end] |= CodeFlag::LoopEnd;
  InvalidateCode();
}

void DSPJitEmitter::DropBlocks()
{
  for (const u16 start : m_block_starts)
  {
    blocks[start] = nullptr;
    unresolved_jumps[start].clear();
  }
  m_block_starts.clear();
  SetCodeRegion(m_first_block, m_code_space.GetEnd());
  m_blocks_are_stale = false;
}

const u8* DSPJitEmitter::FindOrCompile(u16 address)
{
  if (blocks[address])
    return blocks[address];

  const u16 instructions = CountInstructions(address);
  if (instructions == 0)
    return nullptr;
  if (const u8* const block = CompileBlock(address, instructions))
    return block;
  // No block is running here, so all may be overwritten. A second failure returns null, which
  // sends `Dispatch` to the interpreter.
  DropBlocks();
  return CompileBlock(address, instructions);
}
}  // namespace DSP
