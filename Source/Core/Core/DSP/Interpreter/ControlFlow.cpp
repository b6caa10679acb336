/*
 * Changes `pc` for jumps, calls, returns, skips and loops, and keeps the stacks these need.
 * Two-word instructions fetch their second word before they test the condition, so that `pc`
 * passes it even when nothing is taken. Loops are only set up here; DSPInterpreter::EndLoopAt
 * counts them down after each pass.
 */
#include "Common/Log.h"
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
/// Also gets the words that are no instruction.
void DSPInterpreter::nop(u16 word)
{
  if (word != 0)
    LogError(LogType::DSP, "LLE: Unrecognized opcode {:#06x}", word);
}

void DSPInterpreter::nx(u16) {}

void DSPInterpreter::halt(u16)
{
  m_state.control |= CONTROL_HALTED;
  // Fetching has already moved `pc` on, so this puts it back on the halt instruction itself.
  --m_state.pc;
}

void DSPInterpreter::Call(u16 target)
{
  // By now a target word has been fetched too, so the return address lies behind the whole call.
  m_state.PushStack(CALL_STACK, m_state.pc);
  m_state.pc = target;
}

void DSPInterpreter::jcc(u16 word)
{
  const u16 target = FetchCode();
  if (ConditionHolds(word))
    m_state.pc = target;
}

void DSPInterpreter::jrcc(u16 word)
{
  if (ConditionHolds(word))
    m_state.pc = m_state.OpReadRegister(Bits(word, 5, 7));
}

void DSPInterpreter::callcc(u16 word)
{
  const u16 target = FetchCode();
  if (ConditionHolds(word))
    Call(target);
}

void DSPInterpreter::callrcc(u16 word)
{
  if (ConditionHolds(word))
    Call(m_state.OpReadRegister(Bits(word, 5, 7)));
}

void DSPInterpreter::retcc(u16 word)
{
  if (ConditionHolds(word))
    m_state.pc = m_state.PopStack(CALL_STACK);
}

void DSPInterpreter::rticc(u16 word)
{
  if (!ConditionHolds(word))
    return;
  // The condition was tested on the flags of the handler, before this line replaces them.
  m_state.sr = m_state.PopStack(DATA_STACK);
  m_state.pc = m_state.PopStack(CALL_STACK);
}

void DSPInterpreter::ifcc(u16 word)
{
  if (!ConditionHolds(word))
    DSPMemoryMap::SkipNextInstruction(m_state);
}

/// The body reaches from `pc` to the instruction at `end`.
void DSPInterpreter::BeginLoop(u16 count, u16 end)
{
  if (count == 0)
  {
    // With a count of 0 the body never runs. Its last instruction is skipped by decoding, as it
    // may be two words long.
    m_state.pc = end;
    DSPMemoryMap::SkipNextInstruction(m_state);
    return;
  }
  m_state.PushStack(CALL_STACK, m_state.pc);
  m_state.PushStack(LOOP_ADDRESS_STACK, end);
  m_state.PushStack(LOOP_COUNTER_STACK, count);
}

void DSPInterpreter::loop(u16 word)
{
  BeginLoop(m_state.OpReadRegister(Bits(word, 0, 4)), m_state.pc);
}

void DSPInterpreter::loopi(u16 word)
{
  BeginLoop(u8(word), m_state.pc);
}

void DSPInterpreter::bloop(u16 word)
{
  const u16 count = m_state.OpReadRegister(Bits(word, 0, 4));
  // The fetch happens before BeginLoop reads `pc`, so the body starts behind the address word.
  BeginLoop(count, FetchCode());
}

void DSPInterpreter::bloopi(u16 word)
{
  BeginLoop(u8(word), FetchCode());
}
}  // namespace DSP
