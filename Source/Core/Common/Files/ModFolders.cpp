/*
 * Finds the folders below a root that belong to a game, and the mod descriptions in them.
 * `FindGameFolders` goes by folder names and by marker files, and `FindModDescriptions` searches
 * its result in a single call, so that a folder reached from two of them is listed once.
 */
#include "Common/Files/ModFolders.h"

#include <set>

#include "Common/Files/FolderWalk.h"
#include "Common/Text.h"

namespace Common
{
namespace fs = std::filesystem;

std::vector<std::string> FindGameFolders(const fs::path& root, const std::string& game_id)
{
  std::error_code unreadable;
  if (game_id.empty() || !fs::is_directory(root, unreadable))
    return {};
  const std::string region_free_id = game_id.substr(0, 3);

  std::set<std::string> folders;
  for (const std::string& name : {game_id, region_free_id})
  {
    // The three-letter name is tried only if the full ID has no folder.
    if (folders.empty() && fs::is_directory(root / name, unreadable))
      folders.insert(root / name);
  }
  for (const fs::path marker : DoFileSearch({root.string()}, {".txt"}, true))
  {
    const std::string name = marker.stem();
    const fs::path inner = marker.lexically_relative(root);
    // A marker "root/Pack/sub/all.txt" gives the inner path "Pack/sub/all.txt" and so adds
    // "root/Pack". One directly in the root has no parent here and names no folder.
    if ((name == game_id || name == region_free_id || name == "all") && inner.has_parent_path())
      folders.insert(root / *inner.begin());
  }
  return {folders.begin(), folders.end()};
}

bool IsModDescription(const fs::path& file)
{
  return file.stem() == "metadata" && EqualsIgnoringCase(file.extension().native(), ".json");
}

std::vector<std::string> FindModDescriptions(const fs::path& root, const std::string& game_id)
{
  std::vector<std::string> files = DoFileSearch(FindGameFolders(root, game_id), {".json"}, true);
  std::erase_if(files, [](const fs::path& file) { return !IsModDescription(file); });
  return files;
}
}  // namespace Common
