/*
 * Checks the opcode templates and then the instructions themselves. Apart from the template check,
 * each test assembles small programs, sets registers and memory, runs to the `halt` and compares
 * the outcome with plain 64-bit arithmetic or with a table. `Wrapped` and `FlagsOf` model the
 * 40-bit accumulator, and `EDGES` supplies the operands where carries, overflows and sign changes
 * happen. A program that is loaded once may run many times, so its inputs are set anew before
 * every run.
 */
#include <bit>
#include <random>

#include <fmt/core.h>

#include "Core/DSP/InstructionSet.h"
#include "Source/Core/Core/DSP/TestDSP.h"

using namespace DSP;

namespace
{
// Accumulators hold 40 bits with a sign, that is -LIMIT to LIMIT - 1.
constexpr s64 LIMIT = s64(1) << 39;

constexpr s64 Wrapped(s64 exact)
{
  // Adding five times LIMIT instead of once keeps the dividend positive for any sum or difference
  // of two accumulators, since `%` would give a negative remainder otherwise. LIMIT itself becomes
  // 6 * LIMIT, leaves 0 and ends as -LIMIT.
  return (exact + 5 * LIMIT) % (2 * LIMIT) - LIMIT;
}

/// SR bits 0 to 5 and 7 of a + b or a - b, by school arithmetic.
u16 FlagsOf(s64 a, s64 b, bool subtract)
{
  const s64 exact = subtract ? a - b : a + b;
  const s64 result = Wrapped(exact);
  const u64 ua = u64(a) & LOW_40_BITS, ub = u64(b) & LOW_40_BITS;
  // After a subtraction the carry means that nothing was borrowed, so equal numbers set it.
  const bool carry = subtract ? ua >= ub : (ua + ub) >> 40;
  const bool fits = result >= INT32_MIN && result <= INT32_MAX;
  // An overflow sets bit 1 and also bit 7, which stays set until it is cleared. Bit 4 says that
  // the result needs more than 32 bits, and bit 5 that bits 31 and 30 are equal. For 0 - 0 this
  // gives 1 + 4 + 0x20 = 0x25; for LIMIT - 1 plus 1 it gives 0x82 + 8 + 0x10 + 0x20 = 0xBA.
  return u16(carry | (exact != result) * 0x82 | (result == 0) << 2 | (result < 0) << 3 |
             !fits << 4 | ((result >> 31 & 1) == (result >> 30 & 1)) << 5);
}

// Values on both sides of the 16-bit, 32-bit and 40-bit borders. The tests pair each with each, so
// LIMIT / 2 also meets itself and overflows.
constexpr s64 EDGES[] = {0,
                         1,
                         -1,
                         0x8000,
                         0x10000,
                         -0x10000,
                         0x3FFFFFFF,
                         0x40000000,
                         0x7FFFFFFF,
                         0x80000000LL,
                         LIMIT / 2,
                         LIMIT - 1,
                         -LIMIT,
                         1 - LIMIT,
                         -0x80000000LL,
                         -0x80000001LL,
                         0x123456789A};
}  // namespace

TEST(DSPInstructionSet, GivesEachWordAtMostOneTemplate)
{
  EXPECT_EQ(MainTemplates().size(), 230u);
  int unknown = 0;
  for (u32 word = 0; word <= 0xFFFF; ++word)
  {
    // The two ways to find a template have to agree on every word, including those that have none.
    ASSERT_EQ(LookupTemplate(u16(word)), FindMainTemplate(u16(word))) << word;
    unknown += !LookupTemplate(u16(word));
  }
  EXPECT_EQ(unknown, 1215);
}

TEST_P(EveryDSPEngine, AddsAndSubtractsInFortyBits)
{
  const struct
  {
    const char* code;
    // Returns what the instruction adds or takes away, at its place in the accumulator. An
    // immediate for AC0.M counts from bit 16, so 0x4000 stands for 0x40000000, and the low half of
    // AX0 is taken with or without its sign depending on the instruction.
    s64 (*operand)(s64 ac1, s32 ax0);
    bool subtracts;
    // Comparisons set the flags of the difference but must leave AC0 as it was.
    bool stores = true;
  } cases[] = {
      {"add ACC0, ACC1", [](s64 b, s32) { return b; }, false},
      {"sub ACC0, ACC1", [](s64 b, s32) { return b; }, true},
      {"cmp", [](s64 b, s32) { return b; }, true, false},
      {"addp ACC0", [](s64 b, s32) { return b; }, false},
      {"subp ACC0", [](s64 b, s32) { return b; }, true},
      {"addax ACC0, AX0", [](s64, s32 x) -> s64 { return x; }, false},
      {"subax ACC0, AX0", [](s64, s32 x) -> s64 { return x; }, true},
      {"addaxl ACC0, AX0.L", [](s64, s32 x) -> s64 { return x & 0xFFFF; }, false},
      {"addr ACC0, AX0.L", [](s64, s32 x) -> s64 { return s16(x) * 65536; }, false},
      {"subr ACC0, AX0.H", [](s64, s32 x) -> s64 { return x & ~0xFFFF; }, true},
      {"cmpaxh ACC0, AX0.H", [](s64, s32 x) -> s64 { return x & ~0xFFFF; }, true, false},
      {"addi AC0.M, -32768", [](s64, s32) -> s64 { return INT32_MIN; }, false},
      {"addis AC0.M, -2", [](s64, s32) -> s64 { return -0x20000; }, false},
      {"cmpi AC0.M, 0x4000", [](s64, s32) -> s64 { return 0x40000000; }, true, false},
      {"cmpis AC0.M, -1", [](s64, s32) -> s64 { return -0x10000; }, true, false},
      {"inc ACC0", [](s64, s32) -> s64 { return 1; }, false},
      {"dec ACC0", [](s64, s32) -> s64 { return 1; }, true},
      {"incm AC0.M", [](s64, s32) -> s64 { return 0x10000; }, false},
      {"decm AC0.M", [](s64, s32) -> s64 { return 0x10000; }, true},
  };
  for (const auto& c : cases)
  {
    Load(Assemble(fmt::format("{}; halt", c.code)));
    for (const s64 a : EDGES)
    {
      for (const s64 other : EDGES)
      {
        // Bit 7 would otherwise survive from an earlier overflow and spoil the comparison of the
        // whole register.
        g_dsp.sr = 0;
        g_dsp.SetAccLong(0, a);
        // The second operand goes to AC1, the product and AX0 alike, so one loop serves all the
        // cases, whichever of them the instruction reads.
        g_dsp.SetAccLong(1, other);
        g_dsp.SetProductLong(other);
        g_dsp.ax[0] = {.l = u16(other), .h = u16(other >> 16)};
        RunToHalt();

        // AX0 has only 32 bits, so its operand is cut down before it is widened again. 0x80000000
        // thus counts as negative there, though not in AC1 or in the product.
        const s64 b = c.operand(other, s32(other));
        ASSERT_EQ(g_dsp.AccLong(0), c.stores ? Wrapped(c.subtracts ? a - b : a + b) : a)
            << c.code << ' ' << a << ' ' << b;
        ASSERT_EQ(g_dsp.sr, FlagsOf(a, b, c.subtracts)) << c.code << ' ' << a << ' ' << b;
      }
    }
  }
}

TEST_P(EveryDSPEngine, BranchesAsTheComparedNumbersSay)
{
  // Each condition that holds leaves a 1 in its word of the data RAM.
  std::string program = "cmp";
  int address = 0;
  // Each suffix adds a word set to 0, an `if` that skips the next instruction unless its condition
  // holds, and a store of 1. One `cmp` serves the whole chain, because the stores leave the flags
  // alone.
  for (const char* suffix :
       {"ge", "l", "g", "le", "nz", "z", "nc", "c", "o", "x8", "x9", "xa", "xb"})
    program += fmt::format("; si {0}, 0; if{1}; si {0}, 1", address++, suffix);
  Load(Assemble(program + "; halt"));

  for (const s64 a : EDGES)
  {
    for (const s64 b : EDGES)
    {
      g_dsp.SetAccLong(0, a);
      g_dsp.SetAccLong(1, b);
      RunToHalt();

      // The signed conditions must follow the true order even where the difference wraps. LIMIT -
      // 1 compared with -1 leaves -LIMIT, which is negative, and yet `ge` and `g` have to hold.
      const s64 difference = Wrapped(a - b);
      // A missing carry means that the first number is smaller when both are read as unsigned.
      const bool below = (u64(a) & LOW_40_BITS) < (u64(b) & LOW_40_BITS);
      const bool fits = difference == s32(difference);
      // True if the difference fits 32 bits and its bits 31 and 30 differ, as with 0x40000000 but
      // not with 0x3FFFFFFF.
      const bool normal = fits && (difference >= 0x40000000 || difference < -0x40000000);
      const std::vector<u16> expected = {a >= b,
                                         (a < b),
                                         (a > b),
                                         a <= b,
                                         a != b,
                                         a == b,
                                         below,
                                         !below,
                                         difference != a - b,
                                         fits,
                                         !fits,
                                         !normal && a != b,
                                         normal || a == b};
      // The order of the expected values has to match the order of the suffixes above, since the
      // position is the only link between them.
      ASSERT_EQ(std::vector(g_dsp.dram, g_dsp.dram + address), expected) << a << ' ' << b;
    }
  }
}

TEST_P(EveryDSPEngine, StepsAddressesRoundTheirRing)
{
  Load(Assemble("iar AR0; dar AR1; addarn AR2, IX3; subarn AR3; halt"));
  // The fixed seed makes a failure repeat with the same numbers.
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i)
  {
    // The random shift spreads the rings over all magnitudes, where plain 16-bit numbers would
    // nearly always give large ones.
    const int wrap = std::max<int>(1, u16(random()) >> random() % 16);
    const int size = wrap + 1, block = int(std::bit_ceil(u32(size)));
    // A ring lies at the end of a block whose size is the next power of two. For a WR of 9 the
    // size is 10 and the block 16, so a random 0x1234 puts the ring at 0x1236 to 0x123F.
    const int first = u16(random()) / block * block + block - size;
    // A third of the rounds starts at the first address of the ring and a third at the last, where
    // a single step already wraps.
    const int place = i % 3 == 0 ? int(random() % size) : i % 3 == 1 ? 0 : wrap;
    // A step must fit a signed 16-bit register and may not go further than once round the ring.
    const int reach = std::min(wrap, 0x7FFF);
    const int step = int(random() % (2 * reach + 1)) - reach;
    std::ranges::fill(g_dsp.wr, wrap);
    // All four address registers start at the same place, and each of the four instructions moves
    // its own.
    std::ranges::fill(g_dsp.ar, first + place);
    g_dsp.ix[3] = u16(step);
    RunToHalt();

    // Adding the size once is enough to avoid a negative remainder, because no distance exceeds
    // the WR. In a ring of 10, one step from place 9 gives 20 % 10 = 0, the first address.
    const auto at = [&](int distance) { return first + (place + distance + size) % size; };
    ASSERT_THAT(g_dsp.ar, testing::ElementsAre(at(1), at(-1), at(step), at(-step)))
        << "WR " << wrap << ", AR " << first + place << ", IX " << step;
  }
}

TEST_P(EveryDSPEngine, LeavesTheseAccumulatorsAndFlags)
{
  // Marks a row whose flags are not compared.
  constexpr int ANY = -1;
  // The rows can be followed by hand. `lsl` by 2 pushes the only bit of 0x40'0000'0000 out of the
  // 40 bits and leaves 0, with flags 0x24 for zero and equal top bits. Products are doubled unless
  // `m0` is set, so 3 times 3 gives 18, or 9 after `m0`. In the `mulmvz` rows the old product
  // 0x8001 is rounded to 0x1'0000 before the doubled 2 times 5 adds 0x14.
  const struct
  {
    const char* code;
    u64 before, after;  // AC0
    int flags;          // SR bits 0 to 7
  } cases[] = {
      // The flags describe what is stored.
      {"lsl ACC0, 2", 0x40'0000'0000, 0, 0x24},
      {"lsl16 ACC0", 0x00'0080'0000, 0x80'0000'0000, 0x38},
      {"abs ACC0", 0x80'0000'0000, 0x80'0000'0000, 0x38},
      {"lsrn", 0xFF'FFFF'FFFF, 0xFF'FFFF'FFFF, 0x28},
      {"lri PROD.L, 1; mulac AX0.L, AX0.H, ACC0", 0x7F'FFFF'FFFF, 0x80'0000'0000, 0x38},
      {"lri PROD.H, 0x7F; lri PROD.M1, -1; lri AX0.H, 1; addpaxz ACC0, AX0", 0, 0x80'0000'0000,
       0x38},
      // But not these.
      {"clrl AC0.L", 0x7F'FFFF'FFFF, 0x80'0000'0000, 0x30},
      {"lri PROD.H, 0x80; movnp ACC0", 0, 0x80'0000'0000, 0x30},

      {"neg ACC0", 0, 0, 0x25},
      {"neg ACC0", 0x80'0000'0000, 0x80'0000'0000, 0xBA},
      {"clrl AC0.L", 0x1'8000, 0x2'0000, 0x20},
      {"clrl AC0.L", 0x8000, 0, 0x24},
      {"lsr ACC0, -8", 0x80'0000'0100, 0x00'8000'0001, 0x10},
      {"asr ACC0, -8", 0x80'0000'0100, 0xFF'8000'0001, 0x08},
      {"lsr ACC0, 24", 0xFF'FFFF'FFFF, 0, 0x24},
      {"lsr16 ACC0", 0xFF'1234'5678, 0xFF'1234, 0x20},
      {"asr16 ACC0", 0xFF'1234'5678, 0xFF'FFFF'1234, 0x28},
      {"lri AC1.M, 0x7F; lsrn", 3, 6, ANY},
      {"lri AC1.M, 0x40; asrn", 3, 3, ANY},
      {"lri AC1.M, 4; asrn", 0x80'0000'0000, 0xF8'0000'0000, ANY},
      {"lri AC1.M, -4; lsrnr ACC0, AC1.M", 0x80'0000'0000, 0x08'0000'0000, ANY},
      {"lri AX1.H, 4; asrnrx ACC0, AX1.H", 3, 0x30, ANY},
      {"set40; ori AC0.M, 0x8000", 0x1234, 0x00'8000'1234, 0x18},
      {"lri AX1.H, 0x0FF0; xorr AC0.M, AX1.H; not AC0.M; andi AC0.M, 0x3FFF", 0xFF'0000,
       0x30F0'0000, 0x20},
      {"andcf AC0.M, 0x8001", 0x8003'0000, 0x8003'0000, 0x40},
      {"sbset 0; andf AC0.M, 0x8004", 0x8003'0000, 0x8003'0000, 0},

      {"asl ACC0, 2", 0x1, 0x4, 0x20},
      {"lri AX1.H, -4; lsrnrx ACC0, AX1.H", 0x80'0000'0000, 0x08'0000'0000, 0x30},
      {"lri AC1.M, -4; asrnr ACC0, AC1.M", 0x80'0000'0000, 0xF8'0000'0000, 0x38},
      {"xori AC0.M, 10", 0xC'0000, 0x6'0000, 0x20},
      {"lri AX1.H, 10; andr AC0.M, AX1.H", 0xC'0000, 0x8'0000, 0x20},
      {"lri AX1.H, 10; orr AC0.M, AX1.H", 0xC'0000, 0xE'0000, 0x20},
      {"lri AC1.M, 10; andc AC0.M, AC1.M", 0xC'0000, 0x8'0000, 0x20},
      {"lri AC1.M, 10; orc AC0.M, AC1.M", 0xC'0000, 0xE'0000, 0x20},
      {"lri AC1.M, 10; xorc AC0.M, AC1.M", 0xC'0000, 0x6'0000, 0x20},
      {"clr ACC0", 5, 0, 0x24},
      {"tst ACC0", 5, 5, 0x20},
      {"lri PROD.L, 1; tstprod", 0, 0, 0x20},
      {"lri AX1.H, -2; tstaxh AX1.H", 0, 0, 0x28},
      {"lri AC1.M, 3; mov ACC0, ACC1", 7, 0x3'0000, 0x20},
      {"lri AX1.L, -2; movr ACC0, AX1.L", 7, 0xFF'FFFE'0000, 0x28},
      {"sbset 0; sbset 1; sbclr 0", 0, 0, 0x80},

      {"lri AC0.H, 0x1280", 1, 0x80'0000'0001, 0},
      {"lri AC0.M, 0x8000", 1, 0x00'8000'0001, 0},
      {"set40; lris AC0.M, -128", 1, 0xFF'FF80'0000, 0},
      {"set40; mrr AC0.L, AC0.M", 0x00'8000'0000, 0x00'8000'7FFF, 0},
      {"set40; mrr AC0.L, AC0.M", 0xFF'7FFF'0000, 0xFF'7FFF'8000, 0},
      {"lri CR, 0x1234; mrr AC0.L, CR; lri PROD.H, 0x5678; mrr AC0.M, PROD.H", 0, 0x78'0034, 0},
      {"lri ST1, 1; lri ST1, 2; mrr AC0.M, ST1; mrr AC0.L, ST1", 0, 0x2'0001, 0},
      {"lri AR1, 1; ilrr AC0.M, AR1", 0, 0x1'0000, 0},
      {"lri AR1, 1; ilrrd AC0.M, AR1; mrr AC0.L, AR1", 0, 0x1'0000, 0},
      {"lri AR1, 1; ilrri AC0.M, AR1; mrr AC0.L, AR1", 0, 0x1'0002, 0},
      {"lri AR1, 1; lri IX1, 4; ilrrn AC0.M, AR1; mrr AC0.L, AR1", 0, 0x1'0005, 0},
      {"si 5, 9; lri AR1, 5; lrrd AC0.M, AR1; mrr AC0.L, AR1", 0, 0x9'0004, 0},
      {"si 5, 9; lri AR1, 5; lri IX1, 3; lrrn AC0.M, AR1; mrr AC0.L, AR1", 0, 0x9'0008, 0},
      {"lri AR1, 5; srrd AR1, AC0.M; lr AC0.H, 5; mrr AC0.L, AR1", 0x9'0000, 0x09'0009'0004, 0},
      {"lri AR1, 5; lri IX1, 3; srrn AR1, AC0.M; lr AC0.H, 5; mrr AC0.L, AR1", 0x9'0000,
       0x09'0009'0008, 0},
      {"srsh 5, AC0.H; lr AC0.L, 5", 0x12'0000'0000, 0x12'0000'0012, 0},
      {"lri CR, 1; srs 5, AC0.M; lr AC0.L, 0x105", 0x9'0000, 0x9'0009, 0},
      {"lri CR, 1; sr 0x105, AC0.M; lrs AC0.L, 5", 0x9'0000, 0x9'0009, 0},

      {"lri AX0.L, 0x8000; mrr AX0.H, AX0.L; mul AX0.L, AX0.H; movp ACC0", 0, 0x8000'0000, 0x10},
      {"lri AX0.H, 3; m0; mulaxh; mulmv AX1.L, AX1.H, ACC0", 0, 9, 0x20},
      {"lri AX0.H, 3; mulaxh; clrp; movp ACC0", 1, 0, 0x24},
      {"lris AX0.L, -1; lris AX1.L, -1; set15; mulx AX0.L, AX1.L; movp ACC0", 0, 0x1'FFFC'0002,
       ANY},
      {"lris AX0.L, -1; lris AX1.H, -1; set15; mulx AX0.L, AX1.H; movnp ACC0", 0, 0x1'FFFE, ANY},
      {"lris AX0.L, -1; lris AX1.L, -1; set15; msubx AX0.L, AX1.L; movnp ACC0", 0, 2, ANY},
      {"lris AX1.H, 5; mulcmvz AC0.M, AX1.H, ACC0; addp ACC0", 0x3'0000, 30, ANY},
      {"lri AX0.H, 3; m0; m2; mulaxh; movp ACC0", 0, 18, 0x20},
      {"lris AX0.L, -1; lris AX1.L, -1; set15; clr15; mulx AX0.L, AX1.L; movp ACC0", 0, 2, ANY},
      // The accumulator gets the product from before, and `addp` adds the new one, which is 20.
      {"lri AX0.L, 2; lri AX0.H, 5; lri PROD.L, 0x8001; mulmvz AX0.L, AX0.H, ACC0; addp ACC0", 7,
       0x1'0014, 0x20},
      {"lri AX0.L, 2; lri AX1.L, 5; lri PROD.L, 0x8001; mulxmvz AX0.L, AX1.L, ACC0; addp ACC0", 7,
       0x1'0014, 0x20},
      {"lri AX0.L, 2; lri AX1.L, 5; lri PROD.L, 3; mulxac AX0.L, AX1.L, ACC0; addp ACC0", 7, 30,
       0x20},
      {"lri AX0.L, 2; lri AX1.L, 5; lri PROD.L, 3; mulxmv AX0.L, AX1.L, ACC0; addp ACC0", 7, 23,
       0x20},
      {"lri AC1.M, 2; lri AX1.H, 5; lri PROD.L, 3; mulcac AC1.M, AX1.H, ACC0; addp ACC0", 7, 30,
       0x20},
      {"lri AC1.M, 2; lri AX1.H, 5; lri PROD.L, 3; mulcmv AC1.M, AX1.H, ACC0; addp ACC0", 7, 23,
       0x20},
      {"lri AX0.L, 3; lri AX1.L, 5; lri PROD.L, 1; maddx AX0.L, AX1.L; movp ACC0", 0, 31, 0x20},
      {"lri AX1.H, 5; mulc AC0.M, AX1.H; movp ACC0", 0x3'0000, 30, 0x20},
      {"lri AX1.H, 5; lri PROD.L, 1; maddc AC0.M, AX1.H; movp ACC0", 0x3'0000, 31, 0x20},
      {"lri AX1.H, 5; lri PROD.L, 1; msubc AC0.M, AX1.H; movnp ACC0", 0x3'0000, 29, 0x20},
      {"lri AX0.L, 3; lri AX0.H, 5; lri PROD.L, 1; msub AX0.L, AX0.H; movnp ACC0", 0, 29, 0x20},

      {"lri AR1, 5; nx'dr : AR1; mrr AC0.L, AR1", 0, 4, 0},
      {"lri AR1, 5; nx'ir : AR1; mrr AC0.L, AR1", 0, 6, 0},
      {"lri AR1, 5; lri IX1, 3; nx'nr : AR1; mrr AC0.L, AR1", 0, 8, 0},
      {"lri AC1.M, 7; nx'mv : AX1.H, AC1.M; mrr AC0.L, AX1.H", 0, 7, 0},
      {"lri AR1, 5; lri IX1, 3; nx'sn : AR1, AC0.M; lr AC0.H, 5; mrr AC0.L, AR1", 0x9'0000,
       0x09'0009'0008, 0},
      // An extended load lands after the main operation, in the mode from before it.
      {"si 0, 5; lris AX0.L, 1; addaxl'l ACC0, AX0.L : AX0.L, AR0", 0, 1, ANY},
      {"si 0, 0x8001; set40; set16'l : AC0.M, AR0", 1, 0xFF'8001'0000, 0},
      {"si 0, 0x8001; set40'l : AC0.M, AR0", 1, 0x00'8001'0001, 0},
      {"inc's ACC0 : AR0, AC0.L; lr AC0.M, 0", 7, 0x7'0008, ANY},
      {"si 0, 1; si 9, 2; lri AR3, 9; nx'ldax : AX0, AR0; movax ACC0, AX0", 0, 0x1'0001, ANY},
      {"si 0, 1; lri AR3, 0x7FF; nx'ldax : AX0, AR0; movax ACC0, AX0", 0, 0x1'0000, ANY},
      {"lri AR3, 9; lri IX3, 4; nx'lsm : AX0.L, AC0.M; lr AC0.H, 9; mrr AC0.L, AR3", 0x5'0000,
       0x05'0005'000D, 0},
  };
  for (const auto& c : cases)
  {
    Load(Assemble(fmt::format("{}; halt", c.code)));
    // Assigning the base part alone resets the registers and keeps the code just loaded. The data
    // RAM isn't cleared here either, so a row has to store what it wants to load.
    static_cast<RegisterFile&>(g_dsp) = RegisterFile();
    g_dsp.SetAccLong(0, s64(c.before));
    RunToHalt();
    // The table writes accumulators as 40 bare bits, while `AccLong` extends the sign. `Wrapped`
    // turns 0x80'0000'0000 into -LIMIT to match.
    EXPECT_EQ(g_dsp.AccLong(0), Wrapped(s64(c.after))) << c.code;
    // The mode bits above the low byte are left out, so a row may use `set40` without listing it.
    EXPECT_TRUE(c.flags == ANY || c.flags == (g_dsp.sr & 0xFF)) << c.code << ": " << g_dsp.sr;
  }
}

TEST_P(EveryDSPEngine, MovesTwoWordsBesideAnOperation)
{
  // AR0 points at a 1 and AR3 at a 2, and AC0.M holds a 3.
  constexpr u16 FIRST = 0x10, SECOND = 0x800, FIRST_STEP = 0x20, SECOND_STEP = 0x30;
  const struct
  {
    const char *name, *operands;
    // What the registers hold after the run. A 0 means that the instruction must not touch the
    // register.
    int ax0_l, ax0_h, ax1_l;
    // What the two words of data RAM hold after the run: a 3 where AC0.M was stored, otherwise the
    // old value.
    int at_first, at_second;
  } cases[] = {
      {"ls", "AX0.L, AC0.M", 1, 0, 0, 1, 3},
      {"sl", "AC0.M, AX0.L", 2, 0, 0, 3, 2},
      {"ld", "AX0.L, AX1.L, AR0", 1, 0, 2, 1, 2},
      {"ldax", "AX0, AR0", 2, 1, 0, 1, 2},
  };
  for (const auto& c : cases)
  {
    // An `n` steps AR0 by IX0 instead of 1, and an `m` does the same for AR3 with IX3.
    for (const std::string steps : {"", "n", "m", "nm"})
    {
      SCOPED_TRACE(c.name + steps);
      Load(Assemble(fmt::format("nx'{}{} : {}; halt", c.name, steps, c.operands)));
      static_cast<RegisterFile&>(g_dsp) = RegisterFile();
      g_dsp.SetAccLong(0, 0x30000);
      // This has to follow the reset above, which would wipe the pointers and steps. The two
      // addresses also lie far apart: with AR0 at 0 and AR3 at 9, the `ldax` row of the previous
      // table gets both halves from AR0.
      g_dsp.ar[0] = FIRST, g_dsp.ix[0] = FIRST_STEP, g_dsp.dram[FIRST] = 1;
      g_dsp.ar[3] = SECOND, g_dsp.ix[3] = SECOND_STEP, g_dsp.dram[SECOND] = 2;
      RunToHalt();

      EXPECT_EQ(g_dsp.ax[0].l, c.ax0_l);
      EXPECT_EQ(g_dsp.ax[0].h, c.ax0_h);
      EXPECT_EQ(g_dsp.ax[1].l, c.ax1_l);
      EXPECT_EQ(g_dsp.dram[FIRST], c.at_first);
      EXPECT_EQ(g_dsp.dram[SECOND], c.at_second);
      // The two steps differ from each other and from 1, so a mixed-up index register would show.
      // "nm" meets both tests.
      EXPECT_EQ(g_dsp.ar[0], FIRST + (steps.starts_with('n') ? FIRST_STEP : 1));
      EXPECT_EQ(g_dsp.ar[3], SECOND + (steps.ends_with('m') ? SECOND_STEP : 1));
    }
  }
}
