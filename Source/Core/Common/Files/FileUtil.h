#pragma once

#include <fstream>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "Common/Types.h"

namespace FileUtil
{
bool Exists(const std::string& path);
bool IsDirectory(const std::string& path);
/// One level. An existing folder is success.
bool CreateDir(const std::string& path);
bool Delete(const std::string& path);
/// Links inside the tree are removed, never followed. An empty path is refused.
bool DeleteDirRecursively(const std::string& path);

bool LoadFileContents(const std::string& path, std::string* contents);
bool StoreFileContents(const std::string& path, std::string_view contents);

/// What went wrong while a file was replaced.
struct ReplaceError
{
  enum class Step : u8
  {
    Write,
    Rename,
  } step;
  std::error_code error;
};
/// Writes `path` + `suffix` whole and renames it over `path`, so that a reader sees the old or the
/// new file, never a part. Links are resolved and the old file's mode is kept.
std::optional<ReplaceError> ReplaceFileContents(const std::string& path, std::string_view contents,
                                                std::string_view suffix = ".tmp");

/// Returns once all that was written to the disk of `path` outlasts a power cut.
std::error_code FlushDisk(const std::string& path);

/// Opens for output; without a further mode the file is truncated.
bool OpenOutputFileStream(std::ofstream* stream, const std::string& path,
                          std::ios_base::openmode mode = {});
}  // namespace FileUtil
