#include "Core/IOS/WiiRoot.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "Common/Files/FileUtil.h"
#include "Common/Log.h"

namespace IOS::HLE
{
namespace
{
/// Deletes the folder and nothing beside, above or behind it.
void DeleteRoot(const std::string& root)
{
  if (root.empty())
    return;
  // With a slash at its end a link would stand for the folder behind it.
  std::filesystem::path path(root);
  while (path.has_relative_path() && !path.has_filename())
    path = path.parent_path();

  const bool leaves_itself =
      std::ranges::any_of(path, [](const auto& part) { return part == ".." || part == "."; });
  if (leaves_itself || !path.is_absolute() || !path.has_relative_path())
  {
    Common::LogError(LogType::General, "{} is no temporary folder and is not deleted", root);
    return;
  }
  FileUtil::DeleteDirRecursively(path.string());
}
}  // namespace

WiiRoots& GetWiiRoots()
{
  // Never destroyed: the machine, a static object too, cleans up when it goes.
  static auto& roots = *new WiiRoots;
  return roots;
}

void CleanUpWiiRoot()
{
  WiiRoots& roots = GetWiiRoots();
  if (!roots.temporary_root.empty())
  {
    DeleteRoot(std::exchange(roots.temporary_root, {}));
    DeleteRoot(std::exchange(roots.redirect_root, {}));
    roots.temporary_redirects.clear();
  }
  roots.redirects.clear();
  roots.active = false;
}
}  // namespace IOS::HLE
