#include "VideoCommon/Feed/ApplyChangedSettings.h"

#include "Core/System.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
template <auto... fields>
bool AnyDiffers(const VideoSettings& a, const VideoSettings& b)
{
  return ((a.*fields != b.*fields) || ...);
}

constexpr struct
{
  u32 bits;
  bool (*is_due)(const VideoSettings&, const VideoSettings&);
} CHANGES[] = {
    {ConfigChange::ShaderSettings,
     AnyDiffers<&VideoSettings::disable_fog, &VideoSettings::force_true_color,
                &VideoSettings::stereo_efb_mono_depth, &VideoSettings::shader_compilation_mode>},
    // The stereo mode also decides in which folder the user's shader lies.
    {ConfigChange::Stereo | ConfigChange::PostProcessing, AnyDiffers<&VideoSettings::stereo_mode>},
    {ConfigChange::Anisotropy, AnyDiffers<&VideoSettings::max_anisotropy>},
    {ConfigChange::TextureFiltering, AnyDiffers<&VideoSettings::force_texture_filtering>},
    {ConfigChange::VSync, AnyDiffers<&VideoSettings::effective_vsync>},
    {ConfigChange::Aspect,
     AnyDiffers<&VideoSettings::aspect_mode, &VideoSettings::suggested_aspect_mode,
                &VideoSettings::widescreen_hack>},
    {ConfigChange::PostProcessing, AnyDiffers<&VideoSettings::post_processing_shader>},
    {ConfigChange::HDR, AnyDiffers<&VideoSettings::hdr_output>},
};

u32 FindChanges(const VideoSettings& before, const VideoSettings& after)
{
  u32 bits = 0;
  for (const auto& change : CHANGES)
    bits |= change.is_due(before, after) ? change.bits : 0;
  return bits;
}
}  // namespace

void ApplyChangedSettings()
{
  const VideoSettings before = g_active_video_settings;
  const bool config_changed = VideoSettings::HasConfigChanged();
  if (config_changed)
    VideoSettings::LoadFromConfig();
  g_video_settings.SanitizeChoices();
  VideoSettings::UpdateActiveWhileRunning();

  // The free camera's settings are no part of these.
  const VideoSettings& after = g_active_video_settings;
  if (after == before && !config_changed)
    return;

  // Also without a bit: the texture cache compares its settings itself.
  Core::System::GetInstance().GetVideoEvents().config_changed.Trigger(FindChanges(before, after));
  g_presenter->RecomputeTargetRectangle();

  // Constants and pipeline keys are made of registers and settings together.
  MarkAllRegistersChanged();
}
