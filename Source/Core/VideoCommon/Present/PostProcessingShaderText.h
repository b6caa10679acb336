#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "Common/Types.h"
#include "VideoCommon/Present/PostProcessingShaderConfig.h"

/// The part of the uniform block that every post-processing shader has. Sizes come as width and
/// height, and then their reciprocals.
struct PostProcessingUniforms
{
  std::array<float, 4> resolution;         // of the source texture
  std::array<float, 4> target_resolution;  // of the framebuffer
  std::array<float, 4> window_resolution;  // of the picture in the window
  std::array<s32, 2> stereo_views{};
  std::array<s32, 2> padding{};
  std::array<float, 4> src_rect;  // left, top, width, height, as texture coordinates
  s32 src_layer;
  u32 time;  // milliseconds
  s32 graphics_api;
  s32 intermediary_buffer;
  s32 resampling_method;
  s32 correct_color_space;
  s32 game_color_space;
  s32 correct_gamma;
  float game_gamma;
  s32 sdr_display_gamma_sRGB;
  float sdr_display_custom_gamma;
  s32 linear_space_output;
  s32 hdr_output;
  float hdr_paper_white_nits;
  float hdr_sdr_white_nits;
};
static_assert(sizeof(PostProcessingUniforms) == 140);

/// Each option has a slot after those. Slots are aligned, since a vector is.
constexpr std::size_t OPTION_SLOT_SIZE = 16;
constexpr std::size_t FIRST_OPTION_SLOT = 144;

constexpr std::size_t GetUniformBlockSize(std::size_t option_count)
{
  return option_count == 0 ? sizeof(PostProcessingUniforms)
                           : FIRST_OPTION_SLOT + OPTION_SLOT_SIZE * option_count;
}

std::string MakeUniformBlock(const PostProcessingOptions& options);
/// All that stands before the text of a shader file. Users' shaders rely on every name in it.
std::string MakePixelHeader(const PostProcessingOptions& options);
/// Follows the uniform block. Three vertices make a triangle that covers the viewport.
std::string MakePostProcessingVertexBody();
