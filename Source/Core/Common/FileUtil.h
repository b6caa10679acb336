#pragma once

#include <fstream>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "Common/Types.h"

namespace FileUtil
{
/// Places in the user directory. Folders end with "/".
enum class UserPathIndex : u8
{
  Config = 5,
  PipelineUidCaches = 9,
  ShaderCaches = 12,
  PostProcessingShaders = 14,
  FailedShaders = 19,
  FrameDumps = 20,
  TextureDumps = 23,
  DSPDumps = 24,
  OnScreenFont = 29,
  FrameTimeLogs = 30,
  GraphicsMods = 39,
  PostProcessingOptions = 51,  // an ini file
  // Not fixed by a caller:
  User = 0,
  CustomTextures = 40,
  Logs = 41,
  KeyFile = 52,
};
constexpr std::size_t USER_PATH_COUNT = 71;

/// Fills the table of user paths below `directory` and makes the folders. Until then every path is
/// empty, and an empty `directory` empties them again. Call it before other threads look paths up.
bool SetUserDirectory(std::string directory);
const std::string& LookUpUserPath(UserPathIndex index);

/// Where the user's programs keep their data: each has a folder of its own in it.
std::string FindUserDataFolder();

/// The system data folder beside the executable; ends with "/".
const std::string& GetSysFolder();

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

/// Opens for output; without a further mode the file is truncated.
bool OpenOutputFileStream(std::ofstream* stream, const std::string& path,
                          std::ios_base::openmode mode = {});
}  // namespace FileUtil

namespace Common
{
/// Files below `folders` whose names end in one of `extensions` (with their dots, in any case),
/// sorted and without duplicates. Directory links are followed; each real folder is visited once.
std::vector<std::string> DoFileSearch(const std::vector<std::string>& folders,
                                      const std::vector<std::string>& extensions, bool recursive);
}  // namespace Common
