/*
 * Wraps a `FILE*` that the object owns and closes. The good flag is sticky: once an operation has
 * failed, later ones still run but return false until `ClearError` or `Open` sets the flag anew. A
 * caller can therefore do several reads or writes and test only the last result.
 */
#include "Common/Files/StdioFile.h"

#include <utility>

namespace FileUtil
{
StdioFile::StdioFile(const std::string& path, const char* mode)
{
  Open(path, mode);
}

StdioFile::~StdioFile()
{
  if (m_file)
    std::fclose(m_file);
}

StdioFile::StdioFile(StdioFile&& other) noexcept
    : m_file(std::exchange(other.m_file, nullptr)), m_good(std::exchange(other.m_good, true))
{
}

StdioFile& StdioFile::operator=(StdioFile&& other) noexcept
{
  // The old file passes to `other` and stays open until that object closes it or is destroyed.
  std::swap(m_file, other.m_file);
  std::swap(m_good, other.m_good);
  return *this;
}

bool StdioFile::Open(const std::string& path, const char* mode)
{
  if (m_file)
    std::fclose(m_file);
  // "e": programs that we start don't inherit the file.
  m_file = std::fopen(path.c_str(), (std::string(mode) + "e").c_str());
  m_good = m_file != nullptr;
  return m_good;
}

bool StdioFile::Close()
{
  // Buffered data may be written only now, so a full disk can show up first in the result of
  // `fclose`. The pointer is dropped even on failure, since the stream is gone either way.
  if (!m_file || std::fclose(m_file) != 0)
    m_good = false;
  m_file = nullptr;
  return m_good;
}

void StdioFile::ClearError()
{
  m_good = true;
  if (m_file)
    std::clearerr(m_file);
}

bool StdioFile::ReadBytes(void* data, std::size_t size)
{
  if (!m_file || std::fread(data, 1, size, m_file) != size)
    m_good = false;
  return m_good;
}

bool StdioFile::WriteBytes(const void* data, std::size_t size)
{
  if (!m_file || std::fwrite(data, 1, size, m_file) != size)
    m_good = false;
  return m_good;
}

bool StdioFile::Flush()
{
  if (!m_file || std::fflush(m_file) != 0)
    m_good = false;
  return m_good;
}

bool StdioFile::Seek(s64 offset, Origin origin)
{
  if (!m_file || fseeko(m_file, offset, int(origin)) != 0)
    m_good = false;
  return m_good;
}

s64 StdioFile::Tell() const
{
  return m_file ? ftello(m_file) : -1;
}

// Measures by seeking to the end and back to the old position. It leaves the good flag alone and
// gives 0 where it can't seek.
u64 StdioFile::GetSize() const
{
  if (!m_file)
    return 0;
  const s64 position = ftello(m_file);
  if (position < 0 || fseeko(m_file, 0, SEEK_END) != 0)
    return 0;
  const s64 size = ftello(m_file);
  fseeko(m_file, position, SEEK_SET);
  return size < 0 ? 0 : u64(size);
}
}  // namespace FileUtil
