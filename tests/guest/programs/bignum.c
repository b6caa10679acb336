// Long multiplication and division: carries, 64-bit products and the compiler's 64-bit helpers.
#include "guest.h"

#define WORDS 24

// The lowest word comes first. The sum can't overflow, as (2^32 - 1)^2 + 2^32 - 1 is below 2^64. A
// carry out of the last word is dropped, but 120! needs fewer than the 768 bits.
static void multiply(u32 number[WORDS], u32 factor)
{
  u64 carry = 0;
  for (int i = 0; i < WORDS; ++i)
  {
    carry += (u64)number[i] * factor;
    number[i] = (u32)carry;
    carry >>= 32;
  }
}

static u32 divide(u32 number[WORDS], u32 divisor)
{
  u64 rest = 0;
  for (int i = WORDS; i--;)
  {
    // rest is below the divisor here, so the quotient fits in 32 bits.
    rest = rest << 32 | number[i];
    number[i] = (u32)(rest / divisor);
    rest %= divisor;
  }
  return (u32)rest;
}

static int is_zero(const u32 number[WORDS])
{
  for (int i = 0; i < WORDS; ++i)
  {
    if (number[i])
      return 0;
  }
  return 1;
}

int main(void)
{
  u32 number[WORDS] = {1};
  for (u32 i = 2; i <= 120; ++i)
    multiply(number, i);
  // 120! has 199 digits. They are filled in from the end, as divide yields the lowest first.
  char digits[240];
  int at = sizeof(digits);
  for (; !is_zero(number); digits[--at] = (char)('0' + divide(number, 10)))
  {
  }
  print("120! = ");
  print_bytes(digits + at, sizeof(digits) - at);
  print("\n");

  u32 seed = 77;
  u64 sum = 0;
  s64 signed_sum = 0;
  for (int i = 0; i < 500; ++i)
  {
    const u64 a = next_random_64(&seed);
    const u32 shift = next_random(&seed) & 63;
    // The random shift varies the divisor's length, and the lowest bit keeps it from being 0.
    const u64 b = next_random_64(&seed) >> shift | 1;
    sum += a / b + a % b + (a << (b & 63)) + (a >> (b & 31)) - a * b;
    signed_sum ^= ((s64)a / (s64)b) ^ ((s64)a % (s64)b) ^ ((s64)a >> (b & 63));
    sum += (s32)a < (s32)b ? 3 : (s64)a < (s64)b;
  }
  print_line("unsigned", sum);
  print_line("signed", (u64)signed_sum);
  return 0;
}
