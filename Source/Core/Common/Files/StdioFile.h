#pragma once

#include <cstdio>
#include <string>

#include "Common/Types.h"

namespace FileUtil
{
/// A stdio file with a good flag that every failed or short operation clears.
class StdioFile
{
public:
  enum class Origin : int
  {
    Begin = SEEK_SET,
    Current = SEEK_CUR,
    End = SEEK_END,
  };

  StdioFile() = default;
  StdioFile(const std::string& path, const char* mode);
  ~StdioFile();
  StdioFile(StdioFile&& other) noexcept;
  StdioFile& operator=(StdioFile&& other) noexcept;

  /// Closes the old file first.
  bool Open(const std::string& path, const char* mode);
  /// The good flag, or false without a file.
  bool Close();

  bool IsOpen() const { return m_file != nullptr; }
  bool IsGood() const { return m_good; }
  void ClearError();

  bool ReadBytes(void* data, std::size_t size);
  bool WriteBytes(const void* data, std::size_t size);
  bool Flush();
  bool Seek(s64 offset, Origin origin);
  s64 Tell() const;     // -1 without a file
  u64 GetSize() const;  // 0 without a file

private:
  std::FILE* m_file = nullptr;
  bool m_good = true;
};
}  // namespace FileUtil
