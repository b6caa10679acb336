#pragma once

#include <memory>
#include <string>

#include "Common/Types.h"

class GraphicsModGroup;

enum class AspectMode : int
{
  Auto = 0,
  ForceWide = 1,      // 16:9
  ForceStandard = 2,  // 4:3
  Stretch = 3,
  CustomRelative = 4,  // to 4:3
  CustomAbsolute = 5,
  XFBSize = 6,
};

enum class StereoMode : int
{
  Off = 0,
  SideBySide = 1,
  TopAndBottom = 2,
  Anaglyph = 3,
  QuadBuffer = 4,
  Passive = 5,
};

/// What a draw does while its own shaders are not compiled yet.
enum class ShaderCompilationMode : int
{
  Synchronous = 0,       // it waits
  SynchronousUber = 1,   // it takes the uber shaders, for ever
  AsynchronousUber = 2,  // it takes the uber shaders
  AsynchronousSkip = 3,  // it is left out
};

enum class TextureFilteringMode : int
{
  Default = 0,
  Nearest = 1,
  Linear = 2,
};

/// What the video code can be told. Changes go into `g_video_settings`; the code reads
/// `g_active_video_settings`, which follows only between frames. Both belong to the video thread.
struct VideoSettings
{
  /// Fills the pending settings that have a key. The others are for whoever embeds the core.
  static void LoadFromConfig();
  /// Since the last `LoadFromConfig`.
  static bool HasConfigChanged();
  /// Makes the pending settings the active ones.
  static void UpdateActive();
  /// The same for a running backend: what its shaders and its EFB's samples are made for stays as
  /// it is, and waits for the next start.
  static void UpdateActiveWhileRunning();
  /// Takes back what the backend can't do.
  void SanitizeChoices();

  int GetShaderCompilerThreads() const;
  int GetShaderPrecompilerThreads() const;
  bool IsUberShaderMode() const;
  /// Whether the vertex shader makes lines and points wide, in place of a geometry shader.
  bool ExpandsLinesAndPointsInVertexShader() const;

  bool operator==(const VideoSettings&) const = default;

  // The backend
  int adapter = 0;
  bool backend_validation = false;
  bool backend_multithreading = false;
  int command_buffer_execute_interval = 100;  // draws
  bool vsync = false;
  bool effective_vsync = false;  // only while the game runs at its own speed
  bool present_immediately = false;
  bool hdr_output = false;

  // The picture's shape
  AspectMode aspect_mode = AspectMode::Auto;
  AspectMode suggested_aspect_mode = AspectMode::Auto;
  int custom_aspect_width = 1;
  int custom_aspect_height = 1;
  bool crop = false;
  bool custom_crop = false;
  int custom_crop_left = 0;  // emulated pixels
  int custom_crop_top = 0;
  int custom_crop_right = 0;
  int custom_crop_bottom = 0;
  bool widescreen_hack = false;
  float widescreen_hack_x_factor = 1.0f;  // the presenter works these two out
  float widescreen_hack_y_factor = 1.0f;
  u32 widescreen_heuristic_transition_threshold = 3;
  float widescreen_heuristic_aspect_ratio_slop = 0.11f;
  float widescreen_heuristic_standard_ratio = 1.0f;
  float widescreen_heuristic_widescreen_ratio = 4.0f / 3.0f;

  // The EFB
  int internal_resolution = 1;  // 0: by the window's size
  u32 multisamples = 1;
  bool ssaa = false;
  bool efb_access_enabled = true;
  bool efb_access_defer_invalidation = false;
  int efb_access_tile_size = 64;
  bool efb_scaled_copy = true;
  bool defer_efb_copies = false;
  bool force_true_color = false;
  bool perf_queries_enabled = false;
  bool bounding_box_enabled = false;

  // Shaders
  bool wireframe = false;
  bool disable_fog = false;
  bool per_pixel_lighting = false;
  bool fast_depth_calc = true;
  bool vertex_rounding = false;
  bool fast_texture_sampling = true;
  bool prefer_vs_line_point_expand = false;
  bool cpu_cull = false;
  u32 missing_color_value = 0xFFFFFFFF;  // 0xRRGGBBAA, of a vertex that has none
  bool shader_cache_enabled = true;
  bool wait_for_shaders_before_starting = false;
  ShaderCompilationMode shader_compilation_mode = ShaderCompilationMode::Synchronous;
  int shader_compiler_threads = -1;  // negative: by the host's processor
  int shader_precompiler_threads = -1;

  // Textures
  TextureFilteringMode force_texture_filtering = TextureFilteringMode::Default;
  int max_anisotropy = -1;                   // as a power of two; -1: the game's own
  int safe_texture_cache_color_samples = 0;  // 0: every byte is hashed
  bool arbitrary_mipmap_detection = false;
  float arbitrary_mipmap_detection_threshold = 14.0f;
  bool enable_gpu_texture_decoding = false;
  bool dump_textures = false;
  bool dump_base_textures = true;
  bool dump_mip_textures = true;
  bool hires_textures = false;
  bool cache_hires_textures = false;
  bool graphics_mods_enabled = false;
  std::shared_ptr<const GraphicsModGroup> graphics_mod_group;  // the last that a start has loaded
  bool tex_fmt_overlay_enable = false;
  bool tex_fmt_overlay_center = false;

  // Stereo
  StereoMode stereo_mode = StereoMode::Off;
  bool stereo_full_resolution_per_eye = false;
  float stereo_depth = 0;
  float stereo_convergence = 0;
  bool stereo_swap_eyes = false;
  bool stereo_efb_mono_depth = false;

  // Post-processing
  std::string post_processing_shader;
  int resampling_method = 0;
  bool correct_color_space = false;
  int game_color_space = 0;
  bool correct_gamma = false;
  float game_gamma = 2.2f;
  bool sdr_display_gamma_srgb = false;
  float sdr_display_custom_gamma = 2.2f;
  float hdr_paper_white_nits = 200.0f;

  // The overlay
  bool show_fps = false;
  bool show_frame_times = false;
  bool show_vps = false;
  bool show_vblank_times = false;
  bool show_graphs = false;
  bool show_speed = false;
  bool show_speed_colors = true;
  bool show_internal_resolution = false;
  int perf_sample_window_ms = 1000;
  bool log_render_time_to_file = false;
  bool overlay_stats = false;
  bool overlay_proj_stats = false;
  bool overlay_scissor_stats = false;
};

inline VideoSettings& g_video_settings = *new VideoSettings;
inline VideoSettings& g_active_video_settings = *new VideoSettings;

inline bool IsPerfQueryEnabled()
{
  return g_active_video_settings.perf_queries_enabled;
}

/// `efb_access_enabled` of the active settings, for the CPU thread.
bool IsEFBAccessEnabled();
