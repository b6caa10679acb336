#include "VideoCommon/GraphicsModSystem/Config/GraphicsMod.h"

#include <utility>

#include "Common/Files/UserPaths.h"
#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "Common/Text.h"

namespace
{
/// The title is copied into the qualified name of every group.
constexpr std::size_t MAX_TITLE_SIZE = 256;

/// What is no array counts as an empty one.
template <typename Record>
bool ReadList(const picojson::object& root, const std::string& key, std::string_view noun,
              std::vector<Record>* records)
{
  const picojson::array* const elements = Common::FindJsonMember<picojson::array>(root, key);
  if (!elements)
    return true;
  for (const picojson::value& element : *elements)
  {
    if (!element.is<picojson::object>())
    {
      LogError(LogType::Video,
               "Failed to load mod configuration file, specified {} is not a json object", noun);
      return false;
    }
    if (!records->emplace_back().ReadDefinition(element.get<picojson::object>()))
      return false;
  }
  return true;
}

u16 ToWeight(double number)
{
  const s64 whole = Common::SaturatingCast<s64>(number);
  return std::in_range<s32>(whole) ? u16(whole) : 0;
}
}  // namespace

std::string GetModBaseFolder(ModSource source)
{
  if (source == ModSource::System)
    return FileUtil::GetSysFolder() + "Load/GraphicMods/";
  return FileUtil::LookUpUserPath(FileUtil::UserPathIndex::GraphicsMods);
}

std::optional<GraphicsMod> GraphicsMod::LoadFromFile(const std::string& path, ModSource source)
{
  const auto refuse = [&](std::string_view reason)
  {
    LogError(LogType::Video, "Failed to load graphics mod json file '{}' due to {}", path, reason);
    return std::nullopt;
  };

  picojson::value root;
  std::string error;
  if (!Common::ParseJsonFile(path, &root, &error, Common::MAX_MOD_JSON_SIZE))
    return refuse("parse error: " + error);
  if (!root.is<picojson::object>())
    return refuse("root not being an object!");

  GraphicsMod mod;
  if (!mod.ReadDefinition(root.get<picojson::object>()))
    return std::nullopt;

  const std::string base_folder = GetModBaseFolder(source);
  if (path.size() < base_folder.size())
    return refuse("it not matching the base path: " + base_folder);
  mod.source = source;
  mod.relative_path = path.substr(base_folder.size());
  return mod;
}

std::optional<GraphicsMod> GraphicsMod::LoadFromGroupEntry(const picojson::object& entry)
{
  if (!entry.contains("source") || !entry.contains("path"))
    return std::nullopt;
  const ModSource source =
      entry.at("source").to_str() == "system" ? ModSource::System : ModSource::User;
  return LoadFromFile(GetModBaseFolder(source) + entry.at("path").to_str(), source);
}

bool GraphicsMod::ReadDefinition(const picojson::object& root)
{
  if (const picojson::object* const meta = Common::FindJsonMember<picojson::object>(root, "meta"))
  {
    title = Common::ReadJsonString(*meta, "title").value_or("").substr(0, MAX_TITLE_SIZE);
    author = Common::ReadJsonString(*meta, "author").value_or("");
    description = Common::ReadJsonString(*meta, "description").value_or("");
  }
  return ReadList(root, "groups", "group", &groups) &&
         ReadList(root, "features", "feature", &features) &&
         ReadList(root, "assets", "asset", &assets);
}

void GraphicsMod::ReadGroupEntrySettings(const picojson::object& entry)
{
  // Settings that were made for another version of the mod are not applied.
  const auto fits = [&](const std::string& key, std::size_t count)
  {
    const picojson::array* const elements = Common::FindJsonMember<picojson::array>(entry, key);
    return !elements || elements->size() == count;
  };
  if (!fits("groups", groups.size()) || !fits("features", features.size()))
    return;

  if (const bool* const value = Common::FindJsonMember<bool>(entry, "enabled"))
    enabled = *value;
  if (const double* const value = Common::FindJsonMember<double>(entry, "weight"))
    weight = ToWeight(*value);
}

std::string GraphicsMod::GetFullPath() const
{
  return Common::ReplaceBackslashes(GetModBaseFolder(source) + relative_path);
}
