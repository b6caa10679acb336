/*
 * Holds at most one private mapping of pages that can be read, written and run.
 */
#include "Common/Memory/ExecutableMemory.h"

#include <sys/mman.h>
#include <cerrno>
#include <cstring>

#include "Common/Alert.h"

namespace Common
{
bool ExecutableMemory::Allocate(std::size_t size)
{
  // The old block goes first, so a failure leaves the object empty.
  Release();
  void* const pages = mmap(nullptr, size, PROT_READ | PROT_WRITE | PROT_EXEC,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (pages == MAP_FAILED)
  {
    ShowWarning(LogType::Alert, "Failed to allocate executable memory: {}", std::strerror(errno));
    return false;
  }
  m_data = static_cast<u8*>(pages);
  m_size = size;
  return true;
}

void ExecutableMemory::Release()
{
  if (m_data)
    munmap(m_data, m_size);
  // Cleared so that the destructor does not unmap the block again.
  m_data = nullptr;
  m_size = 0;
}
}  // namespace Common
