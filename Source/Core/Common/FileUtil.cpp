/*
 * Finds the user and system folders and wraps file access so that file system errors come back as
 * results instead of exceptions. `SetUserDirectory` fills a table of paths that `LookUpUserPath`
 * reads without a lock, so it has to run before other threads look paths up. Files are read whole,
 * stored directly, or replaced through a temporary file that is renamed over the target.
 * `DoFileSearch` works through a queue of folders and returns the matching paths sorted and
 * without duplicates.
 */
#include "Common/FileUtil.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <memory>
#include <set>
#include <utility>

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Common/FolderWalk.h"
#include "Common/Log.h"
#include "Common/StdioFile.h"
#include "Common/Text.h"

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
// The index is given in each row, so the order is free; a trailing "/" makes `SetUserDirectory`
// create the folder.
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

// Has to come right after the failed call, before another one changes `errno`.
std::error_code LastError()
{
  return {errno, std::system_category()};
}
}  // namespace

bool SetUserDirectory(std::string directory)
{
  auto& paths = GetUserPaths();
  // An empty directory leaves all paths empty and creates nothing.
  paths.fill({});
  if (directory.empty())
    return true;

  std::error_code error;
  // Absolute, so that a later change of the working directory does not move the paths.
  directory = fs::absolute(directory, error).string();
  if (!directory.ends_with('/'))
    directory += '/';
  for (const UserPath& entry : USER_PATHS)
  {
    std::string& path = paths[std::size_t(entry.index)];
    path = directory + entry.path;
    // The first error stays: later paths are still filled in, but no more folders are created.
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
  // A relative value is passed over and the home directory decides.
  if (data && *data == '/')
    return data;
  const char* home = std::getenv("HOME");
  if (!home || *home == '\0')
  {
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
        // A program at /opt/emu/app gives /opt/emu/Sys/.
        return (fs::read_symlink("/proc/self/exe", error).parent_path() / "Sys/").string();
      }());
  return folder;
}

bool Exists(const std::string& path)
{
  std::error_code error;
  return fs::exists(path, error);
}

bool IsDirectory(const std::string& path)
{
  std::error_code error;
  return fs::is_directory(path, error);
}

bool CreateDir(const std::string& path)
{
  std::error_code error;
  // False without an error when the folder is there already.
  fs::create_directory(path, error);
  if (error)
    LogError(LogType::General, "{}: failed on {}: {}", __func__, path, error.message());
  return !error;
}

bool Delete(const std::string& path)
{
  // Unlinks files but not folders; one that is missing gives a warning and false.
  if (::unlink(path.c_str()) == 0)
    return true;
  LogWarning(LogType::General, "{}: failed on {}: {}", __func__, path, LastError().message());
  return false;
}

bool DeleteDirRecursively(const std::string& path)
{
  // Set beforehand, so that an empty path fails without `remove_all`. A path that does not exist
  // counts as deleted.
  std::error_code error = std::make_error_code(std::errc::invalid_argument);
  if (!path.empty())
    fs::remove_all(path, error);
  if (error)
    LogError(LogType::General, "{}: {} failed. {}", __func__, path, error.message());
  return !error;
}

bool LoadFileContents(const std::string& path, std::string* contents)
{
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"),
                                                             &std::fclose);
  if (!file)
    return false;

  // Read to the end, not up to the size: files of /proc have none, and others grow.
  struct stat status;
  if (::fstat(::fileno(file.get()), &status) != 0)
    return false;
  // The spare byte lets the first read come up short at the end of the file, which ends the loop:
  // 100 bytes are read into 101. With a size of 0, one byte fills the buffer, which then grows to
  // 2 * 1 + 0x1000 = 4098.
  std::string data(std::size_t(status.st_size) + 1, '\0');
  std::size_t size = 0;
  while ((size += std::fread(data.data() + size, 1, data.size() - size, file.get())) == data.size())
    data.resize(2 * size + 0x1000);
  // `contents` is still untouched on every failure.
  if (std::ferror(file.get()))
    return false;
  data.resize(size);
  *contents = std::move(data);
  return true;
}

bool StoreFileContents(const std::string& path, std::string_view contents)
{
  StdioFile file(path, "wb");
  file.WriteBytes(contents.data(), contents.size());
  return file.Close();
}

/// Writes a new file whole, down to the disk.
static std::error_code WriteNewFile(const char* path, std::string_view contents,
                                    std::optional<mode_t> mode)
{
  ::unlink(path);  // left by a crash, or a link into somewhere else
  // `O_EXCL` refuses a file or link that turns up after the unlinking. With a mode to copy, the
  // file stays private until `fchmod`; otherwise 0666 leaves the rights to the umask.
  const int file = ::open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode ? 0600 : 0666);
  if (file < 0)
    return LastError();

  std::error_code error;
  if (mode && ::fchmod(file, *mode) != 0)
    error = LastError();
  while (!error && !contents.empty())
  {
    // One call may take just part of the text; after an interruption the same rest is tried again.
    const ssize_t written = ::write(file, contents.data(), contents.size());
    if (written >= 0)
      contents.remove_prefix(std::size_t(written));
    else if (errno != EINTR)
      error = LastError();
  }
  // Without it a power cut can leave the new name on an empty file.
  if (!error && ::fsync(file) != 0)
    error = LastError();
  // Closing can report a late write error; an earlier one takes precedence.
  if (::close(file) != 0 && !error)
    error = LastError();
  if (error)
    ::unlink(path);
  return error;
}

// Writes a sibling of the target and renames it over the target, so other processes see the old
// contents or the new, not a mixture. A failure before the rename leaves the old file as it was.
// `suffix` must not be empty, or both names would be the same.
std::optional<ReplaceError> ReplaceFileContents(const std::string& path, std::string_view contents,
                                                std::string_view suffix)
{
  using Step = ReplaceError::Step;

  // A link may lead to a file that isn't there yet, so `canonical` won't do.
  fs::path target = path;
  std::error_code error;
  // Follows links by hand, so that the file behind them is replaced and the links stay; the count
  // ends circles.
  for (int links = 0; fs::is_symlink(fs::symlink_status(target, error)); ++links)
  {
    if (links == 40)
      return ReplaceError{Step::Write,
                          std::make_error_code(std::errc::too_many_symbolic_link_levels)};
    // A relative link counts from its own folder: /a/b pointing to c/d gives /a/c/d. An absolute
    // one replaces the whole path.
    target = target.parent_path() / fs::read_symlink(target, error);
  }

  // Stays empty when there is no old file whose rights could be kept.
  std::optional<mode_t> mode;
  struct stat status;
  if (::stat(target.c_str(), &status) == 0)
  {
    // Renaming over a device or a pipe would do away with it.
    if (!S_ISREG(status.st_mode))
    {
      return ReplaceError{
          Step::Rename,
          std::make_error_code(S_ISDIR(status.st_mode) ? std::errc::is_a_directory
                                                       : std::errc::operation_not_permitted)};
    }
    mode = status.st_mode & 07777;
  }

  const std::string temporary = target.string() + std::string(suffix);
  error = WriteNewFile(temporary.c_str(), contents, mode);
  if (error)
    return ReplaceError{Step::Write, error};
  if (std::rename(temporary.c_str(), target.c_str()) != 0)
  {
    // Saved first, because the unlinking may change `errno`.
    error = LastError();
    ::unlink(temporary.c_str());
    return ReplaceError{Step::Rename, error};
  }
  return std::nullopt;
}

bool OpenOutputFileStream(std::ofstream* stream, const std::string& path,
                          std::ios_base::openmode mode)
{
  stream->open(path, mode | std::ios_base::out);
  return stream->is_open();
}
}  // namespace FileUtil

namespace Common
{
static bool EndsInOneOf(std::string_view name, const std::vector<std::string>& extensions)
{
  // Without regard to case; an empty extension fits every name.
  return std::any_of(extensions.begin(), extensions.end(),
                     [name](const std::string& extension)
                     {
                       return name.size() >= extension.size() &&
                              EqualsIgnoringCase(name.substr(name.size() - extension.size()),
                                                 extension);
                     });
}

std::vector<std::string> DoFileSearch(const std::vector<std::string>& folders,
                                      const std::vector<std::string>& extensions, bool recursive)
{
  std::set<std::string> found;
  std::set<std::pair<dev_t, ino_t>> visited;
  std::deque<std::pair<fs::path, fs::path>> waiting;  // a folder, and where its search began
  for (const std::string& folder : folders)
    waiting.emplace_back(folder, folder);
  while (!waiting.empty())
  {
    // Moved out first, since `pop_front` destroys the entry.
    const auto [folder, start] = std::move(waiting.front());
    waiting.pop_front();
    struct stat status;
    // A folder reached twice, by a link or by nested start folders, is searched once, which also
    // ends circles of links. If `stat` fails, the iterator below reports the error.
    if (::stat(folder.c_str(), &status) == 0 &&
        !visited.emplace(status.st_dev, status.st_ino).second)
      continue;

    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
    {
      // Kept apart from `error`, so that one dangling link does not end the loop.
      std::error_code broken_link;
      if (entry->is_directory(broken_link))
      {
        if (!recursive || !MayEnterFolder(entry->path(), start))
          continue;
        // Links wait until the end, so that a folder goes by its own name where it has one here.
        if (entry->is_symlink(broken_link))
          waiting.emplace_back(entry->path(), start);
        else
          waiting.emplace_front(entry->path(), start);
      }
      else if (EndsInOneOf(entry->path().filename().native(), extensions))
      {
        // Follows links, so a link to a regular file counts.
        if (entry->is_regular_file(broken_link))
          found.insert(entry->path().string());
        else if (entry->is_other(broken_link))  // reading a pipe or a device may never end
          LogWarning(LogType::General, "Left out {}: it is not a regular file",
                     entry->path().string());
      }
    }
    // Ends this folder alone; the others are still searched.
    if (error)
    {
      LogError(LogType::General, "{} error on {}: {}", __func__, folder.string(), error.message());
    }
  }
  return {found.begin(), found.end()};
}
}  // namespace Common
