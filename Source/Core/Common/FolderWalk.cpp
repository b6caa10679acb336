/*
 * Shows a visitor what lies below a folder, level by level: subfolders join the end of a list that
 * the loop works through. Canonical paths tell whether a folder was entered before, under whatever
 * name.
 */
#include "Common/FolderWalk.h"

#include <algorithm>
#include <set>
#include <vector>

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
  // The start counts as entered from the beginning. If it can't be resolved, the visitor is not
  // called at all.
  std::set<fs::path> entered{fs::canonical(folder, error)};
  if (error)
    return;

  std::vector<fs::path> pending{folder};
  // Goes by index because `push_back` in the loop may move the elements and would invalidate
  // iterators.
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
      // The set holds the real path, but the list gets the path as found, so that the visitor sees
      // names below `folder`.
      if (!unreadable && entered.insert(target).second)
        pending.push_back(entry.path());
    }
  }
}
}  // namespace Common
