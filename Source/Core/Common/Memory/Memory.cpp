/*
 * Gets and frees raw pages and aligned blocks, and switches the write access of pages. The two
 * kinds of memory must not be mixed: pages are mapped and go back with their size through
 * FreeMemoryPages, while aligned blocks come from the heap and go back through FreeAligned.
 */
#include "Common/Memory/Memory.h"

#include <sys/mman.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "Common/Alert.h"

namespace Common
{
void* AllocateMemoryPages(std::size_t size)
{
  void* const pages =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (pages != MAP_FAILED)
    return pages;
  ShowWarning(LogType::Alert, "Failed to allocate raw memory");
  return nullptr;
}

void FreeMemoryPages(void* pages, std::size_t size)
{
  if (pages)
    munmap(pages, size);
}

void* AllocateAligned(std::size_t size, std::size_t alignment)
{
  void* memory = nullptr;
  // posix_memalign refuses alignments below a pointer's size, so 4 is raised to 8 here; the
  // alignment must still be a power of two.
  if (posix_memalign(&memory, std::max(alignment, sizeof(void*)), size) == 0)
    return memory;
  ShowWarning(LogType::Alert, "Failed to allocate aligned memory");
  return nullptr;
}

void FreeAligned(void* memory)
{
  std::free(memory);
}

bool WriteProtectMemory(void* address, std::size_t size, bool executable)
{
  // Sets the rights anew for every page the range touches, so without `executable` code there can
  // no longer run.
  if (mprotect(address, size, PROT_READ | (executable ? PROT_EXEC : 0)) == 0)
    return true;
  ShowWarning(LogType::Alert, "WriteProtectMemory failed!\nVirtualProtect: {}",
              std::strerror(errno));
  return false;
}

bool UnWriteProtectMemory(void* address, std::size_t size, bool executable)
{
  if (mprotect(address, size, PROT_READ | PROT_WRITE | (executable ? PROT_EXEC : 0)) == 0)
    return true;
  ShowWarning(LogType::Alert, "UnWriteProtectMemory failed!\nVirtualProtect: {}",
              std::strerror(errno));
  return false;
}

u64 GetTotalPhysicalMemory()
{
  return u64(sysconf(_SC_PHYS_PAGES)) * u64(sysconf(_SC_PAGESIZE));
}
}  // namespace Common
