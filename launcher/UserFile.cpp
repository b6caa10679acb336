#include "launcher/UserFile.h"

#include "Common/FileUtil.h"

namespace Launcher
{
bool WriteUserFile(const std::filesystem::path& path, std::string_view contents, std::string* error)
{
  std::error_code ignored;  // the write fails then
  std::filesystem::create_directories(path.parent_path(), ignored);
  if (!FileUtil::ReplaceFileContents(path, contents, ".morvin-tmp"))
    return true;
  if (error)
    *error = "can't write " + path.string();
  return false;
}
}  // namespace Launcher
