#pragma once

#include <cstddef>
#include <string>

#include "Common/Types.h"

namespace FileUtil
{
/// A file without a buffer of its own. It keeps its offset itself, so that reads at given places
/// may run on several threads. After a failure `errno` tells the reason.
class DirectIOFile
{
public:
  enum class Access : u8
  {
    Read,
    Create,  // a new file, for reading and writing; an existing one is an error
  };

  DirectIOFile() = default;
  DirectIOFile(const std::string& path, Access access) { Open(path, access); }
  ~DirectIOFile() { Close(); }
  DirectIOFile(DirectIOFile&& other) noexcept;
  DirectIOFile& operator=(DirectIOFile&& other) noexcept;

  /// Regular files only. Closes the old file first.
  bool Open(const std::string& path, Access access);
  /// False when the system reports a late write error.
  bool Close();
  bool IsOpen() const { return m_descriptor >= 0; }

  u64 GetSize() const;  // 0 without a file
  u64 Tell() const { return m_offset; }
  void Seek(u64 offset) { m_offset = offset; }

  /// All of the bytes or false; the offset moves on success.
  bool Read(void* data, std::size_t size);
  bool Write(const void* data, std::size_t size);

  bool ReadAt(u64 offset, void* data, std::size_t size) const;
  bool WriteAt(u64 offset, const void* data, std::size_t size);

private:
  int m_descriptor = -1;
  u64 m_offset = 0;
};
}  // namespace FileUtil
