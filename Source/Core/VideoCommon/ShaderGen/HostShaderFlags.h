#pragma once

#include <bit>

#include "Common/Types.h"

struct VideoSettings;

/// All that a shader's text depends on beside its UID: settings, and what the backend can do.
/// The word is part of the names of the disk caches, so the bits keep their places.
struct HostShaderFlags
{
  static HostShaderFlags FromActiveConfig();
  static HostShaderFlags FromSettings(const VideoSettings& settings);
  static HostShaderFlags FromBits(u32 bits) { return std::bit_cast<HostShaderFlags>(bits); }
  u32 Bits() const { return std::bit_cast<u32>(*this); }

  bool operator==(const HostShaderFlags&) const = default;

  bool multisampled : 1 = false;
  bool sample_rate_shading : 1 = false;
  bool stereo : 1 = false;
  bool wireframe : 1 = false;
  bool per_pixel_lighting : 1 = false;
  bool vertex_rounding : 1 = false;
  bool fast_depth : 1 = false;
  bool bounding_box : 1 = false;
  bool has_dual_source_blend : 1 = false;
  bool has_geometry_shaders : 1 = false;
  bool has_early_z : 1 = false;
  bool has_bounding_box : 1 = false;
  bool has_gs_instancing : 1 = false;
  bool has_clip_control : 1 = false;
  bool has_sample_shading : 1 = false;
  bool has_fragment_atomics : 1 = false;
  bool has_depth_clamp : 1 = false;
  bool has_depth_range_reverse : 1 = false;
  bool has_bitfield_ops : 1 = false;
  bool has_dynamic_sampler_indexing : 1 = false;
  bool has_framebuffer_fetch : 1 = false;
  bool has_logic_op : 1 = false;
  bool has_texel_buffers : 1 = false;
  bool validation_layer : 1 = false;
  bool manual_texture_sampling : 1 = false;
  bool manual_sampling_custom_sizes : 1 = false;
  bool has_sampler_lod_bias : 1 = false;
  bool has_dynamic_vertex_loader : 1 = false;
  bool vs_line_point_expand : 1 = false;
  bool has_fs_layer_read : 1 = false;
  u32 unused : 2 = 0;
};
static_assert(sizeof(HostShaderFlags) == 4);
