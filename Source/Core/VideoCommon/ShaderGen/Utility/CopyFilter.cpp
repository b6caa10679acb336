/*
 * Derives the copy filter's weights from the registers and writes the shader text that applies
 * them to EFB pixels. The steps run in a fixed order: weighted sum, shift, nine-bit wrap, clamp,
 * gamma, YUV. The surrounding shader has to declare `filter_coefficients`, and where those steps
 * are on, `gamma_rcp` and the YUV constants.
 */
#include "VideoCommon/ShaderGen/Utility/CopyFilter.h"

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

CopyFilterCoefficients CopyFilterCoefficients::FromBP(const BPMemory& bp)
{
  const std::array<u8, 7> c = bp.copy_filter.Coefficients();
  // Weights of 8, 8, 10, 12, 10, 8, 8 become 16, 32 and 16. With the filter off the middle row
  // gets all 64.
  const u32 upper = c[0] + c[1], middle = c[2] + c[3] + c[4], lower = c[5] + c[6];
  // Games fade with the sum of the weights, so that stays.
  if (GraphicsSettings::DisableCopyFilter.Get())
    return {0, upper + middle + lower, 0};
  return {upper, middle, lower};
}

void WriteEFBSampleResult(ShaderCode& out, bool depth)
{
  if (!depth)
  {
    out.Append("  return uint4(tex_sample * 255.0);\n}\n");
    return;
  }
  if (!g_backend_info.supports_reversed_depth_range)
    out.Append("  tex_sample.x = 1.0 - tex_sample.x;\n");
  // Splits 24 bits into bytes: 0.5 becomes 0x800000, returned as 128, 0, 0, 255.
  out.Append(R"(  uint depth = uint(tex_sample.x * 16777216.0);
  return uint4((depth >> 16) & 255u, (depth >> 8) & 255u, depth & 255u, 255u);
}
)");
}

void WriteCopyFilter(ShaderCode& out, std::string_view sample, const CopyFilterSteps& steps)
{
  if (steps.adjacent_rows)
  {
    out.Write(R"(  uint4 prev_row = {0}, -1.0f);
  uint4 current_row = {0}, 0.0f);
  uint4 next_row = {0}, 1.0f);
  uint3 combined_rows = prev_row.rgb * filter_coefficients[0] +
                        current_row.rgb * filter_coefficients[1] +
                        next_row.rgb * filter_coefficients[2];
)",
              sample);
  }
  else
  {
    out.Write(R"(  uint4 current_row = {}, 0.0f);
  uint3 combined_rows = current_row.rgb * filter_coefficients[1];
)",
              sample);
  }

  out.Write(R"(  // Shift right by 6 to divide by 64, as filter coefficients
  // that sum to 64 result in no change in brightness
  uint4 texcol_raw = uint4(combined_rows.rgb >> 6, {});
)",
            steps.has_alpha ? "current_row.a" : "255");
  // Has to precede the clamp: with weights adding up to 160, white gives 255 * 160 >> 6 = 637,
  // which wraps to 125.
  if (steps.can_overflow)
    out.Append("  texcol_raw &= 0x1ffu;\n");
  out.Append("  texcol_raw = min(texcol_raw, uint4(255, 255, 255, 255));\n");

  if (steps.gamma)
  {
    out.Append(R"(  texcol_raw = uint4(round(pow(abs(float4(texcol_raw) / 255.0),
                     float4(gamma_rcp, gamma_rcp, gamma_rcp, 1.0)) * 255.0));
)");
  }
  if (steps.intensity)
  {
    // The 256 scales the offset column like the rest: white gives 220 * 255 + 16 * 256 = 60196, so
    // Y is 235.
    out.Append(R"(  float4 rgb_and_offset = float4(texcol_raw.rgb, 256);
  uint3 yuv = uint3(dot(y_const, rgb_and_offset), dot(u_const, rgb_and_offset),
                    dot(v_const, rgb_and_offset));
  // Halves round up.
  texcol_raw.rgb = (yuv >> 8) + ((yuv >> 7) & 1u);
)");
  }
}
