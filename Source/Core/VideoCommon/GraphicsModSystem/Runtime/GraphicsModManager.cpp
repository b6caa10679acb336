/*
 * Builds tables that lead from the targets of the graphics mods to the actions, and answers
 * queries from them. `Load` goes through the mods twice: first it gathers the target groups and
 * asset files of all of them, then it creates an action for each feature, so a feature may name a
 * group of a mod further down the list. `m_actions` owns the actions, while the tables hold plain
 * pointers to them, so the two must be filled and emptied together. `Initialize` does the loading
 * for the running game and then hooks the end of the frame.
 */
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"

#include <cctype>
#include <map>
#include <unordered_set>
#include <utility>

#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "Core/System.h"
#include "VideoCommon/Assets/DirectFilesystemAssetLibrary.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsModGroup.h"
#include "VideoCommon/GraphicsModSystem/Runtime/DecoratedGraphicsModAction.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModActionFactory.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// Each feature is entered for each target of its group, so a file of a few megabytes could ask for
/// more entries than the memory holds.
constexpr std::size_t MAX_ENTRIES_OF_A_MOD = 1'000'000;

/// The targets of all mods. A group is known by its name, which mods may share, and as
/// "TITLE.NAME".
class TargetDirectory
{
public:
  // Groups that share a name are merged: their targets are strung together in the order of the
  // mods, after the warning. The same happens under the qualified name if two mods have one title.
  void AddGroupsOf(const GraphicsMod& mod)
  {
    for (const GraphicsTargetGroup& group : mod.groups)
    {
      if (!m_known_groups.insert(group.name).second)
      {
        LogWarning(LogType::Video,
                   "Specified graphics mod group '{}' for mod '{}' is already specified by another "
                   "mod.",
                   group.name, mod.title);
      }
      // Group "HUD" of the mod "A" is entered under "HUD" and under "A.HUD".
      for (const std::string& name : {group.name, Qualify(mod, group.name)})
      {
        std::vector<GraphicsTarget>& targets = m_targets[name];
        targets.insert(targets.end(), group.targets.begin(), group.targets.end());
      }
    }
  }

  /// The mod's own group comes first. Null for none.
  const std::vector<GraphicsTarget>* Find(const GraphicsMod& mod, const std::string& name) const
  {
    // In mod "A", the name "HUD" is looked up as "A.HUD" and then as "HUD". A feature of "A" that
    // says "B.HUD" fails as "A.B.HUD" and is found by the second lookup, which is how it reaches
    // the group of another mod.
    auto found = m_targets.find(Qualify(mod, name));
    if (found == m_targets.end())
      found = m_targets.find(name);
    return found == m_targets.end() ? nullptr : &found->second;
  }

private:
  static std::string Qualify(const GraphicsMod& mod, const std::string& name)
  {
    return fmt::format("{}.{}", mod.title, name);
  }

  std::unordered_set<std::string> m_known_groups;
  std::map<std::string, std::vector<GraphicsTarget>> m_targets;
};

/// Here, or with a drive letter where the mod was written.
bool IsAbsolute(const std::string& path)
{
  // For an empty path, `path[0]` is the terminating null, which is no letter, so `compare` isn't
  // reached; starting at position 1, it would throw. The cast keeps bytes above 127 from reaching
  // `isalpha` as negative numbers.
  return path.starts_with('/') || (std::isalpha(u8(path[0])) && path.compare(1, 2, ":/") == 0);
}

void RegisterAssets(const GraphicsMod& mod, VideoCommon::DirectFilesystemAssetLibrary& library)
{
  std::string folder;
  Common::SplitPath(mod.GetFullPath(), &folder, nullptr, nullptr);
  for (const GraphicsModAsset& asset : mod.assets)
  {
    // A copy, since the mod is const and the paths are rewritten below.
    VideoCommon::AssetFileMap files = asset.data;
    for (auto& [kind, path] : files)
    {
      // This comes before the test, which knows only forward slashes: "C:\a.png" has to become
      // "C:/a.png" to be seen as absolute.
      Common::ReplaceBackslashesInPlace(&path);
      if (!IsAbsolute(path))
      {
        path.insert(0, folder);
        continue;
      }
      LogWarning(LogType::Video,
                 "Specified graphics mod asset '{}' for mod '{}' has an absolute path, you "
                 "shouldn't release this to users.",
                 asset.asset_id, mod.title);
    }
    library.SetAssetFiles(asset.asset_id, std::move(files));
  }
}

// Both `Tables::For` and the query use this key, so they can't drift apart. The texture "tex1"
// with a kind of value 1 gives "tex1_1".
std::string MakeProjectionKey(ProjectionType kind, const std::string& texture_name)
{
  return fmt::format("{}_{}", texture_name, u32(kind));
}

// Uses `find`, not `[]`, so that asking for an unknown key adds no entry; the answer is then an
// empty span. Otherwise the span views the list inside the table, so a change to that list may
// leave it dangling.
template <typename Table>
GraphicsModManager::Actions FindActions(const Table& table, const typename Table::key_type& key)
{
  const auto found = table.find(key);
  return found == table.end() ? GraphicsModManager::Actions() : found->second;
}
}  // namespace

GraphicsModManager::GraphicsModManager() = default;
GraphicsModManager::~GraphicsModManager() = default;

bool GraphicsModManager::Initialize()
{
  if (!g_active_video_settings.graphics_mods_enabled)
    return true;

  const auto& previous = g_active_video_settings.graphics_mod_group;
  const auto group = std::make_shared<GraphicsModGroup>(Config::GetGameId());
  group->Load();
  // The new group takes over the count of the one it replaces, so the swap by itself leaves the
  // count as it was. Without an earlier group it is 0.
  group->ReplaceChangeCount(previous ? previous->GetChangeCount() : 0);
  g_active_video_settings.graphics_mod_group = g_video_settings.graphics_mod_group = group;
  Load(*group);

  // The hook captures `this`. Its handle is the last member of the class and so is destroyed
  // first, before the actions that the hook goes through.
  m_frame_end_hook = Core::System::GetInstance().GetVideoEvents().frame_end.AddHook(
      [this]
      {
        for (const auto& action : m_actions)
          action->OnFrameEnd();
      });
  return true;
}

void GraphicsModManager::Load(const GraphicsModGroup& group)
{
  // The tables go first, because they point to the actions that the next line destroys.
  m_tables = {};
  m_actions.clear();

  // It lives on only if an action needs it.
  const auto library = std::make_shared<VideoCommon::DirectFilesystemAssetLibrary>();
  for (const ModSource source : {ModSource::System, ModSource::User})
  {
    if (const std::string folder = GetModBaseFolder(source); FileUtil::IsDirectory(folder))
      library->Watch(folder);
  }

  TargetDirectory directory;
  for (const GraphicsMod& mod : group.GetModList())
  {
    directory.AddGroupsOf(mod);
    RegisterAssets(mod, *library);
  }

  for (const GraphicsMod& listed : group.GetModList())
  {
    // One copy for all actions of this mod, so that they don't depend on `group` after the call.
    const auto mod = std::make_shared<const GraphicsMod>(listed);
    // Counted anew for each mod, and before the action is made. With two features of 600,000
    // targets each, the first is entered, and the second brings the sum to 1,200,000 and ends this
    // mod; the next mod starts from 0 again. Exactly 1,000,000 still passes.
    std::size_t entries = 0;
    for (const GraphicsModFeature& feature : mod->features)
    {
      const std::vector<GraphicsTarget>* const targets = directory.Find(*mod, feature.group);
      if (!targets)
      {
        LogWarning(LogType::Video, "Specified graphics mod group '{}' was not found for mod '{}'",
                   feature.group, mod->title);
      }
      else if (entries += targets->size(); entries > MAX_ENTRIES_OF_A_MOD)
      {
        LogWarning(LogType::Video,
                   "The features of mod '{}' have too many targets: the rest is left out.",
                   mod->title);
        break;
      }
      else if (auto action = CreateGraphicsModAction(feature.action, feature.action_data, library))
      {
        AddAction(std::make_unique<DecoratedGraphicsModAction>(std::move(action), mod), *targets);
      }
      else
      {
        LogWarning(LogType::Video, "Failed to create action '{}' for group '{}'.", feature.action,
                   feature.group);
      }
    }
  }
}

// The pointers are entered before the move, which changes the owner but not the address. An action
// is listed once for each target, so a target that appears twice gets it called twice. Without
// targets it is still kept, and gets its `OnFrameEnd`.
void GraphicsModManager::AddAction(std::unique_ptr<GraphicsModAction> action,
                                   std::span<const GraphicsTarget> targets)
{
  for (const GraphicsTarget& target : targets)
    std::visit([&](const auto& kind) { m_tables.For(kind).push_back(action.get()); }, target);
  m_actions.push_back(std::move(action));
}

// A target without a texture name applies to the kind of projection as a whole; one with a name
// goes into a separate table, which `HasProjectionTextureActions` tests.
auto GraphicsModManager::Tables::For(const ProjectionTarget& target) -> ActionList&
{
  if (!target.texture_name)
    return projection[target.kind];
  return projection_and_texture[MakeProjectionKey(target.kind, *target.texture_name)];
}

auto GraphicsModManager::GetDrawStartedActions(const std::string& texture_name) const -> Actions
{
  return FindActions(m_tables.draw_started, texture_name);
}

auto GraphicsModManager::GetTextureLoadActions(const std::string& texture_name) const -> Actions
{
  return FindActions(m_tables.texture_load, texture_name);
}

auto GraphicsModManager::GetTextureCreateActions(const std::string& texture_name) const -> Actions
{
  return FindActions(m_tables.texture_create, texture_name);
}

auto GraphicsModManager::GetProjectionActions(ProjectionType kind) const -> Actions
{
  return FindActions(m_tables.projection, kind);
}

auto GraphicsModManager::GetProjectionTextureActions(ProjectionType kind,
                                                     const std::string& texture_name) const
    -> Actions
{
  return FindActions(m_tables.projection_and_texture, MakeProjectionKey(kind, texture_name));
}

auto GraphicsModManager::GetEFBActions(const FramebufferKey& key) const -> Actions
{
  return FindActions(m_tables.efb, key);
}

auto GraphicsModManager::GetXFBActions(const FramebufferKey& key) const -> Actions
{
  return FindActions(m_tables.xfb, key);
}
