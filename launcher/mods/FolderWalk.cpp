/*
 * Walks a folder tree breadth first, from a queue that holds each folder's path as reached beside
 * its canonical one. The listing and `visit` use the first, while the second decides whether a
 * folder may be entered.
 */
#include "launcher/mods/FolderWalk.h"

#include <algorithm>
#include <set>
#include <vector>

namespace Launcher
{
namespace fs = std::filesystem;

bool IsSameOrInside(const fs::path& inner, const fs::path& outer)
{
  // Whole components are compared, so "/a/bc" is not inside "/a/b".
  return std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first == outer.end();
}

void WalkFolder(const fs::path& folder,
                const std::function<bool(const fs::directory_entry& entry)>& visit)
{
  std::error_code error;
  const fs::path start = fs::canonical(folder, error);
  if (error)
    return;

  std::set<fs::path> entered{start};
  std::vector<std::pair<fs::path, fs::path>> pending{{folder, start}};  // as reached, and real
  // The queue grows inside the loop, which would invalidate iterators and references: hence the
  // index, and the copy of the pair below.
  for (std::size_t i = 0; i < pending.size(); ++i)
  {
    const auto [path, real_path] = pending[i];
    std::vector<fs::directory_entry> entries;
    fs::directory_iterator listing(path, fs::directory_options::skip_permission_denied, error);
    for (; !error && listing != fs::end(listing); listing.increment(error))
      entries.push_back(*listing);
    if (error)
      return;

    // The system lists entries in no fixed order; sorting makes the walk repeatable.
    std::ranges::sort(entries);
    for (const fs::directory_entry& entry : entries)
    {
      if (!visit(entry))
        return;

      std::error_code unreadable;
      if (!entry.is_directory(unreadable))
        continue;
      const fs::path target = fs::canonical(entry.path(), unreadable);
      if (unreadable || IsSameOrInside(start, target) || IsSameOrInside(real_path, target))
        continue;
      if (entered.insert(target).second)
        pending.emplace_back(entry.path(), target);
    }
  }
}
}  // namespace Launcher
