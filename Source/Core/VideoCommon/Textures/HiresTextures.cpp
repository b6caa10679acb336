/*
 * Finds the files of texture packs that stand in for the game's textures. `Register` walks the
 * game's folders once and enters each suitable file under its base name; `Lookup` has
 * `FindTextureName` try the names a texture may go by, and hands out a handle to the first that is
 * known. Names, handles and the asset library share one registry, which `Reset` replaces, so that
 * `Register` can fill it again.
 */
#include "VideoCommon/Textures/HiresTextures.h"

#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "Common/Config/Layers.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Files/ModFolders.h"
#include "Common/Files/UserPaths.h"
#include "Common/Text.h"
#include "Core/System.h"
#include "VideoCommon/Assets/DirectFilesystemAssetLibrary.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/Textures/TextureInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
struct Registry
{
  std::shared_ptr<VideoCommon::DirectFilesystemAssetLibrary> library =
      std::make_shared<VideoCommon::DirectFilesystemAssetLibrary>();
  std::unordered_map<std::string, bool> arbitrary_mipmaps_by_name;
  std::unordered_map<std::string, std::shared_ptr<HiresTextureHandle>> cached_handles;
  bool is_filled = false;
};

Registry& GetRegistry()
{
  // Never destroyed, so nothing that runs at the program's exit can find it gone.
  static auto& registry = *new Registry;
  return registry;
}

std::string GetBaseName(const std::string& path)
{
  std::string name;
  Common::SplitPath(path, nullptr, &name, nullptr);
  return name;
}

/// Such a file is read with the first level's.
bool NamesMipLevel(std::string_view name)
{
  // For a name of digits alone the search finds nothing, and npos + 1 is 0. "tex1_a_mip12" is cut
  // to "tex1_a_mip", so it names a level.
  const std::size_t number = name.find_last_not_of("0123456789") + 1;
  return number < name.size() && name.substr(0, number).ends_with("_mip");
}

void RegisterFile(Registry& registry, const std::string& path)
{
  constexpr std::string_view ARBITRARY_SUFFIX = "_arb";

  std::string name = GetBaseName(path);
  if (!name.starts_with("tex1_") || NamesMipLevel(name))
    return;
  const bool has_arbitrary_mipmaps = name.ends_with(ARBITRARY_SUFFIX);
  // Textures are looked up without the suffix.
  if (has_arbitrary_mipmaps)
    name.resize(name.size() - ARBITRARY_SUFFIX.size());

  // The first file of a name wins; a later one, say the same name as .dds, is ignored.
  if (registry.arbitrary_mipmaps_by_name.emplace(name, has_arbitrary_mipmaps).second)
    registry.library->SetAssetFiles(name, {{"texture", path}});
}
}  // namespace

VideoCommon::TextureDataResource* HiresTextureHandle::GetResource() const
{
  return Core::System::GetInstance().GetCustomResourceManager().GetTextureDataResource(
      asset_id, GetRegistry().library);
}

namespace HiresTextures
{
void Register()
{
  Registry& registry = GetRegistry();
  if (std::exchange(registry.is_filled, true))
    return;

  const std::vector<std::string> folders = Common::FindGameFolders(
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::CustomTextures), Config::GetGameId());
  for (const std::string& path : Common::DoFileSearch(folders, {".png", ".dds"}, true))
    RegisterFile(registry, path);
  for (const std::string& folder : folders)
    registry.library->Watch(folder);
}

void Reset()
{
  // Handles given out earlier keep their name and then ask the new library.
  GetRegistry() = {};
}

void Shutdown()
{
  Reset();
}

Match FindTextureName(const TextureInfo& texture)
{
  const auto& known = GetRegistry().arbitrary_mipmaps_by_name;
  // Saves working out the name when there are no replacements.
  if (known.empty())
    return {};

  const TextureNameParts parts = texture.CalculateNameParts();
  // The `$` is an ordinary character that a pack's file name carries in place of a part.
  for (const std::string& name :
       {parts.GetFullName(),
        fmt::format("{}_{}_$_{}", parts.base_name, parts.hash_name, parts.format_name),
        fmt::format("{}_${}_{}", parts.base_name, parts.palette_name, parts.format_name)})
  {
    if (const auto found = known.find(name); found != known.end())
      return {name, found->second};
  }
  return {};
}

std::shared_ptr<HiresTextureHandle> Lookup(const TextureInfo& texture)
{
  const Match match = FindTextureName(texture);
  if (match.name.empty())
    return nullptr;

  auto& cached = GetRegistry().cached_handles;
  if (const auto found = cached.find(match.name); found != cached.end())
    return found->second;
  auto handle = std::make_shared<HiresTextureHandle>(
      HiresTextureHandle{match.has_arbitrary_mipmaps, match.name});
  // Otherwise each lookup makes a handle of its own.
  if (g_active_video_settings.cache_hires_textures)
    cached.emplace(match.name, handle);
  return handle;
}
}  // namespace HiresTextures
