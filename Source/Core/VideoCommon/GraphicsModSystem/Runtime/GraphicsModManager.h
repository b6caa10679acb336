#pragma once

#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsTarget.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

namespace Common
{
class HookBase;
}
class GraphicsModGroup;

/// Owns the actions of the game's graphics mods, and knows which of them a draw, a texture, a
/// projection or a copy concerns. Video thread only.
class GraphicsModManager
{
public:
  /// In the order in which they are to be called. Valid until the next `Load` or `AddAction`.
  using Actions = std::span<GraphicsModAction* const>;

  GraphicsModManager();
  ~GraphicsModManager();

  /// With mods switched on, reads those of the running game.
  bool Initialize();
  /// Replaces all actions.
  void Load(const GraphicsModGroup& group);
  /// It comes after those that its targets have already.
  void AddAction(std::unique_ptr<GraphicsModAction> action,
                 std::span<const GraphicsTarget> targets);

  Actions GetDrawStartedActions(const std::string& texture_name) const;
  Actions GetTextureLoadActions(const std::string& texture_name) const;
  Actions GetTextureCreateActions(const std::string& texture_name) const;
  Actions GetProjectionActions(ProjectionType kind) const;
  Actions GetProjectionTextureActions(ProjectionType kind, const std::string& texture_name) const;
  bool HasProjectionTextureActions() const { return !m_tables.projection_and_texture.empty(); }
  Actions GetEFBActions(const FramebufferKey& key) const;
  Actions GetXFBActions(const FramebufferKey& key) const;

private:
  using ActionList = std::vector<GraphicsModAction*>;

  struct Tables
  {
    ActionList& For(const DrawStartedTarget& target) { return draw_started[target.texture_name]; }
    ActionList& For(const LoadTextureTarget& target) { return texture_load[target.texture_name]; }
    ActionList& For(const CreateTextureTarget& target)
    {
      return texture_create[target.texture_name];
    }
    ActionList& For(const EFBTarget& target) { return efb[target.key]; }
    ActionList& For(const XFBTarget& target) { return xfb[target.key]; }
    ActionList& For(const ProjectionTarget& target);

    std::unordered_map<ProjectionType, ActionList> projection;
    std::unordered_map<std::string, ActionList> projection_and_texture;
    std::unordered_map<std::string, ActionList> draw_started;
    std::unordered_map<std::string, ActionList> texture_load;
    std::unordered_map<std::string, ActionList> texture_create;
    std::unordered_map<FramebufferKey, ActionList, FramebufferKeyHash> efb;
    std::unordered_map<FramebufferKey, ActionList, FramebufferKeyHash> xfb;
  };

  std::vector<std::unique_ptr<GraphicsModAction>> m_actions;
  Tables m_tables;
  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<GraphicsModManager> g_graphics_mod_manager;
