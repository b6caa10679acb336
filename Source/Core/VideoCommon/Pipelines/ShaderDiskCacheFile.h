#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "Common/Files/StdioFile.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"

/// A file of keys of one size, each with some bytes, that only grows. It holds for one revision of
/// the program; another one starts it anew. Failures are silent: what is lost is compiled again.
class ShaderDiskCacheFile
{
public:
  /// Both spans live only during the call.
  using Reader = std::function<void(std::span<const u8> key, std::span<const u8> value)>;

  explicit ShaderDiskCacheFile(u16 key_size) : m_key_size(key_size) {}

  /// Reads up to the first damaged record, which the next `Append` overwrites. Returns how many.
  u32 OpenAndRead(const std::string& path, const Reader& reader);
  void Append(const void* key, std::span<const u8> value);
  void Close();

private:
  bool ReadRecord(u64 file_size, const Reader& reader);

  const u16 m_key_size;
  FileUtil::StdioFile m_file;
  u32 m_record_count = 0;
};

/// Makes the folder of the shader caches when it is missing. Empty without a user directory.
std::string MakeShaderCacheFilePath(APIType api_type, std::string_view type, bool with_game_id,
                                    bool with_host_flags, bool with_api = true);
