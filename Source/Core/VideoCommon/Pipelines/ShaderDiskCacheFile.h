#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Files/FileLock.h"
#include "Common/Files/StdioFile.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"

/// A file of keys of one size, each with some bytes, that only grows. It holds for one revision of
/// the shaders; another one starts it anew. Failures are silent: what is lost is compiled again.
///
/// It belongs to the first who opens it. For all others it is empty and stays so, since the records
/// of two programs would run into each other.
class ShaderDiskCacheFile
{
public:
  /// Both spans live only during the call.
  using Reader = std::function<void(std::span<const u8> key, std::span<const u8> value)>;

  explicit ShaderDiskCacheFile(u16 key_size) : m_key_size(key_size) {}

  /// Leaves damaged records out. Returns how many are sound; the next `Append` stands behind them.
  u32 OpenAndRead(const std::string& path, const Reader& reader);
  /// Starts it anew.
  void Create(const std::string& path);
  void Append(const void* key, std::span<const u8> value);
  void Close();

private:
  struct Record
  {
    std::vector<u8> key, value;
    u32 hash = 0;
  };

  bool Claim(const std::string& path);
  void WriteHeader(const std::string& path);
  /// Nothing when the file ends within it.
  std::optional<Record> ReadRecord(u64 file_size);

  const u16 m_key_size;
  std::optional<FileUtil::FileLock> m_lock;  // goes after the file, which writes when it is closed
  FileUtil::StdioFile m_file;
};

/// Makes the folder of the shader caches when it is missing. Empty without a user directory.
std::string MakeShaderCacheFilePath(APIType api_type, std::string_view type, bool with_game_id,
                                    bool with_host_flags, bool with_api = true);
