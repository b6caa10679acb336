/*
 * Turns a run of DSP instructions into one block of host code. CountInstructions decides how far
 * the run goes, then CompileBlock walks the same addresses and lets CompileInstruction pick the
 * emitters by decoded row. The emitters learn their position from compile_pc, block_start and
 * block_cycles, which therefore have to be set before they are called. A block normally finishes
 * with an exit to the dispatcher, but EmitLoopEnd can send it straight back to its own entry.
 */
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/DSP/InstructionSet.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

namespace
{
constexpr u16 MAX_BLOCK_INSTRUCTIONS = 128;

struct JitOp
{
  u16 opcode;
  u16 mask;
  void (DSPJitEmitter::*emitter)(u16 word);
};

// Indexed by the decoder's row, so its order has to agree with the rows that Decode hands out.
constexpr JitOp JitOpTable[] = {
#define MAIN(name, opcode, mask, size, flags, handler, ...) {opcode, mask, &DSPJitEmitter::handler},
#define EXTENDED(...)
#include "Core/DSP/InstructionList.inc"
};

constexpr JitOp JitExtOpTable[] = {
#define MAIN(...)
#define EXTENDED(name, opcode, mask, handler, ...) {opcode, mask, &DSPJitEmitter::handler},
#include "Core/DSP/InstructionList.inc"
};

bool IsBranch(const OpcodeLookupTable::Entry& decoded)
{
  return decoded.main && decoded.main->is_branch;
}

bool EndsBlock(const OpcodeLookupTable::Entry& decoded)
{
  // `ifcc` is conditional but may skip the next instruction, so that one cannot simply follow in
  // the same block.
  return IsBranch(decoded) && (decoded.main->is_unconditional ||
                               JitOpTable[decoded.row].emitter == &DSPJitEmitter::ifcc);
}
}  // namespace

u16 DSPJitEmitter::ReadCode(u16 address) const
{
  return DSPMemoryMap::ReadCodeMem(core->g_dsp, address);
}

u16 DSPJitEmitter::AddressBehind(u16 address) const
{
  return address + Decode(ReadCode(address)).size;
}

/// 0 at a branch that ends a loop: what follows it depends on where it goes, which is left to the
/// interpreter.
u16 DSPJitEmitter::CountInstructions(u16 start) const
{
  u16 count = 0;
  for (u16 address = start; count < MAX_BLOCK_INSTRUCTIONS;)
  {
    const OpcodeLookupTable::Entry& decoded = Decode(ReadCode(address));
    const bool is_loop_end = HasFlag(address, CodeFlag::LoopEnd);
    if (is_loop_end && IsBranch(decoded))
      break;

    ++count;
    const u16 next = address + decoded.size;
    // Stopping ahead of an idle-skip address makes it a block start, which is where EmitBranchExit
    // looks for the flag. The sum wraps at the end of the address space: 0xFFFF plus 1 gives 0,
    // which is below `address`.
    if (EndsBlock(decoded) || is_loop_end || next < address || HasFlag(next, CodeFlag::IdleSkip))
      break;
    address = next;
  }
  return count;
}

const u8* DSPJitEmitter::CompileBlock(u16 start, u16 instructions)
{
  block_start = start;
  // Exits and loop ends build this charge into their code, so it has to be known before the first
  // instruction is emitted.
  block_cycles[start] = instructions;
  m_block_starts.push_back(start);

  // Links and loops arrive with all registers at home, as the dispatcher does.
  const u8* const entry = AlignCode(16);
  m_cache.Reset();
  m_cache.ReloadStaticRegs();

  u16 next = start;
  for (u16 left = instructions; left-- > 0;)
  {
    compile_pc = next;
    const u16 word = ReadCode(compile_pc);
    next += Decode(word).size;
    CompileInstruction(word);

    if (HasFlag(compile_pc, CodeFlag::LoopEnd))
    {
      EmitLoopEnd(next, entry);
    }
    else if (left == 0 && !IsBranch(Decode(word)))
    {
      // Branch emitters store `pc` themselves, so only a block that runs off its end needs this.
      EmitStorePC(next);
    }
    else if (m_calls_host)
    {
      EmitTestMustLeave();
      EmitUnless(CC::Z,
                 [&]
                 {
                   EmitStorePC(next);
                   EmitBranchExit();
                 });
    }
  }
  EmitBranchExit();

  // Code cut short by a full code space must not be entered, so the block is recorded as absent.
  blocks[start] = HasOverflowed() ? nullptr : entry;
  return blocks[start];
}

void DSPJitEmitter::CompileInstruction(u16 word)
{
  const OpcodeLookupTable::Entry& decoded = Decode(word);
  m_calls_host = false;
  if (decoded.is_extended)
    (this->*JitExtOpTable[decoded.ext_row].emitter)(word);
  (this->*JitOpTable[decoded.row].emitter)(word);
  // Comes last so that the main operation still reads the registers as they were before the
  // extended load.
  EmitWriteBackStagedLoads();
}

/// Clears the zero flag when the host has raised an exception or loaded new code.
void DSPJitEmitter::EmitTestMustLeave()
{
  MOV(64, Reg(RAX), AddressOf(&m_must_leave));
  CMP(8, Mem(RAX), Imm8(0));
}

/// Leaves `pc` set for the exit that follows, or goes round again if the loop is this block.
void DSPJitEmitter::EmitLoopEnd(u16 next, const u8* block_entry)
{
  const X64Operand count = StateOperandStackTop(LOOP_COUNTER_STACK);
  std::vector<PendingJump> to_exit;
  const auto exit_if = [&](CC condition) { to_exit.push_back(J_CC(condition, Jump::Near)); };

  m_cache.FlushRegs();
  EmitStorePC(next);
  CMP(16, StateOperandStackTop(LOOP_ADDRESS_STACK), Imm16(compile_pc));
  exit_if(CC::NE);
  MOVZX(32, 16, EAX, count);
  // A count of 1 finishes the loop, and a count of 0 leaves with the stacks untouched. Starting
  // from 3, the counter is stored as 2 and then 1 before it finishes, so the body runs three
  // times.
  SUB(32, Reg(EAX), Imm8(1));
  exit_if(CC::B);
  const PendingJump finished = J_CC(CC::Z, Jump::Near);

  MOV(16, count, Reg(AX));
  MOVZX(32, 16, EAX, StateOperandStackTop(CALL_STACK));
  MOV(16, StateOperandPC(), Reg(AX));
  CMP(32, Reg(EAX), Imm32(block_start));
  exit_if(CC::NE);
  if (m_calls_host)
  {
    EmitTestMustLeave();
    exit_if(CC::NZ);
  }
  MOV(64, Reg(RAX), AddressOf(&cycles_left));
  MOVZX(32, 16, ECX, Mem(RAX));
  // Another round needs more cycles than this one costs. With 100 left and a block of 30, the
  // stored budget goes 70, 40, 10, and the fourth pass then exits, its own 30 still to be charged
  // by the exit.
  SUB(32, Reg(ECX), Imm32(block_cycles[block_start]));
  exit_if(CC::BE);
  MOV(16, Mem(RAX), Reg(CX));
  JMP(block_entry);

  // `pc` still holds `next` here, as the jump was taken before the loop's start was stored.
  SetJumpTarget(finished);
  for (const Stack stack : {CALL_STACK, LOOP_ADDRESS_STACK, LOOP_COUNTER_STACK})
    EmitStackPop(stack);

  for (const PendingJump& jump : to_exit)
    SetJumpTarget(jump);
}
}  // namespace DSP
