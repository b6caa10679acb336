#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "DiscIO/Volume.h"

namespace DiscIO
{
class FileSystemGCWii;

/// Writes a disc's system data and files to a folder, in the order in which they lie on the disc.
class DiscExporter
{
public:
  /// The volume must outlive the exporter.
  explicit DiscExporter(Volume* volume);
  ~DiscExporter();

  /// Reads and checks the disc's tables. False with a text in `error`.
  bool Load(std::string* error);
  /// What `Export` will write.
  u64 GetTotalSize() const { return m_total_size; }

  /// Makes `sys` and `files` in an existing folder that holds neither. `on_written` is told the
  /// size of each piece, 1 MiB at most, and returns false to stop. False with a text in `error`;
  /// what was written then stays for the caller to remove.
  bool Export(const std::string& folder, const std::function<bool(u64 size)>& on_written,
              std::string* error);

private:
  bool ExportFile(const std::string& path, u64 offset, u64 size,
                  const std::function<bool(u64 size)>& on_written, std::string* error);

  Volume* m_volume;
  std::vector<SystemArea> m_system_areas;
  std::unique_ptr<FileSystemGCWii> m_file_system;
  u64 m_total_size = 0;
  std::vector<u8> m_buffer;
};
}  // namespace DiscIO
