/*
 * Copies the configuration into the pending settings by way of a table that pairs a field with its
 * key. `HasConfigChanged` compares the configuration's version with the one noted by the last
 * `LoadFromConfig`, so a caller can skip the load while they agree. What is loaded has no effect
 * on the video code until one of the update methods makes it active.
 */
#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Draw/FreeLookRig.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Both the field and the setting are template arguments, so each pair becomes a plain function of
// one type and fits in a table.
template <auto field, const auto& setting>
void Key(VideoSettings& settings)
{
  // `settings.*field` is an lvalue, so `decltype` gives a reference type, which has to be stripped
  // before it can be cast to. The cast is there for pairs whose types differ, such as a number
  // kept as an enum.
  settings.*field = std::remove_reference_t<decltype(settings.*field)>(setting.Get());
}

// An entry writes its own field and no other, so their order doesn't matter. A field without an
// entry, such as `vsync`, `ssaa` or `shader_compiler_threads`, keeps through a load what the
// embedder has put there. A new setting with a key needs its line here, or the configuration never
// reaches it.
constexpr void (*KEYS[])(VideoSettings&) = {
    Key<&VideoSettings::adapter, GraphicsSettings::Adapter>,
    Key<&VideoSettings::backend_validation, GraphicsSettings::EnableValidationLayer>,
    Key<&VideoSettings::backend_multithreading, GraphicsSettings::BackendMultithreading>,
    Key<&VideoSettings::command_buffer_execute_interval,
        GraphicsSettings::CommandBufferExecuteInterval>,
    Key<&VideoSettings::hdr_output, GraphicsSettings::HDROutput>,
    Key<&VideoSettings::internal_resolution, GraphicsSettings::InternalResolution>,
    Key<&VideoSettings::multisamples, GraphicsSettings::MSAA>,
    Key<&VideoSettings::efb_scaled_copy, GraphicsSettings::EFBScaledCopy>,
    Key<&VideoSettings::defer_efb_copies, GraphicsSettings::DeferEFBCopies>,
    Key<&VideoSettings::perf_queries_enabled, GraphicsSettings::PerfQueriesEnable>,
    Key<&VideoSettings::bounding_box_enabled, GraphicsSettings::BBoxEnable>,
    Key<&VideoSettings::disable_fog, GraphicsSettings::DisableFog>,
    Key<&VideoSettings::fast_depth_calc, GraphicsSettings::FastDepthCalc>,
    Key<&VideoSettings::force_true_color, GraphicsSettings::ForceTrueColor>,
    Key<&VideoSettings::per_pixel_lighting, GraphicsSettings::EnablePixelLighting>,
    Key<&VideoSettings::vertex_rounding, GraphicsSettings::VertexRounding>,
    Key<&VideoSettings::prefer_vs_line_point_expand,
        GraphicsSettings::PreferVSForLinePointExpansion>,
    Key<&VideoSettings::cpu_cull, GraphicsSettings::CPUCull>,
    Key<&VideoSettings::missing_color_value, GraphicsSettings::MissingColorValue>,
    Key<&VideoSettings::shader_cache_enabled, GraphicsSettings::ShaderCache>,
    Key<&VideoSettings::shader_compilation_mode, GraphicsSettings::ShaderCompilationMode>,
    Key<&VideoSettings::force_texture_filtering, GraphicsSettings::ForceTextureFiltering>,
    Key<&VideoSettings::max_anisotropy, GraphicsSettings::MaxAnisotropy>,
    Key<&VideoSettings::safe_texture_cache_color_samples,
        GraphicsSettings::SafeTextureCacheColorSamples>,
    Key<&VideoSettings::arbitrary_mipmap_detection, GraphicsSettings::ArbitraryMipmapDetection>,
    Key<&VideoSettings::arbitrary_mipmap_detection_threshold,
        GraphicsSettings::ArbitraryMipmapDetectionThreshold>,
    Key<&VideoSettings::enable_gpu_texture_decoding, GraphicsSettings::EnableGPUTextureDecoding>,
    Key<&VideoSettings::dump_textures, GraphicsSettings::DumpTextures>,
    Key<&VideoSettings::dump_base_textures, GraphicsSettings::DumpBaseTextures>,
    Key<&VideoSettings::dump_mip_textures, GraphicsSettings::DumpMipTextures>,
    Key<&VideoSettings::hires_textures, GraphicsSettings::HiresTextures>,
    Key<&VideoSettings::cache_hires_textures, GraphicsSettings::CacheHiresTextures>,
    Key<&VideoSettings::stereo_mode, GraphicsSettings::StereoMode>,
    Key<&VideoSettings::stereo_efb_mono_depth, GraphicsSettings::StereoEFBMonoDepth>,
    Key<&VideoSettings::aspect_mode, GraphicsSettings::AspectRatio>,
    Key<&VideoSettings::suggested_aspect_mode, GraphicsSettings::SuggestedAspectRatio>,
    Key<&VideoSettings::widescreen_hack, GraphicsSettings::WidescreenHack>,
    Key<&VideoSettings::widescreen_heuristic_transition_threshold,
        GraphicsSettings::WidescreenHeuristicTransitionThreshold>,
    Key<&VideoSettings::widescreen_heuristic_aspect_ratio_slop,
        GraphicsSettings::WidescreenHeuristicAspectRatioSlop>,
    Key<&VideoSettings::widescreen_heuristic_standard_ratio,
        GraphicsSettings::WidescreenHeuristicStandardRatio>,
    Key<&VideoSettings::widescreen_heuristic_widescreen_ratio,
        GraphicsSettings::WidescreenHeuristicWidescreenRatio>,
    Key<&VideoSettings::graphics_mods_enabled, GraphicsSettings::EnableMods>,
    Key<&VideoSettings::tex_fmt_overlay_enable, GraphicsSettings::TexFmtOverlayEnable>,
    Key<&VideoSettings::tex_fmt_overlay_center, GraphicsSettings::TexFmtOverlayCenter>,
    Key<&VideoSettings::show_fps, GraphicsSettings::ShowFPS>,
    Key<&VideoSettings::show_frame_times, GraphicsSettings::ShowFTimes>,
    Key<&VideoSettings::show_vps, GraphicsSettings::ShowVPS>,
    Key<&VideoSettings::show_vblank_times, GraphicsSettings::ShowVTimes>,
    Key<&VideoSettings::show_graphs, GraphicsSettings::ShowGraphs>,
    Key<&VideoSettings::show_speed, GraphicsSettings::ShowSpeed>,
    Key<&VideoSettings::show_speed_colors, GraphicsSettings::ShowSpeedColors>,
    Key<&VideoSettings::show_internal_resolution, GraphicsSettings::ShowInternalResolution>,
    Key<&VideoSettings::perf_sample_window_ms, GraphicsSettings::PerfSampWindowMS>,
    Key<&VideoSettings::log_render_time_to_file, GraphicsSettings::LogRenderTimeToFile>,
    Key<&VideoSettings::overlay_stats, GraphicsSettings::OverlayStats>,
    Key<&VideoSettings::overlay_proj_stats, GraphicsSettings::OverlayProjStats>,
    Key<&VideoSettings::overlay_scissor_stats, GraphicsSettings::OverlayScissorStats>,
};

// Belongs to the values in `g_video_settings`, not to the active ones.
u64 s_loaded_version = 0;
}  // namespace

bool VideoSettings::HasConfigChanged()
{
  // A single number stands for the whole configuration, so this can't tell which key has changed,
  // and the answer to a change is to load them all.
  return Config::GetVersion() != s_loaded_version;
}

void VideoSettings::LoadFromConfig()
{
  // Noted before the values are read. If the version goes from 7 to 8 during the loop, 7 stays
  // here and the next `HasConfigChanged` asks for another load. Noted afterwards, 8 would hide a
  // change that the loop had already passed.
  s_loaded_version = Config::GetVersion();
  // This also overwrites what `SanitizeChoices` has taken back in these settings, such as
  // `stereo_mode`, so that has to run again after a load.
  for (const auto load : KEYS)
    load(g_video_settings);
  // No entry of the table reaches the rig, so it is told separately.
  FreeLookRig::GetInstance().RefreshConfig();
}
