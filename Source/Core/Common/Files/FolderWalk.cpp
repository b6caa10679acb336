/*
 * Walks folder trees with one loop, `WalkFolders`, to which both `WalkFolder` and `DoFileSearch`
 * hand a visitor. Folders wait in a queue, each beside the start it was reached from. A folder is
 * listed, its entries are shown to the visitor in sorted order, and its subfolders join the queue
 * if `MayEnterFolder` agrees. The set of entered folders spans all the starts of a call, so
 * overlapping starts are not walked twice.
 */
#include "Common/Files/FolderWalk.h"

#include <algorithm>
#include <deque>
#include <set>
#include <utility>

#include <sys/stat.h>

#include "Common/Log.h"
#include "Common/Text.h"

namespace Common
{
namespace fs = std::filesystem;

// Compares whole path components, not characters: "/a/b/c" uses up "/a/b" and is inside, while
// "/a/bc" differs at "bc" and is not.
bool IsSameOrInside(const fs::path& inner, const fs::path& outer)
{
  return std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first == outer.end();
}

bool MayEnterFolder(const fs::path& folder, const fs::path& start)
{
  std::error_code error;
  if (!fs::is_symlink(folder, error))
    return true;
  const fs::path target = fs::canonical(folder, error);
  // A link "/mods/x/up" to "/mods" is refused, because its target holds the link's own parent. The
  // parent is tested besides the start, since an earlier link may have led the walk out of the
  // start.
  return !error && !IsSameOrInside(fs::canonical(start, error), target) &&
         !IsSameOrInside(fs::canonical(folder.parent_path(), error), target);
}

using Visitor = std::function<bool(const fs::directory_entry& entry)>;

static void WalkFolders(const std::vector<fs::path>& folders, bool recursive, const Visitor& visit)
{
  std::set<std::pair<dev_t, ino_t>> entered;
  std::deque<std::pair<fs::path, fs::path>> waiting;  // a folder, and where its search began
  for (const fs::path& folder : folders)
    waiting.emplace_back(folder, folder);
  while (!waiting.empty())
  {
    const auto [folder, start] = std::move(waiting.front());
    waiting.pop_front();
    struct stat status;
    // `stat` follows links, so a folder has the same device and inode numbers under all its names.
    // When `stat` fails, the listing below is still tried, and its error gets logged.
    if (::stat(folder.c_str(), &status) == 0 &&
        !entered.emplace(status.st_dev, status.st_ino).second)
      continue;

    std::error_code error;
    std::set<fs::directory_entry> entries;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
      entries.insert(*entry);
    if (error)
      LogError(LogType::General, "Can't read the folder {}: {}", folder.string(), error.message());

    for (const fs::directory_entry& entry : entries)
    {
      // Ends the whole walk, with all that is still waiting, not just this folder.
      if (!visit(entry))
        return;
      std::error_code broken_link;
      if (!recursive || !entry.is_directory(broken_link) || !MayEnterFolder(entry.path(), start))
        continue;
      // Links wait until the end, so that a folder goes by its own name where it has one here.
      if (entry.is_symlink(broken_link))
        waiting.emplace_back(entry.path(), start);
      else
        waiting.emplace_front(entry.path(), start);
    }
  }
}

void WalkFolder(const fs::path& folder, const Visitor& visit)
{
  WalkFolders({folder}, true, visit);
}

static bool EndsInOneOf(std::string_view name, const std::vector<std::string>& extensions)
{
  return std::any_of(extensions.begin(), extensions.end(),
                     [name](const std::string& extension)
                     {
                       // The size test comes first because the subtraction would wrap round for a
                       // name shorter than the extension. "a.PNG" with ".png" compares the last 4
                       // of 5 characters.
                       return name.size() >= extension.size() &&
                              EqualsIgnoringCase(name.substr(name.size() - extension.size()),
                                                 extension);
                     });
}

std::vector<std::string> DoFileSearch(const std::vector<std::string>& folders,
                                      const std::vector<std::string>& extensions, bool recursive)
{
  std::set<std::string> found;
  WalkFolders({folders.begin(), folders.end()}, recursive,
              [&](const fs::directory_entry& entry)
              {
                std::error_code broken_link;
                if (!EndsInOneOf(entry.path().filename().native(), extensions))
                  return true;
                if (entry.is_regular_file(broken_link))
                  found.insert(entry.path().string());
                else if (entry.is_other(broken_link))  // reading a pipe or a device may never end
                  LogWarning(LogType::General, "Left out {}: it is not a regular file",
                             entry.path().string());
                return true;
              });
  return {found.begin(), found.end()};
}
}  // namespace Common
