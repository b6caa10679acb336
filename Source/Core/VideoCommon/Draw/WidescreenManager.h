#pragma once

#include <memory>
#include <optional>

#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"

struct ProjectionStatistics;
namespace Common
{
class HookBase;
}

/// Decides whether the game draws for a 16:9 screen: by the settings where they say so, and else,
/// on a GameCube, by the projections of each frame. Video thread only.
class WidescreenManager
{
public:
  WidescreenManager();
  ~WidescreenManager();

  bool IsGameWidescreen() const { return m_is_game_widescreen; }

  /// Once for each frame, with what the vertex manager has counted.
  void RunHeuristic(const ProjectionStatistics& statistics);

private:
  enum class HeuristicState : u32
  {
    Inactive = 0,
    NoDecision = 1,
    Standard = 2,
    Anamorphic = 3,
  };

  static std::optional<bool> GetForcedAspect();
  void OnConfigChanged(u32 changes);

  bool m_is_game_widescreen = false;
  bool m_orthographic_was_anamorphic = false;
  HeuristicState m_heuristic_state = HeuristicState::Inactive;
  std::unique_ptr<Common::HookBase> m_end_of_frame_hook;
  std::unique_ptr<Common::HookBase> m_config_changed_hook;
};

extern Common::GlobalOwner<WidescreenManager> g_widescreen;
