// What the debugger's test debugs. The host prints what the guest's log must show.
#include "guest.h"

#define NOINLINE __attribute__((noinline, noclone))

volatile u32 best_time = 0xFFFFFFFF;

#ifdef __powerpc__
NOINLINE void OSReport(const char* format, ...)
{
  // Prints nothing on the guest. The volatile asm uses format, so the compiler can't drop the
  // calls as having no effect.
  __asm__ volatile("" : : "r"(format));
}
#else
#include <stdarg.h>
#include <stdio.h>
static void OSReport(const char* format, ...)
{
  va_list arguments;
  va_start(arguments, format);
  vprintf(format, arguments);
  va_end(arguments);
  fflush(stdout);
}
#endif

static const char* const names[] = {"Ada", "\x83\x65\x83\x58\x83\x67", ""};

NOINLINE static void finish_lap(u32 lap, u32 time)
{
  if (time < best_time)
    best_time = time;
  OSReport("lap %u: %6.3f s, [%-8s], %s\n", lap, time / 1000.0, names[lap % 3],
           time == best_time ? "best" : "");
}

NOINLINE static void race(u32 laps)
{
  // Lap 1 takes 60000 + 7919 % 5000 = 62919, shown as 62.919 s. Laps 1, 2 and 7 each set a new
  // best, and 60433 remains.
  for (u32 lap = 1; lap <= laps; ++lap)
    finish_lap(lap, 60000 + (lap * 7919) % 5000);
}

int main(void)
{
  race(10);
  OSReport("%d %lld %x %llu %c %d %d %d %llx\n", -1, -2ll, 0xABCu, 1ull << 63, 'x', 3, 4, 5,
           0x123456789ABCDEFull);
  // PowerPC passes eight doubles in registers, so 9.5 and 1e100 have to be found on the stack.
  OSReport("%g %g %g %g %g %g %g %g %g %d %.2e|%5s|\n", 1.5, 2.5, 3.5, 4.5, 5.5, 6.5, 7.5, 8.5, 9.5,
           10, 1e100, "a");
  print("best ");
  print_decimal(best_time);
  print("\n");
  return 0;
}
