/*
 * Reduces the video settings and the abilities of the backend to the flags that shader texts
 * depend on. FromActiveConfig passes the global settings to FromSettings, which takes the
 * abilities from g_backend_info. Several settings count only where they can have an effect, so
 * that they don't split the shaders into needless variants.
 */
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

HostShaderFlags HostShaderFlags::FromActiveConfig()
{
  return FromSettings(g_active_video_settings);
}

// A setting that is read here also stands in `HOST_FLAG_SETTINGS` of VideoSettings.cpp.
HostShaderFlags HostShaderFlags::FromSettings(const VideoSettings& settings)
{
  const VideoBackendInfo& backend = g_backend_info;
  // One sample per pixel is no multisampling: 1 gives false, 4 gives true.
  const bool multisampled = settings.multisamples > 1;
  const bool stereo = settings.stereo_mode != StereoMode::Off;
  const bool upscaled = settings.internal_resolution != 1;
  // Whether a texture can have another size or more layers than the guest believes.
  const bool has_custom_sizes =
      settings.hires_textures || (settings.efb_scaled_copy && upscaled) || stereo;

  // The names must follow the order of the fields, and a flag left out would stay false.
  // sample_rate_shading needs ssaa, more than one sample and a backend that can do it, while
  // has_sample_shading tells of the backend alone. manual_sampling_custom_sizes is set only
  // together with manual_texture_sampling.
  return {
      .multisampled = multisampled,
      .sample_rate_shading = multisampled && settings.ssaa && backend.supports_sample_shading,
      .stereo = stereo,
      .wireframe = settings.wireframe,
      .per_pixel_lighting = settings.per_pixel_lighting,
      .vertex_rounding = settings.vertex_rounding && upscaled,
      .fast_depth = settings.fast_depth_calc,
      .bounding_box = settings.bounding_box_enabled,
      .has_dual_source_blend = backend.supports_dual_source_blend,
      .has_geometry_shaders = backend.supports_geometry_shaders,
      .has_early_z = backend.supports_early_z,
      .has_bounding_box = backend.supports_bounding_box,
      .has_gs_instancing = backend.supports_gs_instancing,
      .has_clip_control = backend.supports_clip_control,
      .has_sample_shading = backend.supports_sample_shading,
      .has_fragment_atomics = backend.supports_fragment_atomics,
      .has_depth_clamp = backend.supports_depth_clamp,
      .has_depth_range_reverse = backend.supports_reversed_depth_range,
      .has_bitfield_ops = backend.supports_bitfield_ops,
      .has_dynamic_sampler_indexing = backend.supports_dynamic_sampler_indexing,
      .has_framebuffer_fetch = backend.supports_framebuffer_fetch,
      .has_logic_op = backend.supports_logic_op,
      .has_texel_buffers = backend.supports_texel_buffers,
      .validation_layer = settings.backend_validation,
      .manual_texture_sampling = !settings.fast_texture_sampling,
      .manual_sampling_custom_sizes = !settings.fast_texture_sampling && has_custom_sizes,
      .has_sampler_lod_bias = backend.supports_sampler_lod_bias,
      .has_dynamic_vertex_loader = backend.supports_dynamic_vertex_loader,
      .vs_line_point_expand = settings.ExpandsLinesAndPointsInVertexShader(),
      .has_fs_layer_read = backend.supports_fs_layer_read,
  };
}
