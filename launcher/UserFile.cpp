/*
 * Reads and replaces whole files of the user directory. The write goes through the read first, so
 * that a file that can't be read stops it before anything on disk has changed.
 */
#include "launcher/UserFile.h"

#include "Common/Files/FileUtil.h"
#include "launcher/Failure.h"

namespace Launcher
{
bool ReadUserFile(const std::filesystem::path& path, std::string* contents, std::string* error)
{
  // In a folder that we may not enter, it may well be there.
  std::error_code ignored;
  const bool missing =
      std::filesystem::status(path, ignored).type() == std::filesystem::file_type::not_found;
  if (!missing && !FileUtil::LoadFileContents(path, contents))
    return Fail(error, "can't read " + path.string());
  return true;
}

bool WriteUserFile(const std::filesystem::path& path, std::string_view contents, std::string* error)
{
  std::error_code ignored;  // the write fails then
  std::string old_contents;
  // Only whether the read works counts here; the text itself is not used. Anything but a regular
  // file skips the test.
  if (std::filesystem::is_regular_file(path, ignored) && !ReadUserFile(path, &old_contents, error))
    return false;
  std::filesystem::create_directories(path.parent_path(), ignored);
  if (FileUtil::ReplaceFileContents(path, contents, ".morvin-tmp"))
    return Fail(error, "can't write " + path.string());
  return true;
}
}  // namespace Launcher
