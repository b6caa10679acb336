/*
 * Turns the pending settings into the active ones and answers questions that need both a setting
 * and the backend's abilities. Both update methods work out the effective vsync on a copy and pass
 * it to `Activate`, which also fills the two mirrors kept outside the struct. The one for a
 * running backend first undoes what would change the host shader flags. `g_backend_info` must be
 * filled before the methods that read it are called.
 */
#include "VideoCommon/VideoSettings.h"

#include <algorithm>
#include <atomic>

#include "Common/CPUInfo.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "VideoCommon/Gfx/BackendValidation.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

namespace
{
template <auto field>
void Copy(const VideoSettings& from, VideoSettings& to)
{
  to.*field = from.*field;
}

/// All that `HostShaderFlags` is made of, but for the sample count.
constexpr void (*HOST_FLAG_SETTINGS[])(const VideoSettings&, VideoSettings&) = {
    Copy<&VideoSettings::ssaa>,
    Copy<&VideoSettings::stereo_mode>,
    Copy<&VideoSettings::wireframe>,
    Copy<&VideoSettings::per_pixel_lighting>,
    Copy<&VideoSettings::internal_resolution>,
    Copy<&VideoSettings::vertex_rounding>,
    Copy<&VideoSettings::fast_depth_calc>,
    Copy<&VideoSettings::bounding_box_enabled>,
    Copy<&VideoSettings::backend_validation>,
    Copy<&VideoSettings::fast_texture_sampling>,
    Copy<&VideoSettings::hires_textures>,
    Copy<&VideoSettings::efb_scaled_copy>,
    Copy<&VideoSettings::prefer_vs_line_point_expand>,
};

VideoSettings WithEffectiveVSync(VideoSettings settings)
{
  // The speed must be exactly 1; 0.5 or 2 turns it off. `settings` is a copy, so the pending
  // settings keep their own value.
  settings.effective_vsync = settings.vsync && !Core::IsThrottlerTemporarilyDisabled() &&
                             MainSettings::EmulationSpeed.Get() == 1.0f;
  return settings;
}

// A mirror for the CPU thread, which must not read the struct while the video thread writes it.
std::atomic<bool> s_efb_access_enabled = true;

void Activate(const VideoSettings& settings)
{
  g_active_video_settings = settings;
  s_efb_access_enabled = settings.efb_access_enabled;
  g_backend_validation = settings.backend_validation;
}
}  // namespace

bool IsEFBAccessEnabled()
{
  return s_efb_access_enabled;
}

void VideoSettings::UpdateActive()
{
  Activate(WithEffectiveVSync(g_video_settings));
}

void VideoSettings::UpdateActiveWhileRunning()
{
  VideoSettings next = WithEffectiveVSync(g_video_settings);
  next.multisamples = g_active_video_settings.multisamples;

  const HostShaderFlags flags = HostShaderFlags::FromActiveConfig();
  if (HostShaderFlags::FromSettings(next) != flags)
  {
    // One by one, so that a change that must wait doesn't hold up the others.
    for (const auto copy : HOST_FLAG_SETTINGS)
      copy(g_active_video_settings, next);
    // Tries each setting on top of those already let through. If `wireframe` and `hires_textures`
    // have both changed and `wireframe` alone moves the flags, it goes back and the other passes.
    // `g_video_settings` keeps the refused value for the next start.
    for (const auto copy : HOST_FLAG_SETTINGS)
    {
      copy(g_video_settings, next);
      if (HostShaderFlags::FromSettings(next) != flags)
        copy(g_active_video_settings, next);
    }
  }

  if (next != g_active_video_settings)
    Activate(next);
}

void VideoSettings::SanitizeChoices()
{
  // With three adapters, 3 becomes 0; so does any number if the list is empty.
  if (adapter < 0 || adapter >= std::ssize(g_backend_info.adapters))
    adapter = 0;
  if (std::ranges::count(g_backend_info.aa_modes, multisamples) == 0)
    multisamples = 1;
  if (stereo_mode != StereoMode::Off && !g_backend_info.supports_geometry_shaders)
  {
    OnScreenMessages::AddMessage(
        "Stereoscopic 3D isn't supported by your GPU, support for OpenGL 3.2 is required.", 10000,
        OnScreenMessages::YELLOW);
    stereo_mode = StereoMode::Off;
  }
}

int VideoSettings::GetShaderCompilerThreads() const
{
  if (!g_backend_info.supports_background_compiling)
    return 0;
  // Zero counts as a choice. Left to the processor, 2 threads give 1, 6 give 3 and 16 give 4.
  if (shader_compiler_threads >= 0)
    return shader_compiler_threads;
  // The emulated processor, the video thread and the driver want one each.
  return std::clamp(int(cpu_info.hardware_threads) - 3, 1, 4);
}

int VideoSettings::GetShaderPrecompilerThreads() const
{
  if (!wait_for_shaders_before_starting || !g_backend_info.supports_background_compiling)
    return GetShaderCompilerThreads();
  if (shader_precompiler_threads >= 0)
    return shader_precompiler_threads;
  if (DriverBugTable::HasBug(DriverBugTable::Bug::BrokenParallelPrecompiling))
    return 1;
  // No cap of 4 here, as the game waits meanwhile: 16 threads give 14, and 2 give 1 instead of 0.
  return std::max(int(cpu_info.hardware_threads) - 2, 1);
}

bool VideoSettings::IsUberShaderMode() const
{
  return shader_compilation_mode == ShaderCompilationMode::SynchronousUber ||
         shader_compilation_mode == ShaderCompilationMode::AsynchronousUber;
}

bool VideoSettings::ExpandsLinesAndPointsInVertexShader() const
{
  // Without geometry shaders the preference doesn't count.
  return g_backend_info.supports_vs_line_point_expand &&
         (!g_backend_info.supports_geometry_shaders || prefer_vs_line_point_expand);
}
