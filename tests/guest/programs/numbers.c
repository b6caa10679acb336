// Numbers to text and back, and everything the compiler does between integers and doubles.
#include "guest.h"

// Skips one leading minus and stops at the first character that is not a digit, so "12x" gives 12
// and an empty text gives 0.
static s64 parse(const char* text)
{
  const int negative = *text == '-';
  s64 value = 0;
  for (text += negative; *text >= '0' && *text <= '9'; ++text)
    value = value * 10 + (*text - '0');
  return negative ? -value : value;
}

int main(void)
{
  static const char* const texts[] = {"0",
                                      "-1",
                                      "2147483647",
                                      "-2147483648",
                                      "4294967296",
                                      "9223372036854775807",
                                      "-9007199254740993",
                                      "12x"};
  for (u32 i = 0; i < sizeof(texts) / sizeof(*texts); ++i)
  {
    const s64 value = parse(texts[i]);
    print_decimal(value);
    print(" ");
    // Doubles hold 53 bits, so -9007199254740993 has to round here, while 4294967296 survives here
    // and becomes 0 in the 32-bit casts below.
    print_double("", (double)value);
    print_double("single", (float)(s32)value);
    print_double("unsigned", (double)(u32)value);
  }
  u32 seed = 9;
  for (int i = 0; i < 40; ++i)
  {
    const s32 dividend = (s32)next_random(&seed);
    // The shift binds before the OR, so the divisor is odd and never zero. The dividend is drawn
    // in its own statement, which fixes the order of the two draws.
    const double value = (double)dividend / (double)(next_random(&seed) >> 12 | 1);
    print_decimal((s32)value);
    print(" ");
    print_decimal((s64)(value * 65536.0));
    print(" ");
    // Negated first, because converting a negative double to an unsigned integer is undefined in
    // C.
    print_decimal((u32)(value < 0 ? -value : value));
    print_double(value < 0 ? " negative" : value < 1000 ? " small" : " large", (float)value);
  }
  return 0;
}
