/*
 * Gives guest programs their output and random numbers. The print functions do their own
 * formatting and end in write_out, which is a bare system call on PowerPC and the C library's
 * write on the host. The PowerPC half also supplies the entry point and the memory functions that
 * no library provides there.
 */
#include "guest.h"

#ifdef __powerpc__

static long system_call(long number, long a, long b, long c)
{
  register long r0 __asm__("r0") = number;
  register long r3 __asm__("r3") = a;
  register long r4 __asm__("r4") = b;
  register long r5 __asm__("r5") = c;
  // The registers are also outputs because the call may change them. "memory" makes the compiler
  // store the bytes before the kernel reads them.
  __asm__ volatile("sc"
                   : "+r"(r0), "+r"(r3), "+r"(r4), "+r"(r5)
                   :
                   : "memory", "cr0", "ctr", "r6", "r7", "r8", "r9", "r10", "r11", "r12");
  return r3;
}

// The 0 stored on the stack ends the chain of callers. main's result stays in r3, where the final
// system call takes it as exit code.
__asm__(
    ".globl _start\n"
    ".type _start, @function\n"
    "_start:\n"
    "  li 0, 0\n"
    "  stwu 0, -32(1)\n"
    "  bl main\n"
    "  li 0, 234\n"
    "  sc\n"
    ".size _start, . - _start\n");

static void write_out(const void* bytes, u32 size)
{
  system_call(4, 1, (long)bytes, (long)size);
}

// The compiler calls these for struct copies and array initialisers.
void* memcpy(void* to, const void* from, unsigned long size)
{
  u8* t = to;
  for (const u8* f = from; size--;)
    *t++ = *f++;
  return to;
}

void* memset(void* to, int value, unsigned long size)
{
  for (u8* t = to; size--;)
    *t++ = (u8)value;
  return to;
}

#else

#include <unistd.h>

static void write_out(const void* bytes, u32 size)
{
  if (write(1, bytes, size) != (ssize_t)size)
    _exit(1);
}

#endif

void print_bytes(const void* bytes, u32 size)
{
  write_out(bytes, size);
}

void print(const char* text)
{
  u32 length = 0;
  while (text[length])
    ++length;
  write_out(text, length);
}

void print_decimal(s64 value)
{
  char text[21];
  int at = sizeof(text);
  // Negating as unsigned also works for the lowest s64, which gives 2^63.
  u64 rest = value < 0 ? 0 - (u64)value : (u64)value;
  do
    text[--at] = (char)('0' + rest % 10);
  while (rest /= 10);
  if (value < 0)
    text[--at] = '-';
  write_out(text + at, sizeof(text) - at);
}

void print_hex(u64 value, int digits)
{
  char text[16];
  for (int i = digits; i--; value >>= 4)
    text[i] = "0123456789abcdef"[value & 15];
  write_out(text, digits);
}

void print_line(const char* name, u64 value)
{
  print(name);
  print(" ");
  print_hex(value, 16);
  print("\n");
}

void print_double(const char* name, double value)
{
  union
  {
    double value;
    u64 bits;
  } both = {value};
  print_line(name, both.bits);
}

// A state of 0 would stay 0, so seeds must be something else.
u32 next_random(u32* state)
{
  *state ^= *state << 13;
  *state ^= *state >> 17;
  return *state ^= *state << 5;
}

u64 next_random_64(u32* state)
{
  // Drawn in a statement of its own, since C leaves the order of two calls within one expression
  // open.
  const u64 high = next_random(state);
  return high << 32 | next_random(state);
}
