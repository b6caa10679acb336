#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"

#include <array>
#include <vector>

#include <fmt/core.h>

#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Version.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

namespace
{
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
  Common::GetBuildRevision().copy(header.revision.data(), header.revision.size());
  return header;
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
  m_record_count = 0;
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
  while (ReadRecord(file_size, reader))
    end_of_sound_records = m_file.Tell();
  m_file.ClearError();
  m_file.Seek(end_of_sound_records, FileUtil::StdioFile::Origin::Begin);
  return m_record_count;
}

bool ShaderDiskCacheFile::ReadRecord(u64 file_size, const Reader& reader)
{
  u32 value_size, number;
  if (!m_file.ReadBytes(&value_size, sizeof(value_size)) ||
      u64(m_file.Tell()) + m_key_size + value_size + sizeof(number) > file_size)
  {
    return false;
  }

  std::vector<u8> bytes(std::size_t(m_key_size) + value_size);
  if (!m_file.ReadBytes(bytes.data(), bytes.size()) || !m_file.ReadBytes(&number, sizeof(number)) ||
      number != m_record_count + 1)
  {
    return false;
  }
  reader(std::span(bytes).first(m_key_size), std::span(bytes).subspan(m_key_size));
  m_record_count++;
  return true;
}

void ShaderDiskCacheFile::Append(const void* key, std::span<const u8> value)
{
  const u32 value_size = u32(value.size());
  m_record_count++;
  m_file.WriteBytes(&value_size, sizeof(value_size));
  m_file.WriteBytes(key, m_key_size);
  m_file.WriteBytes(value.data(), value.size());
  m_file.WriteBytes(&m_record_count, sizeof(m_record_count));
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
  if (with_host_flags)
    path += fmt::format("-{:06X}", HostShaderFlags::FromActiveConfig().Bits());
  return path + ".cache";
}
