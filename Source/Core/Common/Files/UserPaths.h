#pragma once

#include <string>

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
}  // namespace FileUtil
