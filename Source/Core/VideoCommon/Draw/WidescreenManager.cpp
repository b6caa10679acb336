/*
 * Works out whether the picture is meant for 16:9 and keeps the answer between frames. A forced
 * value from GetForcedAspect comes before any guess; it is read at construction, on an aspect
 * change and in RunHeuristic. Unless the system is a Wii, a hook at the end of each frame passes
 * the projection counts to RunHeuristic, which changes the answer only on a clear majority.
 * m_heuristic_state records the last verdict, and OnConfigChanged falls back on it when nothing is
 * forced.
 */
#include "VideoCommon/Draw/WidescreenManager.h"

#include <utility>

#include "Common/Log.h"
#include "Core/Config/SysconfSettings.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

Common::GlobalOwner<WidescreenManager> g_widescreen;

namespace
{
bool IsForcing(AspectMode mode)
{
  return mode == AspectMode::ForceWide || mode == AspectMode::ForceStandard;
}

/// With the widescreen hack the aspect mode tells how to stretch the game, not what it draws.
bool IsForcedByAspectMode()
{
  return !g_active_video_settings.widescreen_hack && IsForcing(g_active_video_settings.aspect_mode);
}

bool Outweighs(u64 indices, u64 others)
{
  // With a threshold of 3, 301 indices outweigh 100 but 300 don't. Two zeros outweigh nothing, so
  // a frame without draws decides nothing.
  return indices > others * g_active_video_settings.widescreen_heuristic_transition_threshold;
}

bool LooksAnamorphic(const ProjectionKindCounts& counts)
{
  return Outweighs(counts.anamorphic_indices, counts.normal_indices);
}

bool LooksNormal(const ProjectionKindCounts& counts)
{
  return Outweighs(counts.normal_indices, counts.anamorphic_indices);
}
}  // namespace

WidescreenManager::WidescreenManager() : m_is_game_widescreen(GetForcedAspect().value_or(false))
{
  // Relies on the order of the enum. Such a mode forces nothing but isn't Auto either, so
  // RunHeuristic gives up early and makes no guess.
  if (g_active_video_settings.suggested_aspect_mode > AspectMode::ForceStandard)
  {
    LogWarning(LogType::Video,
               "Invalid suggested aspect ratio mode: only Auto, 4:3 and 16:9 are supported");
  }

  Core::System& system = Core::System::GetInstance();
  VideoEvents& events = system.GetVideoEvents();
  // The callbacks capture `this`, so the hooks are kept as members and live no longer than the
  // manager.
  m_config_changed_hook =
      events.config_changed.AddHook([this](u32 changes) { OnConfigChanged(changes); });
  if (!system.IsWii())
  {
    m_end_of_frame_hook = events.frame_end.AddHook(
        [this] { RunHeuristic(g_vertex_manager->TakeProjectionStatistics()); });
  }
}

// Stands here because the header only declares HookBase, and unique_ptr needs the complete type to
// delete it.
WidescreenManager::~WidescreenManager() = default;

std::optional<bool> WidescreenManager::GetForcedAspect()
{
  const VideoSettings& settings = g_active_video_settings;
  // The order is the precedence: the user's mode, the suggested mode, then the Wii's own setting.
  // With the widescreen hack on, ForceWide is passed over here and the suggested mode decides.
  if (IsForcedByAspectMode())
    return settings.aspect_mode == AspectMode::ForceWide;
  if (IsForcing(settings.suggested_aspect_mode))
    return settings.suggested_aspect_mode == AspectMode::ForceWide;
  if (Core::System::GetInstance().IsWii())
    return SysconfSettings::AR.Get();
  return std::nullopt;
}

void WidescreenManager::OnConfigChanged(u32 changes)
{
  if (changes & ConfigChange::Aspect)
  {
    // Every state but Anamorphic, NoDecision included, gives 4:3 until a later frame decides
    // otherwise.
    m_is_game_widescreen =
        GetForcedAspect().value_or(m_heuristic_state == HeuristicState::Anamorphic);
  }
}

void WidescreenManager::RunHeuristic(const ProjectionStatistics& statistics)
{
  // Cleared before the early returns, so that a frame without a guess leaves no old verdict for
  // the next one.
  const bool orthographic_was_anamorphic = std::exchange(m_orthographic_was_anamorphic, false);
  m_heuristic_state = HeuristicState::Inactive;
  if (g_active_video_settings.suggested_aspect_mode != AspectMode::Auto)
    return;

  m_is_game_widescreen = GetForcedAspect().value_or(m_is_game_widescreen);
  if (IsForcedByAspectMode())
    return;

  g_video_statistics.avg_perspective_viewport_ratio = statistics.perspective.ratio_average;
  g_video_statistics.avg_orthographic_viewport_ratio = statistics.orthographic.ratio_average;

  // Suppose a frame's orthographic draws are wide and the next frame has only normal ones: the
  // game turns to 4:3. If only its perspective draws had been wide, the same menu would leave it
  // at 16:9.
  m_orthographic_was_anamorphic = LooksAnamorphic(statistics.orthographic);
  if (LooksAnamorphic(statistics.perspective) || m_orthographic_was_anamorphic)
  {
    m_heuristic_state = HeuristicState::Anamorphic;
    m_is_game_widescreen = true;
  }
  else if (LooksNormal(statistics.perspective) || LooksNormal(statistics.orthographic))
  {
    m_heuristic_state = HeuristicState::Standard;
    // Many a widescreen game draws its menus as for 4:3. They count only if they were wide before.
    if (LooksNormal(statistics.perspective) || orthographic_was_anamorphic)
      m_is_game_widescreen = false;
  }
  else
  {
    // The earlier answer stands, which avoids flicker when the counts are close.
    m_heuristic_state = HeuristicState::NoDecision;
  }
}
