#pragma once

#include <string>

namespace FileUtil
{
/// Keeps other launchers away from something until this object goes or the process ends, however it
/// does. Only those who ask for the lock too are kept away.
class FileLock
{
public:
  /// `path` is a folder, or a file that is made when it isn't there.
  explicit FileLock(const std::string& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

  /// Someone else had the lock already.
  bool IsTaken() const { return m_taken; }

private:
  int m_descriptor;
  bool m_taken;
};
}  // namespace FileUtil
