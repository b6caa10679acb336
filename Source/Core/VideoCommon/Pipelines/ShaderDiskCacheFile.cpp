/*
 * Stores keys and values in a file that can be cut short or damaged at any point and still be
 * read. Opening takes the lock, checks the header, passes each sound record to the reader and
 * leaves the position where Append goes on. A record is the value's size, the key, the value and a
 * hash, so a key of 16 bytes with a value of 100 takes 4 + 16 + 100 + 4 = 124 bytes.
 */
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"

#include <array>

#include <fmt/core.h>
#include <xxhash.h>

#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Version.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

namespace
{
// Compared as a whole, so a difference in any field starts the file anew.
struct Header
{
  std::array<char, 4> magic{'D', 'C', 'A', 'C'};
  u16 key_size = 0;
  u16 value_element_size = 1;
  std::array<char, 40> revision{};

  bool operator==(const Header&) const = default;
};
static_assert(sizeof(Header) == 48);

Header MakeHeader(u16 key_size)
{
  Header header{.key_size = key_size};
  // A shorter revision leaves zeros behind it; of a longer one only the first 40 characters count.
  Common::GetShaderRevision().copy(header.revision.data(), header.revision.size());
  return header;
}

u32 HashRecord(std::span<const u8> key, std::span<const u8> value)
{
  // The value's size seeds the first hash and that hash seeds the second, so damage to size, key
  // or value shows.
  const u32 key_hash = XXH32(key.data(), key.size(), u32(value.size()));
  return XXH32(value.data(), value.size(), key_hash);
}

std::string_view GetAPIWord(APIType api_type)
{
  constexpr std::string_view words[] = {"OpenGL", "D3D", "Vulkan", "Metal"};
  return u32(api_type) < std::size(words) ? words[u32(api_type)] : "";
}
}  // namespace

bool ShaderDiskCacheFile::Claim(const std::string& path)
{
  Close();
  return !m_lock.emplace(path).IsTaken();
}

void ShaderDiskCacheFile::WriteHeader(const std::string& path)
{
  const Header header = MakeHeader(m_key_size);
  m_file.Open(path, "wb");
  m_file.WriteBytes(&header, sizeof(header));
}

void ShaderDiskCacheFile::Create(const std::string& path)
{
  if (Claim(path))
    WriteHeader(path);
}

u32 ShaderDiskCacheFile::OpenAndRead(const std::string& path, const Reader& reader)
{
  if (!Claim(path))
    return 0;
  Header found;
  if (!m_file.Open(path, "r+b") || !m_file.ReadBytes(&found, sizeof(found)) ||
      found != MakeHeader(m_key_size))
  {
    WriteHeader(path);
    return 0;
  }

  const u64 file_size = m_file.GetSize();
  s64 end_of_sound_records = m_file.Tell();
  u32 count = 0;
  while (const std::optional<Record> record = ReadRecord(file_size))
  {
    // The next record may still be sound, so reading goes on.
    if (record->hash != HashRecord(record->key, record->value))
      continue;
    reader(record->key, record->value);
    count++;
    end_of_sound_records = m_file.Tell();
  }
  m_file.ClearError();
  // Damaged records at the end get overwritten, while those between sound ones stay. The seek is
  // also what lets a C stream change from reading to writing.
  m_file.Seek(end_of_sound_records, FileUtil::StdioFile::Origin::Begin);
  return count;
}

std::optional<ShaderDiskCacheFile::Record> ShaderDiskCacheFile::ReadRecord(u64 file_size)
{
  Record record;
  u32 value_size;
  // Checked before the buffers grow, so a damaged size can't ask for gigabytes. The sum is in 64
  // bits and can't wrap.
  if (!m_file.ReadBytes(&value_size, sizeof(value_size)) ||
      u64(m_file.Tell()) + m_key_size + value_size + sizeof(record.hash) > file_size)
  {
    return std::nullopt;
  }
  record.key.resize(m_key_size);
  record.value.resize(value_size);
  if (!m_file.ReadBytes(record.key.data(), record.key.size()) ||
      !m_file.ReadBytes(record.value.data(), record.value.size()) ||
      !m_file.ReadBytes(&record.hash, sizeof(record.hash)))
  {
    return std::nullopt;
  }
  return record;
}

// `key` must point to as many bytes as the constructor was given.
void ShaderDiskCacheFile::Append(const void* key, std::span<const u8> value)
{
  const u32 value_size = u32(value.size());
  const u32 hash = HashRecord({static_cast<const u8*>(key), m_key_size}, value);
  m_file.WriteBytes(&value_size, sizeof(value_size));
  m_file.WriteBytes(key, m_key_size);
  m_file.WriteBytes(value.data(), value.size());
  m_file.WriteBytes(&hash, sizeof(hash));
}

void ShaderDiskCacheFile::Close()
{
  m_file.Close();
  m_lock.reset();
}

std::string MakeShaderCacheFilePath(APIType api_type, std::string_view type, bool with_game_id,
                                    bool with_host_flags, bool with_api)
{
  std::string path = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::ShaderCaches);
  if (path.empty())
    return path;
  if (!FileUtil::Exists(path))
    FileUtil::CreateDir(path);

  if (with_api)
    path += fmt::format("{}-", GetAPIWord(api_type));
  path += type;
  if (with_game_id)
    path += "-" + Config::GetGameId();
  // Other host flags lead to another file: bits 0x1A end the name in "-00001A.cache".
  if (with_host_flags)
    path += fmt::format("-{:06X}", HostShaderFlags::FromActiveConfig().Bits());
  return path + ".cache";
}
