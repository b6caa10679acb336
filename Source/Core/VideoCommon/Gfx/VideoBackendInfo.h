#pragma once

#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"

/// What the running backend can do. It writes the fields that it knows of while it starts.
struct VideoBackendInfo
{
  APIType api_type = APIType::NoHostAPI;
  std::vector<std::string> adapters;
  std::vector<u32> aa_modes;  // sample counts
  std::string adapter_name;
  u32 max_texture_size = 16384;

  bool uses_lower_left_origin = false;   // rows of a framebuffer count from the bottom
  bool explicit_quad_buffering = false;  // it selects the left and right back buffers itself
  bool supports_exclusive_fullscreen = false;
  bool supports_dual_source_blend = false;
  bool supports_primitive_restart = false;
  bool supports_geometry_shaders = false;
  bool supports_compute_shaders = false;
  bool supports_early_z = false;
  bool supports_binding_layout = false;
  bool supports_bounding_box = false;
  bool supports_gs_instancing = false;
  bool supports_texel_buffers = false;  // and with them the conversion of palettes
  bool supports_clip_control = false;
  bool supports_sample_shading = false;
  bool supports_fragment_atomics = false;
  bool supports_depth_clamp = false;
  bool supports_reversed_depth_range =
      false;  // without it, the host holds 1 minus the emulated depth
  bool supports_logic_op = false;
  bool supports_gpu_texture_decoding = false;
  bool supports_s3tc = false;
  bool supports_bitfield_ops = false;
  bool supports_dynamic_sampler_indexing = false;
  bool supports_bptc = false;
  bool supports_framebuffer_fetch = false;
  bool supports_background_compiling = false;
  bool supports_large_points = false;
  bool supports_partial_depth_copies = false;
  bool supports_depth_readback = false;
  bool supports_shader_binaries = false;
  bool supports_pipeline_cache_data = false;
  bool supports_coarse_derivatives = false;
  bool supports_texture_query_levels = false;
  bool supports_sampler_lod_bias = false;
  bool supports_object_names = false;
  bool supports_partial_multisample_resolve = false;
  bool supports_dynamic_vertex_loader = false;  // the vertex shader can fetch vertices itself
  bool supports_vs_line_point_expand = false;
  bool supports_fs_layer_read = true;
  bool supports_unrestricted_depth_range = false;
};

inline VideoBackendInfo& g_backend_info = *new VideoBackendInfo;
