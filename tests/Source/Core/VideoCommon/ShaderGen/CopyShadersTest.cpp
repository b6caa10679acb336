/*
 * Checks, without compiling a shader, how copy parameters are reduced to a uid and how many
 * compute groups a decoding needs.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/EfbCopyToVramShaders.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
TEST(EfbCopyToVramUid, KeepsOfFilterAndGammaOnlyWhatChangesTheText)
{
  const auto uid = [](float gamma, CopyFilterCoefficients weights)
  { return GetEfbCopyToVramShaderUid(EFBCopyFormat::A8, false, true, false, gamma, weights); };
  EXPECT_EQ(uid(1.0f, {0, 64, 0}), uid(1.0f, {0, 127, 0}));
  // Any gamma but 1 counts alike, even a NaN, and so do weights that use a neighbouring row.
  EXPECT_EQ(uid(0.5f, {21, 22, 21}), uid(NAN, {0, 63, 1}));
  // These weights add up to 128, which must raise the overflow flag.
  EXPECT_EQ(fmt::format("{}", uid(NAN, {1, 127, 0})),
            "dst_format: A8 (7), efb_has_alpha: 0, is_depth_copy: 0, is_intensity: 1, "
            "scale_by_half: 0, all_copy_filter_coefs_needed: 1, copy_filter_can_overflow: 1, "
            "apply_gamma: 1");
}

TEST(EfbCopyToVramUid, WidensColourFormatsWhenTrueColourIsForced)
{
  using enum EFBCopyFormat;
  // The settings are global, so they are reset at the end.
  g_active_video_settings.force_true_color = true;
  for (const auto& [asked, kept] : {std::pair{RGB565, XFB}, {RGB5A3, RGBA8}, {RA4, RA4}})
    EXPECT_EQ(GetEfbCopyToVramShaderUid(asked, false, false, false, 1.0f, {}).dst_format, kept);
  g_active_video_settings = {};
}

TEST(DecodingDispatch, CoversTheTexture)
{
  // Four CMPR blocks of 8 by 8 are counted in a single row. Below, a width of 20 is rounded up to
  // three groups.
  EXPECT_EQ(GetDecodingDispatchGroups(*GetTextureDecodingShaderInfo(TextureFormat::CMPR), 16, 16),
            std::pair(4u, 1u));
  EXPECT_EQ(GetDecodingDispatchGroups(*GetTextureDecodingShaderInfo(TextureFormat::IA8), 20, 4),
            std::pair(3u, 1u));
}
}  // namespace
