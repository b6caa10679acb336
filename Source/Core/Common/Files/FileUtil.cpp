#include "Common/Files/FileUtil.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Common/Files/StdioFile.h"
#include "Common/Log.h"

namespace fs = std::filesystem;

namespace FileUtil
{
namespace
{
std::error_code LastError()
{
  return {errno, std::system_category()};
}
}  // namespace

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
  if (::unlink(path.c_str()) == 0)
    return true;
  LogWarning(LogType::General, "{}: failed on {}: {}", __func__, path, LastError().message());
  return false;
}

bool DeleteDirRecursively(const std::string& path)
{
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
  std::string data(std::size_t(status.st_size) + 1, '\0');
  std::size_t size = 0;
  while ((size += std::fread(data.data() + size, 1, data.size() - size, file.get())) == data.size())
    data.resize(2 * size + 0x1000);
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
  const int file = ::open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode ? 0600 : 0666);
  if (file < 0)
    return LastError();

  // Refused where every file is root's, as on many a drive that is shared with Windows.
  if (mode)
    (void)::fchmod(file, *mode);
  std::error_code error;
  while (!error && !contents.empty())
  {
    const ssize_t written = ::write(file, contents.data(), contents.size());
    if (written >= 0)
      contents.remove_prefix(std::size_t(written));
    else if (errno != EINTR)
      error = LastError();
  }
  // Without it a power cut can leave the new name on an empty file.
  if (!error && ::fsync(file) != 0)
    error = LastError();
  if (::close(file) != 0 && !error)
    error = LastError();
  if (error)
    ::unlink(path);
  return error;
}

std::optional<ReplaceError> ReplaceFileContents(const std::string& path, std::string_view contents,
                                                std::string_view suffix)
{
  using Step = ReplaceError::Step;

  // A link may lead to a file that isn't there yet, so `canonical` won't do.
  fs::path target = path;
  std::error_code error;
  for (int links = 0; fs::is_symlink(fs::symlink_status(target, error)); ++links)
  {
    if (links == 40)
      return ReplaceError{Step::Write,
                          std::make_error_code(std::errc::too_many_symbolic_link_levels)};
    target = target.parent_path() / fs::read_symlink(target, error);
  }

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
    error = LastError();
    ::unlink(temporary.c_str());
    return ReplaceError{Step::Rename, error};
  }
  return std::nullopt;
}

std::error_code FlushDisk(const std::string& path)
{
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0)
    return LastError();
  const std::error_code error = ::syncfs(file) == 0 ? std::error_code() : LastError();
  ::close(file);
  return error;
}

bool OpenOutputFileStream(std::ofstream* stream, const std::string& path,
                          std::ios_base::openmode mode)
{
  stream->open(path, mode | std::ios_base::out);
  return stream->is_open();
}
}  // namespace FileUtil
