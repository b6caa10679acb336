#include "VideoCommon/Pipelines/PipelineUidCacheFile.h"

#include <array>

#include "Common/Log.h"
#include "VideoCommon/Pipelines/PipelineUidRecord.h"

namespace
{
constexpr std::array<u8, 8> HEADER{'P', 'U', 'I', 'D', /* version */ 8, 0, 0, 0};
}

void PipelineUidCacheFile::Close()
{
  m_file.Close();
  m_lock.reset();
}

std::vector<PipelineUid> PipelineUidCacheFile::OpenAndRead(const std::string& path)
{
  Close();
  if (m_lock.emplace(path).IsTaken())
    return {};
  if (m_file.Open(path, "rb+"))
  {
    if (auto uids = Read())
      return *std::move(uids);
  }
  m_file.Open(path, "wb");
  m_file.WriteBytes(HEADER.data(), HEADER.size());
  return {};
}

std::optional<std::vector<PipelineUid>> PipelineUidCacheFile::Read()
{
  std::array<u8, HEADER.size()> header;
  std::array<u8, sizeof(PipelineUidRecord)> record;
  const u64 size = m_file.GetSize();
  if (!m_file.ReadBytes(header.data(), header.size()) || header != HEADER ||
      (size - header.size()) % record.size() != 0)
  {
    return std::nullopt;
  }

  std::vector<PipelineUid> uids;
  for (u64 position = header.size(); position < size; position += record.size())
  {
    if (!m_file.ReadBytes(record.data(), record.size()))
      return std::nullopt;
    if (const auto uid = PipelineUidRecord::ToUid(record))
      uids.push_back(*uid);
  }
  // A stream must be positioned between reading and writing.
  if (!m_file.Seek(size, FileUtil::StdioFile::Origin::Begin))
    return std::nullopt;
  return uids;
}

void PipelineUidCacheFile::AppendPipelineUid(const PipelineUid& uid)
{
  if (!m_file.IsOpen())
    return;
  const PipelineUidRecord record = PipelineUidRecord::FromUid(uid);
  // At once: a run that ends in the middle of a record would cost all of the file.
  if (!m_file.WriteBytes(&record, sizeof(record)) || !m_file.Flush())
  {
    LogWarning(LogType::Video, "Writing pipeline UID to cache failed, closing file.");
    Close();
  }
}
