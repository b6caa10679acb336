#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Common/Files/FileLock.h"
#include "Common/Files/StdioFile.h"
#include "VideoCommon/Pipelines/PipelineUid.h"

/// The keys of all pipelines that one game has drawn with, whatever the backend, so that its next
/// run can compile them before they are needed. As with the shaders' files, only the first who
/// opens it has it.
class PipelineUidCacheFile
{
public:
  /// Leaves out damaged records. Starts the file anew when it is damaged as a whole or missing.
  std::vector<PipelineUid> OpenAndRead(const std::string& path);
  /// Does nothing without an open file.
  void AppendPipelineUid(const PipelineUid& uid);
  void Close();

private:
  std::optional<std::vector<PipelineUid>> Read();

  std::optional<FileUtil::FileLock> m_lock;  // goes after the file
  FileUtil::StdioFile m_file;
};
