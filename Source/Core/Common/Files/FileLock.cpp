#include "Common/Files/FileLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

namespace FileUtil
{
FileLock::FileLock(const std::string& path) : m_descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC))
{
  if (m_descriptor < 0 && errno == ENOENT)
    m_descriptor = open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0666);
  // Some network disks know no locks; there everyone has to do without.
  m_taken =
      m_descriptor >= 0 && flock(m_descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

FileLock::~FileLock()
{
  if (m_descriptor >= 0)
    close(m_descriptor);
}
}  // namespace FileUtil
