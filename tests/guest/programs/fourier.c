// A Fourier transform in double precision, forth and back, with sines from their series; and
// multiply-adds that must round once.
#include "guest.h"

#define SIZE 64
#ifndef ROUNDS
#define ROUNDS 1
#endif

// Each term comes from the one before: i = 1 turns x into -x^3 / 6. The callers stay between minus
// a quarter turn and a half turn, where fifteen steps are plenty.
static double sine(double x)
{
  double term = x, sum = x;
  for (int i = 1; i < 16; ++i)
  {
    term = -term * x * x / (double)(2 * i * (2 * i + 1));
    sum += term;
  }
  return sum;
}

static void transform(double* real, double* imaginary, double direction)
{
  const double half_turn = 3.14159265358979323846;
  // Sorts the values into bit-reversed order. j counts along with i but carries from the top bit
  // down: 32, 16, 48 for i = 1, 2, 3. Swapping only when i < j keeps a pair from being swapped
  // back.
  for (u32 i = 1, j = 0; i < SIZE; ++i)
  {
    u32 bit = SIZE >> 1;
    for (; j & bit; bit >>= 1)
      j ^= bit;
    j ^= bit;
    if (i < j)
    {
      double other = real[i];
      real[i] = real[j];
      real[j] = other;
      other = imaginary[i];
      imaginary[i] = imaginary[j];
      imaginary[j] = other;
    }
  }
  for (u32 length = 2; length <= SIZE; length <<= 1)
  {
    for (u32 start = 0; start < SIZE; start += length)
    {
      for (u32 k = 0; k < length / 2; ++k)
      {
        const double angle = half_turn * 2 * (double)k / (double)length;
        // The cosine is the sine of a quarter turn less the angle.
        const double c = sine(half_turn / 2 - angle), s = direction * sine(angle);
        const u32 a = start + k, b = a + length / 2;
        const double re = real[b] * c - imaginary[b] * s;
        const double im = real[b] * s + imaginary[b] * c;
        // b is written first, since it needs a's old value.
        real[b] = real[a] - re;
        imaginary[b] = imaginary[a] - im;
        real[a] += re;
        imaginary[a] += im;
      }
    }
  }
}

int main(void)
{
  double real[SIZE], imaginary[SIZE];
  u32 seed = 3;
  for (int i = 0; i < SIZE; ++i)
  {
    real[i] = (double)(s32)next_random(&seed) / 65536.0;
    imaginary[i] = (double)(float)i * 0.1;
  }
  for (int round = 1; round < ROUNDS; ++round)
  {
    transform(real, imaginary, round % 2 ? -1 : 1);
    for (int i = 0; i < SIZE; ++i)
    {
      // 8 is the root of SIZE, so the values don't grow from round to round.
      real[i] /= 8;
      imaginary[i] /= 8;
    }
  }
  transform(real, imaginary, -1);
  for (int i = 0; i < SIZE; i += 7)
    print_double("spectrum", real[i]);
  transform(real, imaginary, 1);
  // Forth and back multiplies by SIZE, which is divided out here.
  for (int i = 0; i < SIZE; i += 9)
    print_double("signal", imaginary[i] / SIZE);

  for (int i = 0; i < 30; ++i)
  {
    const double a = (double)(s32)next_random(&seed) * 1.1;
    const double b = (double)(s32)next_random(&seed) / 3;
    // Yields the rounding error of a * b; a multiply-add that rounded the product first would give
    // 0.
    print_double("madd", __builtin_fma(a, b, -a * b));
    print_double("nmsub", -__builtin_fma(a, b, -(double)(s32)next_random(&seed)));
    print_double("madds", __builtin_fmaf((float)a, (float)b, (float)i));
  }
  return 0;
}
