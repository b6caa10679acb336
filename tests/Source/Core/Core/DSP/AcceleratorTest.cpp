/*
 * Checks the DSP accelerator through its registers: each test sets up addresses, format,
 * coefficients and history, then reads samples one by one and compares them with values worked out
 * by hand. Reads have side effects, moving the current address and updating the history, so the
 * order of writes and reads matters.
 */
#include <cmath>

#include "Core/DSP/HwRegisters.h"
#include "Source/Core/Core/DSP/TestDSP.h"

using namespace DSP;
using testing::ElementsAre;

namespace
{
class DSPAccelerator : public testing::Test, public TestDSP
{
protected:
  using Settings = std::vector<std::pair<int, int>>;

  void Set(const Settings& settings)
  {
    for (const auto& [index, value] : settings)
      Write(HwAddress(u8(index)), u16(value));
  }

  std::vector<s16> Take(std::size_t count, HwRegister from = ACDSAMP)
  {
    std::vector<s16> samples(count);
    std::ranges::generate(samples, [&] { return Read(HwAddress(from)); });
    return samples;
  }
};
}  // namespace

TEST_F(DSPAccelerator, RingsLikeATwoPolePredictor)
{
  // The coefficients are in units of 1/2048, giving y = 1.875 * YN1 - YN2, the recurrence of a
  // sine whose step has the cosine 15/16. YN1 and YN2 are that sine at steps -1 and -2.
  Set({{COEF_A1_0, 0x0F00},
       {COEF_A1_0 + 1, 0xF800},
       {YN1, -3480},
       {YN2, -6525},
       {ACCAL, 2},
       {ACEAL, 0xFFF}});
  int n = 0;
  for (const s16 sample : Take(140))
    EXPECT_NEAR(sample, 10000 * std::sin(n++ * std::acos(15.0 / 16)), 8) << n;
}

TEST_F(DSPAccelerator, IsSilentFromTheEndOfAStreamUntilYN2IsWritten)
{
  WriteAuxiliaryRAM(0, std::to_array<u8>({0x14, 0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0xDE}));
  Set({{ACSAL, 2},
       {ACCAL, 2},
       {ACEAL, 0x0F},
       {PRED_SCALE, 0x14},
       {COEF_A1_0 + 2, 0x0800},
       {COEF_A1_0 + 3, 0xFC00},
       {YN1, 100},
       {YN2, -50}});
  // The first nibble is 1 and the scale 16: 100 + 25 + 16 = 141. Then 141 - 50 + 32 = 123. The 14
  // nibbles from 2 to 0xF are followed by silence.
  EXPECT_THAT(Take(16), ElementsAre(141, 123, 101, 104, 134, 178, 223, 6, -217, -316, -287, -193,
                                    -97, -32, 0, 0));

  Set({{PRED_SCALE, 0x14}, {YN1, 100}});
  EXPECT_THAT(Take(1), ElementsAre(0));
  Set({{YN2, -50}});
  // The silent reads didn't move the address, so the stream starts again from nibble 2.
  EXPECT_THAT(Take(2), ElementsAre(141, 123));
}

TEST_F(DSPAccelerator, ReadsEachFormat)
{
  WriteAuxiliaryRAM(0, std::to_array<u8>({0xF0, 0x00, 0x81, 0x23, 0, 0, 0, 0x45, 0x02, 0x67}));
  const struct
  {
    const char* what;
    Settings settings;
    std::vector<s16> samples;
    // ACCAL after the last sample; it shows how far the reads moved, or where they looped to.
    u16 current;
    HwRegister from = ACDSAMP;
  } cases[] = {
      {"PCM is signed", {{FORMAT, 0x0A}, {GAIN, 0x0400}}, {s16(0xF800)}, 1},
      {"bytes are not", {{FORMAT, 0x19}, {GAIN, 1}}, {0xF0, 0, 0x81}, 3},
      {"the input in place", {{FORMAT, 0x24}, {GAIN, 0x4000}, {ACIN, 0x4000}}, {0x1000, 0x1000}, 0},
      {"the input, filtered",
       {{FORMAT, 0x0C}, {GAIN, 0x0800}, {ACIN, 8}, {COEF_A1_0, 0x0400}},
       {8, 12, 14},
       3},
      {"PCM wraps",
       {{FORMAT, 0x14}, {GAIN, 0x8000}, {ACIN, 0x8000}, {COEF_A1_0, 0x8000}, {YN1, 0x8000}},
       {0},
       0},
      {"ADPCM clamps", {{ACCAL, 4}, {PRED_SCALE, 12}}, {-0x7FFF, 0x1000}, 6},
      {"its sum wraps",
       {{ACCAL, 2}, {COEF_A1_0, 0x8000}, {COEF_A1_0 + 1, 0x8000}, {YN1, 0x8000}, {YN2, 0x8000}},
       {-0x7FFF},
       3},
      {"a frame's header", {{ACCAL, 0xF}}, {5, 6 << 2}, 0x13},
      {"an end on a header", {{ACCAL, 0xF}, {ACSAL, 4}, {ACEAL, 0x10}}, {5, 1}, 6},
      {"an end within a header", {{ACCAL, 0xF}, {ACSAL, 4}, {ACEAL, 0x11}}, {5, -8}, 5},
      {"raw nibbles loop", {{ACCAL, 5}, {ACSAL, 4}, {ACEAL, 6}}, {1, 2, 8}, 5, ACDRAW},
      {"an invalid size", {{FORMAT, 3}, {ACCAL, 7}}, {0}, 4, ACDRAW},
  };
  for (const auto& c : cases)
  {
    dsp.GetCore().Reset();
    // Keeps the end out of reach unless a case sets its own. The reset leaves the auxiliary RAM as
    // it was written above.
    Set({{ACEAL, 0xFFF}});
    Set(c.settings);
    EXPECT_EQ(Take(c.samples.size(), c.from), c.samples) << c.what;
    EXPECT_EQ(Read(HwAddress(ACCAL)), c.current) << c.what;
  }
}

TEST_F(DSPAccelerator, WritesRawWordsOnlyWithTheHighBit)
{
  // The first word is ignored and doesn't move the address. The second goes to word 0x10, which is
  // byte 0x20 when read back below.
  Set({{FORMAT, 1}, {ACCAL, 0x10}, {ACDRAW, 0x1111}, {ACCAH, 0xFF00}, {ACDRAW, 0x1234}});
  EXPECT_EQ(Read(HwAddress(ACCAH)), 0xBF00);
  EXPECT_EQ(Read(HwAddress(ACCAL)), 0x11);
  Set({{ACCAH, 0}, {ACCAL, 0x20}});
  EXPECT_THAT(Take(3, ACDRAW), ElementsAre(0x12, 0x34, 0));
}
