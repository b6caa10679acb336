/*
 * Moves bytes between memory and a regular file through one owned descriptor, where -1 means no
 * file. Read and Write pass m_offset to ReadAt and WriteAt, which loop over partial transfers and
 * leave m_offset alone. Threads that share an object must therefore take turns with Read, Write
 * and Seek.
 */
#include "Common/Files/DirectIOFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace FileUtil
{
DirectIOFile::DirectIOFile(DirectIOFile&& other) noexcept
    : m_descriptor(std::exchange(other.m_descriptor, -1)),
      m_offset(std::exchange(other.m_offset, 0))
{
}

DirectIOFile& DirectIOFile::operator=(DirectIOFile&& other) noexcept
{
  // The file held here until now passes to `other`, which closes it when destroyed or reopened.
  std::swap(m_descriptor, other.m_descriptor);
  std::swap(m_offset, other.m_offset);
  return *this;
}

bool DirectIOFile::Open(const std::string& path, Access access)
{
  Close();
  // Without O_NONBLOCK, opening a named pipe would wait for its writer.
  const int flags = access == Access::Create ? O_RDWR | O_CREAT | O_EXCL : O_RDONLY | O_NONBLOCK;
  m_descriptor = open(path.c_str(), flags | O_CLOEXEC, 0666);
  m_offset = 0;
  if (m_descriptor < 0)
    return false;

  struct stat status
  {
  };
  if (fstat(m_descriptor, &status) == 0 && S_ISREG(status.st_mode))
    return true;
  // If fstat failed, the zeroed mode is no directory, so the error becomes EINVAL.
  const int error = S_ISDIR(status.st_mode) ? EISDIR : EINVAL;
  Close();
  // Set after Close, which may change errno itself.
  errno = error;
  return false;
}

bool DirectIOFile::Close()
{
  m_offset = 0;
  // Forgotten before closing, so that a failed close is never tried again on a number that may be
  // reused.
  const int descriptor = std::exchange(m_descriptor, -1);
  return descriptor < 0 || close(descriptor) == 0;
}

u64 DirectIOFile::GetSize() const
{
  struct stat status
  {
  };
  return IsOpen() && fstat(m_descriptor, &status) == 0 ? u64(status.st_size) : 0;
}

bool DirectIOFile::Read(void* data, std::size_t size)
{
  // On failure the offset stays, though part of `data` may be filled already.
  if (!ReadAt(m_offset, data, size))
    return false;
  m_offset += size;
  return true;
}

bool DirectIOFile::Write(const void* data, std::size_t size)
{
  if (!WriteAt(m_offset, data, size))
    return false;
  m_offset += size;
  return true;
}

bool DirectIOFile::ReadAt(u64 offset, void* data, std::size_t size) const
{
  u8* bytes = static_cast<u8*>(data);
  // Of 10 bytes wanted, a first pread may give 6; the next asks for 4 at offset + 6. Size 0
  // succeeds even without a file.
  while (size != 0)
  {
    const ssize_t count = pread(m_descriptor, bytes, size, off_t(offset));
    if (count < 0 && errno == EINTR)
      continue;
    if (count <= 0)
    {
      // The end of the file is no error to pread, which leaves errno as it was.
      if (count == 0)
        errno = ENODATA;
      return false;
    }
    bytes += count;
    offset += u64(count);
    size -= std::size_t(count);
  }
  return true;
}

bool DirectIOFile::WriteAt(u64 offset, const void* data, std::size_t size)
{
  const u8* bytes = static_cast<const u8*>(data);
  while (size != 0)
  {
    const ssize_t count = pwrite(m_descriptor, bytes, size, off_t(offset));
    if (count < 0 && errno == EINTR)
      continue;
    // Pieces written before a failure remain in the file.
    if (count <= 0)
    {
      if (count == 0)
        errno = EIO;
      return false;
    }
    // The disk begins at once: a long write keeps its pace, and a flush finds little left to do.
    // Small files are quicker written together.
    if (count >= 0x10000)
      (void)sync_file_range(m_descriptor, off_t(offset), count, SYNC_FILE_RANGE_WRITE);
    bytes += count;
    offset += u64(count);
    size -= std::size_t(count);
  }
  return true;
}
}  // namespace FileUtil
