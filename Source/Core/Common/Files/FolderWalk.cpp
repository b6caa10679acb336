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
  return !error && !IsSameOrInside(fs::canonical(start, error), target) &&
         !IsSameOrInside(fs::canonical(folder.parent_path(), error), target);
}

void WalkFolder(const fs::path& folder,
                const std::function<bool(const fs::directory_entry& entry)>& visit)
{
  std::error_code error;
  std::set<fs::path> entered{fs::canonical(folder, error)};
  if (error)
    return;

  std::vector<fs::path> pending{folder};
  for (std::size_t i = 0; i < pending.size(); ++i)
  {
    std::vector<fs::directory_entry> entries;
    fs::directory_iterator listing(pending[i], fs::directory_options::skip_permission_denied,
                                   error);
    for (; !error && listing != fs::end(listing); listing.increment(error))
      entries.push_back(*listing);
    if (error)
      return;

    std::ranges::sort(entries);
    for (const fs::directory_entry& entry : entries)
    {
      if (!visit(entry))
        return;

      std::error_code unreadable;
      if (!entry.is_directory(unreadable) || !MayEnterFolder(entry.path(), folder))
        continue;
      const fs::path target = fs::canonical(entry.path(), unreadable);
      if (!unreadable && entered.insert(target).second)
        pending.push_back(entry.path());
    }
  }
}

static bool EndsInOneOf(std::string_view name, const std::vector<std::string>& extensions)
{
  return std::any_of(extensions.begin(), extensions.end(),
                     [name](const std::string& extension)
                     {
                       return name.size() >= extension.size() &&
                              EqualsIgnoringCase(name.substr(name.size() - extension.size()),
                                                 extension);
                     });
}

std::vector<std::string> DoFileSearch(const std::vector<std::string>& folders,
                                      const std::vector<std::string>& extensions, bool recursive)
{
  std::set<std::string> found;
  std::set<std::pair<dev_t, ino_t>> visited;
  std::deque<std::pair<fs::path, fs::path>> waiting;  // a folder, and where its search began
  for (const std::string& folder : folders)
    waiting.emplace_back(folder, folder);
  while (!waiting.empty())
  {
    const auto [folder, start] = std::move(waiting.front());
    waiting.pop_front();
    struct stat status;
    if (::stat(folder.c_str(), &status) == 0 &&
        !visited.emplace(status.st_dev, status.st_ino).second)
      continue;

    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
    {
      std::error_code broken_link;
      if (entry->is_directory(broken_link))
      {
        if (!recursive || !MayEnterFolder(entry->path(), start))
          continue;
        // Links wait until the end, so that a folder goes by its own name where it has one here.
        if (entry->is_symlink(broken_link))
          waiting.emplace_back(entry->path(), start);
        else
          waiting.emplace_front(entry->path(), start);
      }
      else if (EndsInOneOf(entry->path().filename().native(), extensions))
      {
        if (entry->is_regular_file(broken_link))
          found.insert(entry->path().string());
        else if (entry->is_other(broken_link))  // reading a pipe or a device may never end
          LogWarning(LogType::General, "Left out {}: it is not a regular file",
                     entry->path().string());
      }
    }
    if (error)
    {
      LogError(LogType::General, "{} error on {}: {}", __func__, folder.string(), error.message());
    }
  }
  return {found.begin(), found.end()};
}
}  // namespace Common
