/*
 * Finds the graphics mods of a game and keeps their on and off state in a JSON list. Reading
 * collects the keys of the enabled mods first, then scans the user's folder and, if given, the
 * system folder, and marks each description whose key is in that set. Writing loads the list
 * again, changes or appends the elements of the given mods and saves the whole. Both directions
 * identify a mod by the same key of source and relative path, so that key must be built alike
 * everywhere.
 */
#include "launcher/mods/GraphicsModConfig.h"

#include <algorithm>
#include <optional>
#include <set>
#include <tuple>

#include "Common/Files/ModFolders.h"
#include "Common/Formats/Json.h"
#include "launcher/FreePath.h"
#include "launcher/UserFile.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// Tells a mod in the enable list from all others.
std::string MakeModKey(bool is_system, const std::string& path)
{
  // The prefix keeps two mods apart that have the same relative path, one in the user's folder and
  // one in the system's.
  return (is_system ? "system:" : "user:") + path;
}

/// Empty for an element that names no mod.
std::string GetModKey(const picojson::value& element)
{
  if (!element.is<picojson::object>())
    return {};
  const picojson::object& mod = element.get<picojson::object>();
  const std::optional<std::string> path = Common::ReadJsonString(mod, "path");
  if (!path)
    return {};
  // A missing "source", or one other than "system", counts as the user's.
  return MakeModKey(Common::ReadJsonString(mod, "source") == "system", *path);
}

/// None when the list is missing or no object.
std::optional<picojson::object> ReadEnableList(const fs::path& path)
{
  picojson::value root;
  std::string error;
  if (!Common::ParseJsonFile(path, &root, &error) || !root.is<picojson::object>())
    return std::nullopt;
  return root.get<picojson::object>();
}

/// Copies what a hand has left as no valid list, before a new one takes its place.
bool BackUpDamagedList(const fs::path& path, std::string* error)
{
  std::string text;
  if (!ReadUserFile(path, &text, error))
    return false;
  const fs::path copy = MakeUniqueLinkPath(path.parent_path(), path.filename().string() + ".bak");
  // An empty file holds nothing worth a copy. If the copy can't be written, the caller stops
  // before it overwrites the original.
  return text.empty() || WriteUserFile(copy, text, error);
}

std::set<std::string> ReadEnabledKeys(const fs::path& path)
{
  // A missing or damaged list reads as empty, so every mod then comes out as disabled.
  const picojson::object list = ReadEnableList(path).value_or(picojson::object());
  const auto mods = list.find("mods");
  if (mods == list.end() || !mods->second.is<picojson::array>())
    return {};

  std::set<std::string> keys;
  for (const picojson::value& element : mods->second.get<picojson::array>())
  {
    const std::string key = GetModKey(element);
    // Only an object has a key, and picojson's `get` by name works on objects alone, so the key is
    // tested first. An "enabled" that is missing or no boolean counts as off.
    const picojson::value enabled = key.empty() ? picojson::value() : element.get("enabled");
    if (enabled.is<bool>() && enabled.get<bool>())
      keys.insert(key);
  }
  return keys;
}

// `root` must be an object, which ScanGraphicsMods checks before the call. A missing or mistyped
// text stays empty, except that the title falls back to the name of the folder that holds the
// file.
GraphicsModEntry ReadModDescription(const fs::path& file, const picojson::value& root)
{
  GraphicsModEntry mod;
  if (const picojson::value& meta = root.get("meta"); meta.is<picojson::object>())
  {
    const picojson::object& texts = meta.get<picojson::object>();
    mod.title = Common::ReadJsonString(texts, "title").value_or("");
    mod.author = Common::ReadJsonString(texts, "author").value_or("");
    mod.description = Common::ReadJsonString(texts, "description").value_or("");
  }
  if (mod.title.empty())
    mod.title = file.parent_path().filename();
  return mod;
}

void ScanGraphicsMods(const fs::path& base, bool is_system, std::string_view disc_id,
                      const std::set<std::string>& enabled_keys,
                      std::vector<GraphicsModEntry>* mods, std::vector<std::string>* faults)
{
  const auto refuse = [&](const fs::path& file, const std::string& reason)
  {
    // The player knows it by its own path, not by that of our link.
    std::error_code unreadable;
    if (faults)
      faults->push_back(fs::canonical(file, unreadable).string() + " can't be used: " + reason);
  };
  for (const fs::path file : Common::FindModDescriptions(base, std::string(disc_id)))
  {
    picojson::value root;
    // Stands as the reason in case the parser gives none of its own.
    std::string error = "it can't be read";
    if (!Common::ParseJsonFile(file, &root, &error, Common::MAX_MOD_JSON_SIZE))
    {
      // Behind that stands the text at which the parser stopped.
      refuse(file, error.substr(0, error.find(" near:")));
      continue;
    }
    if (!root.is<picojson::object>())
    {
      refuse(file, "it holds no object");
      continue;
    }
    GraphicsModEntry mod = ReadModDescription(file, root);
    mod.is_system = is_system;
    // The path as reached: a resolved one would leave the base folder through the mod's link.
    mod.path = file.lexically_relative(base).generic_string();
    // `mod.path` has to be set by now, as it is part of the key. A mod that the list doesn't know
    // is off.
    mod.enabled = enabled_keys.contains(MakeModKey(is_system, mod.path));
    mods->push_back(std::move(mod));
  }
}
}  // namespace

fs::path GetGraphicsModConfigPath(const fs::path& user_directory, std::string_view disc_id)
{
  return user_directory / "Config/GraphicMods" / (std::string(disc_id) + ".json");
}

std::vector<GraphicsModEntry> CollectGraphicsModEntries(const fs::path& user_directory,
                                                        const fs::path& system_folder,
                                                        std::string_view disc_id,
                                                        std::vector<std::string>* faults)
{
  const std::set<std::string> enabled_keys =
      ReadEnabledKeys(GetGraphicsModConfigPath(user_directory, disc_id));
  std::vector<GraphicsModEntry> mods;
  ScanGraphicsMods(user_directory / "Load/GraphicMods", false, disc_id, enabled_keys, &mods,
                   faults);
  if (!system_folder.empty())
    ScanGraphicsMods(system_folder / "Load/GraphicMods", true, disc_id, enabled_keys, &mods,
                     faults);

  // False sorts before true, which puts the user's mods first. Mods with equal titles keep the
  // order in which they were found.
  std::ranges::stable_sort(mods, {},
                           [](const GraphicsModEntry& mod) {
                             return std::tuple<bool, const std::string&>(mod.is_system, mod.title);
                           });
  return mods;
}

bool WriteGraphicsModConfig(const fs::path& user_directory, std::string_view disc_id,
                            const std::vector<GraphicsModEntry>& entries, std::string* error)
{
  const fs::path path = GetGraphicsModConfigPath(user_directory, disc_id);
  std::optional<picojson::object> list = ReadEnableList(path);
  if (!list && !BackUpDamagedList(path, error))
    return false;
  if (!list)
    list.emplace();
  // A missing "mods" is created here as null, then made an array, so that the `get` below finds
  // the type it needs.
  picojson::value& mods_value = (*list)["mods"];
  if (!mods_value.is<picojson::array>())
    mods_value = picojson::value(picojson::array());
  picojson::array& mods = mods_value.get<picojson::array>();

  for (const GraphicsModEntry& entry : entries)
  {
    // Elements that name no mod have an empty key. The key searched for always has a prefix, so it
    // can't match them, and whatever is found is an object, as the assignment to "enabled"
    // requires.
    auto mod = std::ranges::find(mods, MakeModKey(entry.is_system, entry.path), GetModKey);
    if (mod == mods.end())
    {
      const picojson::object added{
          {"source", picojson::value(entry.is_system ? "system" : "user")},
          {"path", picojson::value(entry.path)},
      };
      // Inserting may move the array's storage, so only the iterator that comes back is valid.
      mod = mods.insert(mods.end(), picojson::value(added));
    }
    mod->get<picojson::object>()["enabled"] = picojson::value(entry.enabled);
  }
  return WriteUserFile(path, picojson::value(*list).serialize(true), error);
}
}  // namespace Launcher
