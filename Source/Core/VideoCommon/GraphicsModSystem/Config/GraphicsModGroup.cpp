#include "VideoCommon/GraphicsModSystem/Config/GraphicsModGroup.h"

#include <algorithm>
#include <filesystem>

#include "Common/Files/FileUtil.h"
#include "Common/Files/ModFolders.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Text.h"

namespace
{
std::string ResolveLinks(const std::string& path)
{
  std::error_code unreadable;
  return std::filesystem::canonical(path, unreadable).string();
}
}  // namespace

GraphicsModGroup::GraphicsModGroup(std::string game_id) : m_game_id(std::move(game_id)) {}

void GraphicsModGroup::Load()
{
  if (m_game_id.empty() || GetModBaseFolder(ModSource::User).empty())
    return;

  std::map<std::string, std::size_t> listed_files;
  if (FileUtil::Exists(GetFilePath()) && !AddModsFromGroupFile(&listed_files))
    return;
  for (const ModSource source : {ModSource::User, ModSource::System})
  {
    for (const std::string& path : Common::FindModDescriptions(GetModBaseFolder(source), m_game_id))
    {
      if (listed_files.contains(ResolveLinks(path)))
        continue;
      if (std::optional<GraphicsMod> mod = GraphicsMod::LoadFromFile(path, source))
        m_mods.push_back(std::move(*mod));
    }
  }

  std::ranges::stable_sort(m_mods, {}, &GraphicsMod::weight);
  for (std::size_t index = 0; index < m_mods.size(); ++index)
    m_index_by_path[m_mods[index].GetFullPath()] = index;
  ++m_change_count;
}

bool GraphicsModGroup::AddModsFromGroupFile(std::map<std::string, std::size_t>* listed_files)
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
      // A link can have brought the file into the list once more.
      const auto [listed, is_new] =
          listed_files->emplace(ResolveLinks(mod->GetFullPath()), m_mods.size());
      if (is_new)
        m_mods.push_back(std::move(*mod));
      else
        m_mods[listed->second] = std::move(*mod);
    }
  }
  return true;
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
