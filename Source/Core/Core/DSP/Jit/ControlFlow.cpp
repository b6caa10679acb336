/*
 * Emits the DSP's jumps, calls, returns, skips and loops. A conditional instruction first stores
 * the `pc` of the path not taken, then CompileConditional tests the status register and wraps a
 * body that stores the other `pc` and usually leaves the block. Exits hand the block's cycles to
 * the dispatcher in AX, while EmitBlockLink bypasses it when the budget allows. Loop instructions
 * only set up the stacks and `pc`; counting is left to the code at the loop's end.
 */
#include "Core/DSP/InstructionSet.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

namespace
{
constexpr u32 ALWAYS = 15;
constexpr u32 IF_OVERFLOW = 14;

/// What a block that waits for the CPU is said to take.
constexpr u16 IDLE_CYCLES = 0x1000;
}  // namespace

void DSPJitEmitter::CompileConditional(u16 word, Emitter body)
{
  const u32 code = Bits(word, 0, 3);
  // With no test there is no second path, so the cache needs no snapshot and merge.
  if (code == ALWAYS)
    return (this->*body)(word);

  // Each test is for the odd code of its pair, and shifts flags onto one another to combine them.
  EmitReadRegister(REG_SR, RAX, Keep);
  switch (code / 2)
  {
    case 0:  // L: Sign != Overflow
      // Scaling by 4 moves the flags up two places, which lays Overflow over Sign. With Sign set
      // and Overflow clear the XOR leaves a one, so code 1 runs its body and code 0 skips it.
      LEA(32, EDX, X64Operand::IndexOnly(RAX, 4, 0));
      XOR(16, Reg(AX), Reg(DX));
      TEST(16, Reg(AX), Imm16(SrFlag::Sign));
      break;
    case 1:  // LE: that, or ArithZero
      LEA(32, EDX, X64Operand::IndexOnly(RAX, 4, 0));
      XOR(16, Reg(AX), Reg(DX));
      // Doubling moves the result one place above Sign, where the copy in DX already has
      // ArithZero.
      ADD(16, Reg(AX), Reg(AX));
      OR(16, Reg(AX), Reg(DX));
      TEST(16, Reg(AX), Imm16(SrFlag::Sign << 1));
      break;
    case 2:
      TEST(16, Reg(AX), Imm16(SrFlag::ArithZero));
      break;
    case 3:
      TEST(16, Reg(AX), Imm16(SrFlag::Carry));
      break;
    case 4:
      TEST(16, Reg(AX), Imm16(SrFlag::AboveS32));
      break;
    case 5:  // XB: neither AboveS32 nor TopTwoEqual, or ArithZero
      // Doubling lays AboveS32 over TopTwoEqual, so after the OR and NOT that bit means neither
      // was set. The shift by 3 then brings ArithZero to the same place.
      LEA(32, EDX, Mem(RAX, RAX));
      OR(16, Reg(DX), Reg(AX));
      NOT(16, Reg(DX));
      SHL(16, Reg(AX), Imm8(3));
      OR(16, Reg(DX), Reg(AX));
      TEST(16, Reg(DX), Imm16(SrFlag::TopTwoEqual));
      break;
    case 6:
      TEST(16, Reg(AX), Imm16(SrFlag::LogicZero));
      break;
    default:
      TEST(16, Reg(AX), Imm16(SrFlag::Overflow));
      break;
  }
  // Code 14 would be the negation of 15, but 15 is taken by "always", so 14 tests for Overflow
  // being set although it is even.
  const bool holds_when_set = code % 2 == 1 || code == IF_OVERFLOW;
  // The host flags of the test must survive until the jump that EmitUnless emits first, so no code
  // may come in between.
  EmitUnless(holds_when_set ? CC::Z : CC::NZ, [&] { (this->*body)(word); });
}

void DSPJitEmitter::EmitStorePC(u16 address)
{
  MOV(16, StateOperandPC(), Imm16(address));
}

/// Leaves the cache as it was, for the code of another path.
void DSPJitEmitter::EmitBranchExit()
{
  DSPJitRegCache snapshot(m_cache);
  m_cache.SaveRegs();
  const bool is_idle = HasFlag(block_start, CodeFlag::IdleSkip);
  // The dispatcher gets the cycles in AX. An idle block reports a large fixed amount instead of
  // its length.
  MOV(16, Reg(AX), Imm16(is_idle ? IDLE_CYCLES : block_cycles[block_start]));
  JMP(return_dispatcher);
  // Nothing runs behind the jump, so from here on only the cache's records matter. They go back to
  // the snapshot because the code emitted next belongs to a path that did not leave.
  m_cache.ReloadStaticRegs(false);
  m_cache.FlushRegs(snapshot, false);
}

/// Jumps straight into another block while the budget lasts for both.
void DSPJitEmitter::EmitBlockLink(u16 destination)
{
  // A jump back into the block being compiled gets no link and takes the ordinary exit that the
  // caller emits next.
  if (destination >= block_start && destination <= compile_pc)
    return;
  if (!blocks[destination])
    return unresolved_jumps[block_start].push_back(destination);

  // The destination's entry loads its registers from memory, so everything has to be stored first.
  m_cache.FlushRegs();
  MOV(64, Reg(RAX), AddressOf(&cycles_left));
  MOV(16, Reg(CX), Mem(RAX));
  // With 20 cycles for this block and 30 for the next, 50 left is too few and falls through to the
  // exit; 51 links and stores 31.
  CMP(16, Reg(CX), Imm16(block_cycles[block_start] + block_cycles[destination]));
  const PendingJump no_link = J_CC(CC::BE);
  SUB(16, Reg(CX), Imm16(block_cycles[block_start]));
  MOV(16, Mem(RAX), Reg(CX));
  JMP(blocks[destination]);
  SetJumpTarget(no_link);
}

void DSPJitEmitter::EmitPushConstant(u32 stack, u16 value)
{
  EmitWriteRegisterImm(REG_ST0 + stack, value);
}

void DSPJitEmitter::nop(u16) {}

void DSPJitEmitter::nx(u16) {}

void DSPJitEmitter::halt(u16)
{
  OR(16, StateOperandControl(), Imm16(CONTROL_HALTED));
  // `pc` stays on the halt itself instead of moving behind it.
  EmitStorePC(compile_pc);
}

void DSPJitEmitter::EmitJump(u16 word)
{
  const u16 target = SecondWord();
  if (LookupTemplate(word)->is_unconditional)
    EmitBlockLink(target);
  EmitStorePC(target);
  EmitBranchExit();
}

void DSPJitEmitter::EmitJumpToRegister(u16 word)
{
  EmitReadRegister(Bits(word, 5, 7), RAX, Keep);
  MOV(16, StateOperandPC(), Reg(AX));
  EmitBranchExit();
}

void DSPJitEmitter::EmitCall(u16 word)
{
  // The return address lies behind both words of the call. It has to be pushed first, because the
  // jump leaves the block.
  EmitPushConstant(CALL_STACK, compile_pc + 2);
  EmitJump(word);
}

void DSPJitEmitter::EmitCallRegister(u16 word)
{
  EmitPushConstant(CALL_STACK, compile_pc + 1);
  EmitJumpToRegister(word);
}

void DSPJitEmitter::EmitReturn(u16)
{
  EmitPopStackToHost(CALL_STACK, RDX);
  MOV(16, StateOperandPC(), Reg(DX));
  EmitBranchExit();
}

void DSPJitEmitter::EmitReturnFromException(u16 word)
{
  EmitPopStackToHost(DATA_STACK, RDX);
  // Written before EmitReturn, which loads RDX anew with the return address.
  EmitWriteRegister(REG_SR, RDX);
  EmitReturn(word);
}

void DSPJitEmitter::EmitNoSkip(u16)
{
  EmitStorePC(compile_pc + 1);
}

void DSPJitEmitter::jcc(u16 word)
{
  // Stored before the test, so that a block ending with an untaken jump leaves with the right
  // `pc`. A taken one overwrites it.
  EmitStorePC(compile_pc + 2);
  CompileConditional(word, &DSPJitEmitter::EmitJump);
}

void DSPJitEmitter::jrcc(u16 word)
{
  EmitStorePC(compile_pc + 1);
  CompileConditional(word, &DSPJitEmitter::EmitJumpToRegister);
}

void DSPJitEmitter::callcc(u16 word)
{
  EmitStorePC(compile_pc + 2);
  CompileConditional(word, &DSPJitEmitter::EmitCall);
}

void DSPJitEmitter::callrcc(u16 word)
{
  EmitStorePC(compile_pc + 1);
  CompileConditional(word, &DSPJitEmitter::EmitCallRegister);
}

void DSPJitEmitter::retcc(u16 word)
{
  EmitStorePC(compile_pc + 1);
  CompileConditional(word, &DSPJitEmitter::EmitReturn);
}

void DSPJitEmitter::rticc(u16 word)
{
  EmitStorePC(compile_pc + 1);
  CompileConditional(word, &DSPJitEmitter::EmitReturnFromException);
}

/// The block ends here, and so leaves with either `pc`.
void DSPJitEmitter::ifcc(u16 word)
{
  // The skipped instruction may have two words: after an `ifcc` at 0x100, a skip over a two-word
  // instruction goes to 0x103, and no skip goes to 0x101.
  EmitStorePC(AddressBehind(compile_pc + 1));
  CompileConditional(word, &DSPJitEmitter::EmitNoSkip);
}

void DSPJitEmitter::EmitSkipLoop(u16 end)
{
  // `end` is the address of the loop's last instruction, not the one behind it, so that
  // instruction's size has to be added.
  EmitStorePC(AddressBehind(end));
}

void DSPJitEmitter::EmitEnterLoop(u16 end)
{
  // The start goes on the call stack, where EmitLoopEnd finds the address to go round to.
  const u16 start = AddressBehind(compile_pc);
  EmitPushConstant(CALL_STACK, start);
  EmitPushConstant(LOOP_ADDRESS_STACK, end);
  EmitStorePC(start);
}

void DSPJitEmitter::EmitLoopByRegister(u32 number, u16 end)
{
  // The skip is stored first and stands if the count is zero; otherwise EmitEnterLoop overwrites
  // it.
  EmitSkipLoop(end);
  EmitReadRegister(number, RDX, ZeroExtend);
  TEST(16, Reg(DX), Reg(DX));
  EmitUnless(CC::Z,
             [&]
             {
               EmitPushHostToStack(LOOP_COUNTER_STACK, RDX);
               EmitEnterLoop(end);
             });
}

void DSPJitEmitter::EmitLoopByConstant(u16 count, u16 end)
{
  if (count == 0)
    return EmitSkipLoop(end);
  EmitPushConstant(LOOP_COUNTER_STACK, count);
  EmitEnterLoop(end);
}

void DSPJitEmitter::loop(u16 word)
{
  // The body is the single instruction that follows, so its address is also the loop's end.
  EmitLoopByRegister(Bits(word, 0, 4), compile_pc + 1);
}

void DSPJitEmitter::loopi(u16 word)
{
  EmitLoopByConstant(u8(word), compile_pc + 1);
}

void DSPJitEmitter::bloop(u16 word)
{
  EmitLoopByRegister(Bits(word, 0, 4), SecondWord());
}

void DSPJitEmitter::bloopi(u16 word)
{
  EmitLoopByConstant(u8(word), SecondWord());
}
}  // namespace DSP
