/*
 * Builds registers from raw bit patterns and checks what their accessors make of them: printed
 * enums, the early verdict on the alpha test, fog floats, the logic op and coordinate formats. The
 * expected values are worked out by hand, except that the alpha test's verdict is found by trying
 * its outcomes.
 */
#include <limits>

#include <gtest/gtest.h>

#include "AlertRecorder.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"

TEST(NamedEnumFormatter, PrintsThreeForms)
{
  const auto forms = [](auto value) { return fmt::format("{0}|{0:u}|{0:n}|{0:s}", value); };
  EXPECT_EQ(forms(TevColorArg::Zero), "ZERO (15)|ZERO (15)|ZERO|0xfu /* ZERO */");
  EXPECT_EQ(forms(DepthMode{0xF}.func), "Always (7)|Always (7)|Always|0x7u /* Always */");
  // In a hole of the table, and past its end.
  EXPECT_EQ(forms(FogType(3)), "Invalid (3)|Invalid (3)|Invalid (3)|0x3u /* Invalid */");
  EXPECT_EQ(forms(TextureFormat::XFB), "Invalid (15)|Invalid (15)|Invalid (15)|0xfu /* Invalid */");
  EXPECT_EQ(fmt::format("{} {} {}", TextureFormat::CMPR, RasColorChan::AlphaBump,
                        VertexAttributeLocation::TexCoord0),
            "CMPR (14) Alpha bump (5) Tex Coord 0 (8)");
}

TEST(Registers, AlphaTestPrecheckAgreesWithTryingEveryOutcome)
{
  // The eight bits from bit 16 up hold two three-bit compare modes and, in the top two, the
  // operation, so 256 values reach every combination.
  for (u32 fields = 0; fields < 256; ++fields)
  {
    const AlphaTest test{fields << 16};
    const auto can_give = [](CompareMode mode, bool result)
    { return mode != (result ? CompareMode::Never : CompareMode::Always); };

    bool seen[2] = {};
    for (const bool a : {false, true})
    {
      for (const bool b : {false, true})
      {
        const bool by_operation[] = {a && b, a || b, a != b, a == b};
        if (can_give(test.compare0, a) && can_give(test.compare1, b))
          seen[by_operation[fields >> 6]] = true;
      }
    }
    using enum AlphaTestResult;
    // A result that was never seen is impossible, so without a false the verdict is Pass.
    EXPECT_EQ(test.Precheck(), !seen[false] ? Pass : !seen[true] ? Fail : Undetermined) << fields;
  }
}

TEST(Registers, FogParametersAreShortFloats)
{
  constexpr float infinity = std::numeric_limits<float>::infinity();
  // The low 20 bits are the top of a float: 0x3F800 << 12 is 0x3F800000, or 1, and 0xFC0200 keeps
  // 0xC0200, giving -2.5. If both are infinite or NaN, a decodes as 0 and c as an infinity.
  const struct
  {
    u32 a, c;
    float decoded_a, decoded_c;
  } cases[] = {
      {0x3F800, 0xFC0200, 1, -2.5f},  // the function and the projection fall off
      {0x7F800, 0x3F000, infinity, 0.5f}, {0x7F800, 0x7F800, 0, -infinity},
      {0x7F800, 0xFF800, 0, infinity},    {0xFFFFF, 0x7FFFF, 0, infinity},
  };
  for (const auto& c : cases)
  {
    const FogParams fog{c.a, 0, 0, {c.c}};
    EXPECT_EQ(fog.DecodeA(), c.decoded_a) << std::hex << c.a;
    EXPECT_EQ(fog.DecodeC(), c.decoded_c) << std::hex << c.c;
  }
}

TEST(Registers, BlendingAndTheNoOpOverruleTheLogicOp)
{
  // 0x3002 enables operation 3; 0x3000 lacks the enable bit, 0x3003 adds blending and 0x5002 asks
  // for the no-op.
  EXPECT_TRUE(BlendModeRegister{0x3002}.UsesLogicOp());
  for (const u32 word : {0x3000u, 0x3003u, 0x5002u})
    EXPECT_FALSE(BlendModeRegister{word}.UsesLogicOp()) << std::hex << word;
}

TEST(Registers, CoordinateFormatsRunThroughThreeWords)
{
  // Each format has nine bits. The fifth straddles two words: 0x5 from b and 0x14 << 4 from c make
  // 0x145. Bits 30 of a and 31 of b lie outside the formats and must not leak in.
  const AttributeGroup group{.a = 0x101 << 21 | 1u << 30,
                             .b = 0x012 | 0x123 << 9 | 0x034 << 18 | 0x5 << 27 | 1u << 31,
                             .c = 0x14 | 0x056 << 5 | 0x167 << 14 | 0x178u << 23};
  const u32 expected[] = {0x101, 0x012, 0x123, 0x034, 0x145, 0x056, 0x167, 0x178};
  for (u32 i = 0; i < 8; ++i)
    EXPECT_EQ(group.TexCoord(i).hex, expected[i]) << i;
}

TEST(Registers, ComponentFormatBeyondTheFieldAlerts)
{
  AlertRecorder alerts;
  EXPECT_EQ(VideoCommon::GetComponentFormatSize(ComponentFormat(7)), 4u);
  EXPECT_EQ(VideoCommon::GetComponentFormatSize(ComponentFormat(8)), 0u);
  EXPECT_EQ(alerts.Take(), "Unknown format 8\n");
}
