// A small stack machine: jump tables, indirect branches, byte loads. The time measure for
// table-driven code.
#include "guest.h"

enum
{
  PUSH,
  ADD,
  SUBTRACT,
  MULTIPLY,
  LOAD,
  STORE,
  JUMP_IF_NOT_ZERO,
  LESS,
  XOR,
  SHIFT,
  PRINT,
  HALT
};

#ifndef LIMIT
// Two bytes of the program, low byte first, so one definition fills the whole operand of PUSH.
#define LIMIT 150, 0  // 150 rounds
#endif

// Operands follow their opcode inline. The jump operand 10 is an offset from the start, here the
// first LOAD, so inserting bytes before the loop means changing it.
static const u8 program[] = {
    PUSH,  1,     0,    STORE, 0,               // a = 1
    PUSH,  0,     0,    STORE, 1,               // i = 0
    LOAD,  0,     PUSH, 31,    0,    MULTIPLY,  // a = (a * 31 + i) ^ (a >> 7)
    LOAD,  1,     ADD,  LOAD,  0,    SHIFT,
    XOR,   STORE, 0,    LOAD,  1,    PUSH,
    1,     0,     ADD,  STORE, 1,  // ++i
    LOAD,  1,     PUSH, LIMIT, LESS, JUMP_IF_NOT_ZERO,
    10,    LOAD,  0,    PRINT, LOAD, 1,
    PRINT, HALT};

static int run(void)
{
  u32 stack[16], variables[2] = {0};
  // Points at the next free slot, so the topmost value is top[-1]. Nothing checks the depth; this
  // program holds at most two values at once.
  u32* top = stack;
  for (const u8* pc = program;;)
  {
    switch (*pc++)
    {
      // The operand is 16 bits, low byte first: 31, 0 pushes 31.
      case PUSH:
        *top++ = pc[0] | (u32)pc[1] << 8;
        pc += 2;
        break;
      case ADD:
        --top;
        top[-1] += *top;
        break;
      case SUBTRACT:
        --top;
        top[-1] -= *top;
        break;
      case MULTIPLY:
        --top;
        top[-1] *= *top;
        break;
      case LOAD:
        *top++ = variables[*pc++];
        break;
      case STORE:
        variables[*pc++] = *--top;
        break;
      case JUMP_IF_NOT_ZERO:
        // The target is still unread here, so a jump not taken has to step over it.
        pc = *--top ? program + *pc : pc + 1;
        break;
      case LESS:
        --top;
        // Unsigned comparison of the lower value with the upper one, leaving 1 or 0: i < 150 keeps
        // the loop going.
        top[-1] = top[-1] < *top;
        break;
      case XOR:
        --top;
        top[-1] ^= *top;
        break;
      case SHIFT:
        top[-1] >>= 7;
        break;
      case PRINT:
        print_line("value", *--top);
        break;
      case HALT:
        return 0;
      default:
        print("bad opcode\n");
        return 1;
    }
  }
}

#ifndef REPEAT
#define REPEAT 1
#endif

int main(void)
{
  for (int i = 0; i < REPEAT; ++i)
  {
    // Each run clears the variables and starts with an empty stack, so repeats do the same work.
    if (run() != 0)
      return 1;
  }
  return 0;
}
