#include "VideoCommon/GraphicsModSystem/Config/GraphicsModGroup.h"

#include <algorithm>

#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "VideoCommon/Textures/HiresTextures.h"

GraphicsModGroup::GraphicsModGroup(std::string game_id) : m_game_id(std::move(game_id)) {}

void GraphicsModGroup::Load()
{
  if (m_game_id.empty() || GetModBaseFolder(ModSource::User).empty())
    return;

  std::set<std::string> known_paths;
  if (FileUtil::Exists(GetFilePath()) && !AddModsFromGroupFile(&known_paths))
    return;
  for (const ModSource source : {ModSource::User, ModSource::System})
  {
    for (const std::string& folder :
         HiresTextures::GetTextureDirectoriesForGame(GetModBaseFolder(source), m_game_id))
    {
      if (FileUtil::IsDirectory(folder))
        AddModsFromFolder(folder, source, known_paths);
    }
  }

  std::ranges::stable_sort(m_mods, {}, &GraphicsMod::weight);
  for (std::size_t index = 0; index < m_mods.size(); ++index)
    m_index_by_path[m_mods[index].GetFullPath()] = index;
  ++m_change_count;
}

bool GraphicsModGroup::AddModsFromGroupFile(std::set<std::string>* known_paths)
{
  const std::string path = GetFilePath();
  picojson::value root;
  std::string error;
  if (!Common::ParseJsonFile(path, &root, &error))
  {
    LogError(LogType::Video,
             "Failed to load graphics mod group json file '{}' due to parse error: {}", path,
             error);
    return false;
  }
  if (!root.is<picojson::object>())
  {
    LogError(LogType::Video,
             "Failed to load graphics mod group json file '{}' due to root not being an object!",
             path);
    return false;
  }

  const auto* const entries =
      Common::FindJsonMember<picojson::array>(root.get<picojson::object>(), "mods");
  if (!entries)
    return true;
  for (const picojson::value& element : *entries)
  {
    if (!element.is<picojson::object>())
      continue;
    const picojson::object& entry = element.get<picojson::object>();
    if (std::optional<GraphicsMod> mod = GraphicsMod::LoadFromGroupEntry(entry))
    {
      mod->ReadGroupEntrySettings(entry);
      known_paths->insert(mod->GetFullPath());
      m_mods.push_back(std::move(*mod));
    }
  }
  return true;
}

void GraphicsModGroup::AddModsFromFolder(const std::string& folder, ModSource source,
                                         const std::set<std::string>& known_paths)
{
  for (std::string& path : Common::DoFileSearch({folder}, {".json"}, true))
  {
    std::string name;
    Common::SplitPath(path, nullptr, &name, nullptr);
    Common::ReplaceBackslashesInPlace(&path);
    if (name != "metadata" || known_paths.contains(path))
      continue;
    if (std::optional<GraphicsMod> mod = GraphicsMod::LoadFromFile(path, source))
      m_mods.push_back(std::move(*mod));
  }
}

const GraphicsMod* GraphicsModGroup::FindMod(const std::string& full_path) const
{
  const auto found = m_index_by_path.find(full_path);
  return found == m_index_by_path.end() ? nullptr : &m_mods[found->second];
}

std::string GraphicsModGroup::GetFilePath() const
{
  return fmt::format("{}/{}.json",
                     FileUtil::LookUpUserPath(FileUtil::UserPathIndex::Config) + "GraphicMods",
                     m_game_id);
}
