/*
 * Runs whole DSP programs and compares them with the same work done in C++. They cover the mailbox
 * with its interrupt, a filter, a mix of two voices from auxiliary RAM, a table of awkward control
 * flow and finally random words. `ToSample` and `EncodedVoice` are the reference for the sound
 * tests. Several tests also cut the run into slices of one cycle, because stopping between any two
 * instructions must not change the outcome.
 */
#include <cmath>
#include <numbers>
#include <random>

#include <fmt/core.h>

#include "Common/Text.h"
#include "Core/CoreTiming.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/HW/ProcessorInterface.h"
#include "Source/Core/Core/DSP/Programs.h"
#include "Source/Core/Core/DSP/TestDSP.h"

using namespace DSP;
using testing::Each;

namespace
{
/// A sum of products of fractions, rounded to even and saturated.
u16 ToSample(s64 sum)
{
  // Ties go to the even number: 16384 is one half and gives 0, while 49152 is one and a half and
  // gives 2. Anything beyond 16 bits stops at the limit.
  return u16(s16(std::clamp(std::nearbyint(double(sum) / 32768), -32768.0, 32767.0)));
}

/// ADPCM with one pair of coefficients, and what a decoder makes of it.
struct EncodedVoice
{
  // The coefficients count in units of 1 / 2048, so the prediction is 1.875 times the last sample
  // minus the one before it.
  static constexpr int C1 = 0x0F00, C2 = -0x0800;
  static constexpr u8 PAIR = 1;

  explicit EncodedVoice(std::span<const int> samples)
  {
    for (std::size_t first = 0; first < samples.size(); first += 14)
    {
      // Each frame takes the smallest scale at which all its samples fit. A failed try leaves
      // decoded samples behind, which have to go before the next one, since predictions build on
      // them.
      for (int scale = 0; !AddFrame(samples.subspan(first, 14), scale); ++scale)
        decoded.resize(first);
    }
  }

  bool AddFrame(std::span<const int> samples, int scale)
  {
    // The first byte holds the pair and the scale, and the other seven hold two samples each,
    // which makes 14.
    std::array<u8, 8> frame = {u8(PAIR << 4 | scale)};
    for (std::size_t i = 0; i < samples.size(); ++i)
    {
      // Gives the decoded sample n places back, or 0 before the start. Using decoded samples
      // instead of the original ones keeps the encoder in step with the decoder, so errors don't
      // add up.
      const auto before = [&](std::size_t n)
      { return n <= decoded.size() ? decoded.end()[-long(n)] : 0; };
      const int predicted = int(std::floor((C1 * before(1) + C2 * before(2)) / 2048.0 + 0.5));
      const int nibble = int(std::lround(double(samples[i] - predicted) / (1 << scale)));
      // The steps are four bits with a sign. A sample 100 above its prediction gives 13 at scale 3
      // and fails, but 6 at scale 4, which decodes to 96.
      if (nibble < -8 || nibble > 7)
        return false;
      // The earlier sample of each two takes the high half of the byte.
      frame[1 + i / 2] |= (nibble & 0xF) << (i % 2 ? 0 : 4);
      decoded.push_back(predicted + nibble * (1 << scale));
    }
    bytes.insert(bytes.end(), frame.begin(), frame.end());
    return true;
  }

  std::vector<u8> bytes;
  std::vector<int> decoded;
};
}  // namespace

TEST_P(EveryDSPEngineInTurn, AnswersMailAndInterruptsTheCPU)
{
  for (const u32 cycles_at_a_time : {100000, 1})
  {
    TestDSP t({.dsp_recompiler = GetParam()});
    t.WriteMainRAM(0x2000, std::to_array<u16>(
                               {0x1111, 0x2222, 0x3333, 0x4444, 0x5555, 0x6666, 0x7777, 0x8888}));
    t.Load(MAIL_PROGRAM);
    // The program has no mail yet and must keep waiting for it, neither halting nor answering.
    t.dsp.Run(1000);
    EXPECT_FALSE(t.dsp.IsHalted());
    EXPECT_EQ(t.dsp.TakeMail(), std::nullopt);

    // The top bit marks the mail as present and ends the wait. The low half is the address in main
    // RAM from which the program fetches its eight words.
    t.dsp.SendMail(0x80002000);
    for (int i = 0; i < 100; ++i)
      t.dsp.Run(cycles_at_a_time);
    // The eight words add up to 36 * 0x1111 = 0x26664, and the top bit marks the mail as full.
    // Taking it empties the mailbox, so the next call finds nothing.
    EXPECT_EQ(t.dsp.TakeMail(), 0x80026664);
    EXPECT_EQ(t.dsp.TakeMail(), std::nullopt);
    EXPECT_TRUE(t.dsp.IsHalted());
    EXPECT_EQ(t.g_dsp.pc, 0x001E);
    // Both loops must have removed their entries from the stacks.
    EXPECT_THAT(t.g_dsp.stack_ptr, Each(0));

    // This is a reference and follows the register, so the old state has to be copied before time
    // advances.
    const u32& causes = t.system.GetProcessorInterface().m_interrupt_cause;
    const u32 before = causes;
    t.system.GetCoreTiming().Advance();
    EXPECT_EQ(causes & ~before, HW::ProcessorInterfaceUnit::INTERRUPT_DSP);
  }
}

TEST_P(EveryDSPEngine, Filters)
{
  Load(FILTER_PROGRAM);
  std::mt19937 random(2);
  // Loud taps saturate, quiet ones don't, and with halves every other sum is a tie.
  for (const u16 tap_bits : {0xFFFF, 0x07FF, 0x4000})
  {
    // Samples lose one bit of loudness every 64 words, and the mask does the same for the taps.
    // With 0x4000 a tap is either 0 or one half, so a single sample of 3 gives 1.5 and rounds to
    // 2.
    for (u32 i = 0; i < FILTER_TAPS + FILTER_TAP_COUNT; ++i)
      g_dsp.dram[i] = i < FILTER_TAPS ? u16(s16(random()) >> i / 64) : u16(random() & tap_bits);
    RunToHalt();

    for (u32 i = 0; i < FILTER_OUTPUT_COUNT; ++i)
    {
      s64 sum = 0;
      // The reference reads the samples and taps after the run, so it relies on the program
      // leaving them untouched.
      for (u32 k = 0; k < FILTER_TAP_COUNT; ++k)
        sum += s16(g_dsp.dram[i + k]) * s16(g_dsp.dram[FILTER_TAPS + k]);
      ASSERT_EQ(g_dsp.dram[FILTER_OUTPUT + i], ToSample(sum)) << tap_bits << ' ' << i;
    }
  }
}

TEST_P(EveryDSPEngine, MixesALoopedADPCMVoiceWithAPCMVoice)
{
  constexpr int LENGTH = 140, ADPCM_VOLUME = 0x7000, PCM_VOLUME = 0x5123;
  // These 56 samples make four frames or 32 bytes, so the last half byte is number 0x3F, the end
  // address in the program. The length of 140 goes round the voice two and a half times.
  std::vector<int> sine(56);
  for (std::size_t i = 0; i < sine.size(); ++i)
    sine[i] = int(20000 * std::sin(double(i) * std::numbers::pi / 14));
  const EncodedVoice voice(sine);
  WriteAuxiliaryRAM(0, voice.bytes);
  std::vector<u8> pcm(2 * LENGTH);
  std::ranges::generate(pcm, std::mt19937(3));
  WriteAuxiliaryRAM(0x20000, pcm);

  // The first loop decodes the ADPCM voice into the data RAM. At its end the accelerator raises an
  // exception that enters at address 6, which is why four filler words follow the first jump;
  // `rewind` then restores the header and clears the history for the next round. The second loop
  // reads 16-bit samples, whose addresses count words: 0x10000 stands for byte 0x20000. `mul'ln`
  // fetches the next one through AR2 while it multiplies, and AR2 stays on the register because
  // IX2 is 0. The mix goes to main RAM at the end.
  Load(Assemble(fmt::format(R"(
      jmp start; cw 0; cw 0; cw 0; cw 0
      call rewind; rti
    rewind:
      si PRED_SCALE, {header}; si YN1, 0; si YN2, 0; ret

    start:
      set40; sbset 3
      si COEF_A1_1, {c1}; si COEF_A2_1, {c2}
      si FORMAT, 0; si ACSAL, 2; si ACCAL, 2; si ACEAL, 0x3F; call rewind
      bloopi {length}, decoded
        lr AX0.L, ACDSAMP
        decoded: srri AR0, AX0.L

      si FORMAT, 0x0A; si GAIN, 0x0800; si PRED_SCALE, 0; si ACCAH, 1; si ACCAL, 0; si ACEAH, 2
      lri AR0, 0; lri AR1, 0x200; lri AR2, ACDSAMP; lri AX0.H, {adpcm}; lri AX1.H, {pcm}
      bloopi {length}, mixed
        lrri AX0.L, AR0
        mul'ln AX0.L, AX0.H : AX1.L, AR2
        madd AX1.L, AX1.H
        movpz ACC0
        mixed: srri AR1, AC0.M

      si DSMAL, 0x4000; si DSPA, 0x200; si DSCR, 1; si DSBL, {bytes}
      halt)",
                            fmt::arg("header", voice.bytes[0]), fmt::arg("c1", voice.C1),
                            fmt::arg("c2", voice.C2), fmt::arg("length", LENGTH),
                            fmt::arg("bytes", 2 * LENGTH), fmt::arg("adpcm", ADPCM_VOLUME),
                            fmt::arg("pcm", PCM_VOLUME))));
  RunToHalt();

  for (int i = 0; i < LENGTH; ++i)
  {
    const int first = voice.decoded[i % sine.size()];
    const int second = s16(pcm[2 * i] << 8 | pcm[2 * i + 1]);
    // This compares with the original sine, which shows that the voice was really decoded. The
    // next check is exact but relies on the encoder's own idea of the decoded samples.
    ASSERT_NEAR(s16(g_dsp.dram[i]), sine[i % sine.size()], 600) << i;
    ASSERT_EQ(ReadMainRAM(0x4000 + 2 * i), ToSample(first * ADPCM_VOLUME + second * PCM_VOLUME))
        << i;
  }
}

TEST_P(EveryDSPEngine, FindsItsWayThroughSmallPrograms)
{
  // The routine adds 3 to ACC0 on each call, so two calls make 6. `SetROMs` wants a full ROM, and
  // the zeros that fill it are `nop`.
  std::vector<u16> rom = Assemble("bloopi 3, last; last: inc ACC0; ret", IROM_START);
  rom.resize(IROM_SIZE);
  // 77 is 0x4D. Read at 0x1800 and at 0x1000 it has to appear in both halves of the result
  // 0x4D004D.
  std::array<u16, COEF_SIZE> coefficients = {77};
  dsp.SetROMs(std::span<const u16, IROM_SIZE>(rom), coefficients);
  // These three words replace the code right behind the DMA that fetches them. A result of 1 would
  // mean that the old instruction still ran.
  WriteMainRAM(0x3000, Assemble("lri AC0.L, 2; halt"));

  // The first raw read ends its stream, and each raw write is an exception too.
  const std::string handlers = R"(jmp start; inc ACC0; rti; incm AC0.M; rti
                                  start: lri AR0, ACDRAW; si FORMAT, 2; )";
  const struct
  {
    const char* what;
    std::string code;
    s64 result;  // AC0
    // A branch out of a loop and a halt inside a subroutine leave their entry on the call stack.
    u8 calls_left = 0;
  } cases[] = {
      {"new code right behind its DMA",
       "si DSMAL, 0x3000; si DSPA, old; si DSCR, 2; si DSBL, 6; old: lri AC0.L, 1; halt", 2},
      {"a call into the ROM", "call 0x8000; lri AR1, 0x8000; callr AR1; halt", 6},
      {"the mirror of the coefficients", "lr AC0.L, 0x1800; lri AR0, 0x1000; lrr AC0.M, AR0; halt",
       0x4D004D},
      {"a loop hidden by data", "jmp 3; cw 0x0080; loopi 5; inc ACC0; halt", 5},
      {"two words at a loop's end", "bloopi 3, last; inc ACC0; last: addi AC0.M, 1; halt", 0x30003},
      {"a branch at a loop's end", "bloopi 3, last; inc ACC0; last: jz 0x100; halt", 3},
      {"a branch out of a loop's end", "bloopi 3, last; inc ACC0; last: jnz out; nop; out: halt", 1,
       1},
      {"a call in a loop", "bloopi 2, last; call 0x8000; last: nop; halt", 6},
      {"counts of 0",
       "loopi 0; addi AC0.M, 1; bloop AR0, last; inc ACC0; last: addi AC0.M, 1; "
       "loop AR0; cw 0x0020; inc ACC0; halt",
       1},
      {"a count from a stack", "lri ST1, 300; loop ST1; inc ACC0; halt", 300},
      {"a loop's end without its loop", "jmp last; loopi 5; last: inc ACC0; halt", 1},
      {"a halt in a subroutine", "call stop; inc ACC0; stop: halt", 0, 1},
      {"a jump to a register", "lri AR1, out; jmpr AR1; inc ACC0; out: halt", 0},
      {"jumps between blocks",
       "lri AC1.L, 50; a: inc ACC0; jmp b; c: jmp a; b: dec ACC1; jnz c; halt", 50},
      {"an exception at a loop's end", handlers + "sbset 3; loopi 4; lrr AX0.L, AR0; halt", 4},
      {"an exception amid a block", handlers + "sbset 3; lr AX0.L, ACDRAW; lsl16 ACC0; halt",
       0x10000},
      {"an exception that is not enabled", handlers + "lrr AX0.L, AR0; sbset 3; nop; halt", 0},
      {"a raw write", handlers + "si ACCAH, 0x8000; sbset 3; si ACDRAW, 1; halt", 0x10000},
      {"accesses that only look like the hardware's",
       "si ACIN, 5; lri AR0, 0x1FDF; srr AR0, AR0; lri AR0, 0xEFDF; lrr AC0.M, AR0; lr AC0.L, "
       "0xF0DF; halt",
       5},
  };
  for (const auto& c : cases)
  {
    for (const u32 cycles_at_a_time : {100000, 1})
    {
      SCOPED_TRACE(fmt::format("{}, {} at a time", c.what, cycles_at_a_time));
      // The cases count on cleared registers: AR0, for example, has to be 0 for the loops that
      // must not run at all.
      dsp.Reset();
      Load(Assemble(c.code));
      RunToHalt(cycles_at_a_time);
      EXPECT_EQ(g_dsp.AccLong(0), c.result);
      EXPECT_EQ(g_dsp.stack_ptr[CALL_STACK], c.calls_left);
      // A halted DSP stays on its `halt`. Finding the word there shows that the program ended
      // where it should, also with an entry left on the stack.
      EXPECT_EQ(g_dsp.iram[g_dsp.pc], Assemble("halt")[0]);
    }
  }
}

TEST_P(EveryDSPEngine, SurvivesRandomWords)
{
  std::mt19937 random(4);
  for (int program = 0; program < 6; ++program)
  {
    // Chance alone would hardly ever reach the hardware.
    std::vector<u16> words(IRAM_SIZE);
    // One word in twelve becomes an `si` to one of 24 hardware addresses from DSCR on, with the
    // following word as its value. Half of the others are shifted below 0x1000, where jumps, loops
    // and `halt` lie.
    for (u16& word : words)
      word = u16(random() % 12 == 0 ? 0x1600 | (DSCR + random() % 24)
                                    : random() >> 16 >> random() % 2 * 4);
    dsp.Reset();
    Load(words);
    for (int start = 0; start < 300; ++start)
    {
      // Every fiftieth start lies at 0xFFF0, far outside the loaded code. Registers, stacks and
      // memory carry over from one start to the next, so later ones begin in ever stranger states.
      dsp.StartAt(u16(start % 50 == 0 ? 0xFFF0 : random() % IRAM_SIZE));
      dsp.Run(100);
    }
  }
  // Random transfers may well name bad main RAM addresses, so alerts about pointers are accepted
  // and any other fails the test.
  for (const std::string& alert : Common::SplitString(TakeAlerts(), '\n'))
    EXPECT_TRUE(alert.empty() || alert.find("Pointer") != std::string::npos) << alert;
}
