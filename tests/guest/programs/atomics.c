// Reservations, byte-reversed words, leading zeros and bit fields: what only some compilers' output
// touches.
#include "guest.h"

int main(void)
{
  u32 word = 5, seed = 11, sum = 0;
  for (u32 i = 0; i < 50; ++i)
  {
    const u32 value = next_random(&seed);
    sum += __atomic_fetch_add(&word, value, __ATOMIC_SEQ_CST);
    // In odd rounds this is what word holds, so the exchange stores value >> 3. In even rounds it
    // fails, unless word was 0 before the addition.
    u32 expected = i & 1 ? word : value;
    sum += (u32)__atomic_compare_exchange_n(&word, &expected, value >> 3, 0, __ATOMIC_ACQ_REL,
                                            __ATOMIC_ACQUIRE);
    sum ^= __builtin_bswap32(value) + __builtin_bswap16((u16)value);
    // The builtins are undefined for 0, so a bit is forced in: value 0 gives 31 for both.
    sum += (u32)(__builtin_clz(value | 1) + __builtin_popcount(value) +
                 __builtin_ctz(value | 1u << 31));
    sum = (sum << 5 | sum >> 27) ^ (value >> 9 & 0x1ff0);
    sum += (u32)((s32)value >> (i & 31)) + (u32)__builtin_abs((s32)(value >> 1) - (1 << 30));
  }
  print_line("word", word);
  print_line("sum", sum);
  return 0;
}
