#include "Common/Memory/OnDemandRegion.h"

#include <sys/mman.h>
#include <cstring>

#include "Common/Memory/Memory.h"

namespace Common
{
OnDemandRegion::~OnDemandRegion()
{
  Release();
}

bool OnDemandRegion::Reserve(std::size_t size)
{
  Release();
  void* const data = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                          MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (data == MAP_FAILED)
    return false;
  m_data = data;
  m_size = size;
  return true;
}

void OnDemandRegion::Clear()
{
  // The system drops no pages that the program has locked into memory.
  if (m_data && madvise(m_data, m_size, MADV_DONTNEED) != 0)
    std::memset(m_data, 0, m_size);
}

void OnDemandRegion::Release()
{
  FreeMemoryPages(m_data, m_size);
  m_data = nullptr;
  m_size = 0;
}
}  // namespace Common
