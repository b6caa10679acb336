/*
 * Copies a disc's system areas and then its files from a Volume into a folder on the host. Load
 * gathers both lists and adds up their sizes; Export walks them and passes each item to
 * ExportFile, which moves it piece by piece through one shared buffer. Load has to succeed before
 * Export, which dereferences the file system that Load sets. The first failure ends the export.
 */
#include "DiscIO/DiscExporter.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include "Common/Files/DirectIOFile.h"
#include "DiscIO/Blob.h"
#include "DiscIO/FileSystemGCWii.h"

namespace DiscIO
{
namespace
{
constexpr u64 PIECE_SIZE = 1 << 20;
constexpr u64 DISC_CAPACITY = 1459978240;

std::string DescribeWriteError(const std::string& path, int error)
{
  return "can't write " + path + ": " + std::generic_category().message(error);
}
}  // namespace

DiscExporter::DiscExporter(Volume* volume) : m_volume(volume) {}
DiscExporter::~DiscExporter() = default;

bool DiscExporter::Load(std::string* error)
{
  m_system_areas = m_volume->FindSystemAreas(error);
  if (m_system_areas.empty())
    return false;
  m_file_system = m_volume->LoadFileSystem(error);
  if (!m_file_system)
    return false;

  m_total_size = 0;
  for (const SystemArea& area : m_system_areas)
    m_total_size += area.size;
  // Folder entries have size 0 and add nothing, so the total is what the sizes told to
  // `on_written` add up to.
  for (const FileSystemGCWii::Entry& entry : m_file_system->GetEntries())
    m_total_size += entry.size;
  // Files may share bytes of the disc, but a table that multiplies them would fill any disk.
  if (m_total_size > 2 * DISC_CAPACITY)
  {
    *error = "the disc's files are larger than the disc";
    return false;
  }
  return true;
}

bool DiscExporter::Export(const std::string& folder,
                          const std::function<bool(u64 size)>& on_written, std::string* error)
{
  const auto make_folder = [&](const std::string& path)
  {
    std::error_code code;
    // When the folder is already there, this returns false without setting a code; that case is
    // reported as EEXIST.
    if (std::filesystem::create_directory(path, code))
      return true;
    *error = DescribeWriteError(path, code ? code.value() : EEXIST);
    return false;
  };

  m_buffer.resize(PIECE_SIZE);
  if (!make_folder(folder + "/sys"))
    return false;
  for (const SystemArea& area : m_system_areas)
  {
    if (!ExportFile(folder + "/sys/" + area.name, area.offset, area.size, on_written, error))
      return false;
  }

  const std::string files_folder = folder + "/files";
  if (!make_folder(files_folder))
    return false;
  std::vector<const FileSystemGCWii::Entry*> files;
  // Entries list a folder before what it holds, so each parent exists by the time its child is
  // made. The root has an empty name and is skipped, since `files` stands for it.
  for (const FileSystemGCWii::Entry& entry : m_file_system->GetEntries())
  {
    if (!entry.is_folder)
      files.push_back(&entry);
    else if (!entry.name.empty() &&
             !make_folder(files_folder + "/" + m_file_system->GetPath(entry)))
      return false;
  }
  // Chunked images decode forwards, so reading by rising offset avoids starting a chunk again for
  // an earlier file.
  std::ranges::stable_sort(files, {}, &FileSystemGCWii::Entry::offset);
  for (const FileSystemGCWii::Entry* file : files)
  {
    if (!ExportFile(files_folder + "/" + m_file_system->GetPath(*file), file->offset, file->size,
                    on_written, error))
    {
      return false;
    }
  }
  // An image may find out that bytes were wrong only after handing them out, so success waits for
  // this answer.
  if (m_volume->GetBlob().ConfirmReads())
    return true;
  *error = "the disc image is damaged: a checksum is wrong";
  return false;
}

bool DiscExporter::ExportFile(const std::string& path, u64 offset, u64 size,
                              const std::function<bool(u64 size)>& on_written, std::string* error)
{
  FileUtil::DirectIOFile file(path, FileUtil::DirectIOFile::Access::Create);
  if (!file.IsOpen())
  {
    *error = DescribeWriteError(path, errno);
    return false;
  }
  // An empty file is created without a call to `on_written`; one of 2.5 MiB goes in pieces of 1, 1
  // and 0.5 MiB.
  while (size != 0)
  {
    const u64 piece = std::min(size, PIECE_SIZE);
    if (!m_volume->Read(offset, piece, m_buffer.data()))
    {
      *error = "the disc image is damaged: can't read " + path.substr(path.rfind('/') + 1);
      return false;
    }
    if (!file.Write(m_buffer.data(), piece))
    {
      *error = DescribeWriteError(path, errno);
      return false;
    }
    if (!on_written(piece))
    {
      *error = "cancelled";
      return false;
    }
    offset += piece;
    size -= piece;
  }
  if (!file.Close())
  {
    *error = DescribeWriteError(path, errno);
    return false;
  }
  return true;
}
}  // namespace DiscIO
