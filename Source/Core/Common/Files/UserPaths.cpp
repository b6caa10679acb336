/*
 * Keeps a table of the paths in the user directory and finds the base folders for user and system
 * data. `SetUserDirectory` fills the table from `USER_PATHS`, and `LookUpUserPath` hands out
 * references into it. Those references stay valid, but their text changes with the next
 * `SetUserDirectory`, without a lock.
 */
#include "Common/Files/UserPaths.h"

#include <array>
#include <cstdlib>
#include <filesystem>

#include <pwd.h>
#include <unistd.h>

#include "Common/Log.h"

namespace fs = std::filesystem;

namespace FileUtil
{
namespace
{
struct UserPath
{
  UserPathIndex index;
  const char* path;  // below the user directory; folders end with "/"
};
// The rows may stand in any order, as the index picks the slot. A slot without a row stays empty.
constexpr UserPath USER_PATHS[] = {
    {UserPathIndex::User, ""},
    {UserPathIndex::Config, "Config/"},
    {UserPathIndex::PipelineUidCaches, "Cache/Pipelines/"},
    {UserPathIndex::ShaderCaches, "Cache/Shaders/"},
    {UserPathIndex::PostProcessingShaders, "Shaders/"},
    {UserPathIndex::FailedShaders, "Dump/FailedShaders/"},
    {UserPathIndex::FrameDumps, "Dump/Frames/"},
    {UserPathIndex::TextureDumps, "Dump/Textures/"},
    {UserPathIndex::DSPDumps, "Dump/DSP/"},
    {UserPathIndex::OnScreenFont, "Load/Fonts/"},
    {UserPathIndex::FrameTimeLogs, "Logs/FrameTimes/"},
    {UserPathIndex::GraphicsMods, "Load/GraphicMods/"},
    {UserPathIndex::CustomTextures, "Load/Textures/"},
    {UserPathIndex::Logs, "Logs/"},
    {UserPathIndex::PostProcessingOptions, "Config/PostProcessing.ini"},
    {UserPathIndex::KeyFile, "keys.bin"},
};

std::array<std::string, USER_PATH_COUNT>& GetUserPaths()
{
  // Never destroyed: static objects save their files while they go.
  static auto& paths = *new std::array<std::string, USER_PATH_COUNT>;
  return paths;
}
}  // namespace

bool SetUserDirectory(std::string directory)
{
  auto& paths = GetUserPaths();
  paths.fill({});
  if (directory.empty())
    return true;

  std::error_code error;
  // Made absolute, so that a later change of the working directory doesn't move the paths.
  directory = fs::absolute(directory, error).string();
  if (!directory.ends_with('/'))
    directory += '/';
  for (const UserPath& entry : USER_PATHS)
  {
    std::string& path = paths[std::size_t(entry.index)];
    path = directory + entry.path;
    // Entries without a final "/" are files and are not created. After the first error no more
    // folders are made, but the rest of the table is still filled.
    if (path.ends_with('/') && !error)
      fs::create_directories(path, error);
  }
  if (error)
    LogError(LogType::General, "SetUserDirectory: failed on {}: {}", directory, error.message());
  return !error;
}

const std::string& LookUpUserPath(UserPathIndex index)
{
  return GetUserPaths()[std::size_t(index)];
}

std::string FindUserDataFolder()
{
  const char* data = std::getenv("XDG_DATA_HOME");
  // A relative path in this variable is ignored, as the XDG standard demands.
  if (data && *data == '/')
    return data;
  const char* home = std::getenv("HOME");
  if (!home || *home == '\0')
  {
    // Without HOME, the password database names the home folder.
    const passwd* user = getpwuid(getuid());
    home = user ? user->pw_dir : "";
  }
  return std::string(home) + "/.local/share";
}

const std::string& GetSysFolder()
{
  static const std::string& folder = *new std::string(
      []
      {
        std::error_code error;
        // The link leads to the running executable: "/opt/app/program" gives "/opt/app/Sys/". It
        // is read once, on the first call.
        return (fs::read_symlink("/proc/self/exe", error).parent_path() / "Sys/").string();
      }());
  return folder;
}
}  // namespace FileUtil
