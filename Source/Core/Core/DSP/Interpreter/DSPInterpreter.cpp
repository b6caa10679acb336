/*
 * Runs instructions by fetching a word, decoding it to a table row and calling the handler of that
 * row. The extended handler goes first and queues its register writes, then the main handler runs,
 * and only then is the queue applied. Loop ends and exceptions are handled last, once `pc` is
 * settled.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

#include "Core/DSP/InstructionSet.h"

namespace DSP
{
namespace
{
struct InterpreterOp
{
  u16 opcode;
  u16 mask;
  void (DSPInterpreter::*handler)(u16 word);
};

/// The main rows, then the extended ones.
constexpr InterpreterOp InterpreterOpTable[] = {
#define MAIN(name, opcode, mask, size, flags, handler, ...) \
  {opcode, mask, &DSPInterpreter::handler},
#define EXTENDED(name, opcode, mask, handler, ...) {opcode, mask, &DSPInterpreter::handler},
#include "Core/DSP/InstructionList.inc"
};
}  // namespace

void DSPInterpreter::Run(u32 cycles)
{
  for (; cycles != 0 && !m_state.IsHalted(); --cycles)
    Step();
}

void DSPInterpreter::Step()
{
  const u16 address = m_state.pc;
  const u16 word = FetchCode();
  const OpcodeLookupTable::Entry& decoded = Decode(word);

  // Extended rows follow the main ones in the table, hence the offset. Running this half first
  // lets it read registers the main half may change.
  if (decoded.is_extended)
    (this->*InterpreterOpTable[MAIN_ROW_COUNT + decoded.ext_row].handler)(word);
  (this->*InterpreterOpTable[decoded.row].handler)(word);
  ApplyQueuedWrites();

  // A branch that is taken leaves the loop as it stands.
  if (m_state.pc == u16(address + decoded.size))
    EndLoopAt(address);
  if (m_state.pending_exceptions != 0)
    m_state.TakeExceptions();
}

void DSPInterpreter::ApplyQueuedWrites()
{
  for (u32 slot = 0; slot < m_queued_count; ++slot)
    m_state.OpWriteRegister(m_queued_registers[slot], m_queued_values[slot]);
  m_queued_count = 0;
}

void DSPInterpreter::EndLoopAt(u16 address)
{
  u16& count = m_state.st[LOOP_COUNTER_STACK];
  // The test for 0 keeps the decrement below from wrapping to 65535.
  if (address != m_state.st[LOOP_ADDRESS_STACK] || count == 0)
    return;

  // The start address stays on the stack between passes. A count of 3 goes 2, 1, 0: two jumps
  // back, then the stacks are popped and execution falls through.
  if (--count != 0)
  {
    m_state.pc = m_state.st[CALL_STACK];
    return;
  }
  for (const Stack stack : {CALL_STACK, LOOP_ADDRESS_STACK, LOOP_COUNTER_STACK})
    m_state.PopStack(stack);
}
}  // namespace DSP
