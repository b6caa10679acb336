#include "launcher/FreePath.h"

namespace Launcher
{
namespace fs = std::filesystem;

fs::path MakeUniqueLinkPath(const fs::path& folder, const std::string& name)
{
  fs::path candidate = folder / name;
  // A link that leads nowhere takes its name as well.
  std::error_code unreadable;
  for (int i = 2; fs::exists(fs::symlink_status(candidate, unreadable)); ++i)
    candidate = folder / (name + " (" + std::to_string(i) + ")");
  return candidate;
}
}  // namespace Launcher
