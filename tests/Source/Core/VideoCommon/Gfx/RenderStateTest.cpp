/*
 * Checks how register words are turned into the packed states for blending, sampling, culling and
 * depth. Each test fills a zeroed BPMemory, or a state word directly, and compares the packed
 * result as one number, so a change in any of its bits shows. The last test covers the replacement
 * of logic operations by blending.
 */
#include "VideoCommon/Gfx/RenderState.h"

#include <gtest/gtest.h>

#include "VideoCommon/Registers/BPMemory.h"

TEST(RenderState, FollowsTheBlendRegisters)
{
  constexpr u32 RGB8 = 0, RGBA6 = 1, ALWAYS = 0x3F0000, CONSTANT = 0x100;
  // The two xor rows differ only in bit 0 of blend_mode, which enables blending; with it set, the
  // logic operation vanishes from the word.
  struct
  {
    const char* name;
    u32 blend_mode, pixel_format, constant_alpha, alpha_test, word;
  } const cases[] = {
      {"off", 0x0018, RGBA6, 0, ALWAYS, 0x000098},
      {"no alpha in the target", 0x07D9, RGB8, 0, ALWAYS, 0x004189},
      {"colour factors become alpha factors", 0x0359, RGBA6, 0, ALWAYS, 0x0F1A99},
      {"constant alpha", 0x04B9, RGBA6, CONSTANT, ALWAYS, 0x022599},
      {"subtract", 0x0819, RGBA6, 0, ALWAYS, 0x0249F9},
      {"subtract with constant alpha", 0x0819, RGBA6, CONSTANT, ALWAYS, 0x0209B9},
      {"xor", 0x601A, RGBA6, 0, ALWAYS, 0x60009A},
      {"blending wins over xor", 0x601B, RGBA6, 0, ALWAYS, 0x000099},
      {"no-op writes the constant alpha only", 0x501A, RGBA6, CONSTANT, ALWAYS, 0x000190},
      {"an alpha test that never passes", 0x04B9, RGBA6, 0, 0x380000, 0x004181},
  };
  for (const auto& c : cases)
  {
    BPMemory bp{};
    bp.SetWord(0x41, c.blend_mode);
    bp.SetWord(0x42, c.constant_alpha);
    bp.SetWord(0x43, c.pixel_format);
    bp.SetWord(0xF3, c.alpha_test);
    EXPECT_EQ(BlendingState::GenerateFromBP(bp).hex, c.word) << c.name;
  }
}

TEST(RenderState, FollowsTheTextureModes)
{
  // In the third row mode1 asks for levels from 0xC8 to 0x64. The lower bound is cut to the upper
  // one, so both end up as 0x64.
  struct
  {
    const char* name;
    u32 mode0, mode1;
    u64 words;
  } const cases[] = {
      {"no levels: no bias and no range", 0x01FE19, 0x8010, 0x0000'0000004A},
      {"all of it", 0x31FFC6, 0x8010, 0x8010'05FFF8B5},
      {"the least level is at most the greatest", 0x000020, 0x64C8, 0x6464'00000000},
      {"invalid wrap and anisotropy", 0x18000F, 0, 0},
  };
  for (const auto& c : cases)
  {
    BPMemory bp{};
    // Registers 0xA1 and 0xA5 belong to texture unit 5, the index passed to GenerateFromBP().
    bp.SetWord(0xA1, c.mode0);
    bp.SetWord(0xA5, c.mode1);
    EXPECT_EQ(SamplerState::GenerateFromBP(bp, 5).GetKey(), c.words) << c.name;
  }
}

TEST(RenderState, FollowsTheCullAndDepthModes)
{
  BPMemory bp{};
  bp.SetWord(0x00, 0x8000);
  bp.SetWord(0x40, 0x17);
  EXPECT_EQ(RasterizationState::GenerateFromBP(bp, PrimitiveKind::TriangleStrip).hex, 0x1Au);
  EXPECT_EQ(RasterizationState::GenerateFromBP(bp, PrimitiveKind::Lines).hex, 0x08u);
  EXPECT_EQ(DepthState::GenerateFromBP(bp).hex, 0x0Fu);
}

TEST(RenderState, ApproximatesLogicOperations)
{
  struct
  {
    LogicOp logic_op;
    bool exact, needs_output;
    u32 word;
  } const cases[] = {
      {LogicOp::Copy, true, false, 0x300000},
      {LogicOp::Invert, true, true, 0xA61801},
      {LogicOp::AndInverted, false, false, 0x445121},
  };
  for (const auto& c : cases)
  {
    BlendingState state{0x82};
    state.logic_op = c.logic_op;
    // Both questions come before ApproximateLogicOp(), which rewrites the state in place.
    EXPECT_EQ(state.IsLogicOpApproximable(), c.exact);
    EXPECT_EQ(state.LogicOpNeedsShaderOutput(), c.needs_output);
    state.ApproximateLogicOp();
    // Copy merely loses the bits of 0x82, as a plain write does the same. AndInverted gets a blend
    // word too, although it is not exact.
    EXPECT_EQ(state.hex, c.word);
  }
}
