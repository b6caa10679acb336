/*
 * Backs guest memory with an anonymous shared file and maps parts of it into one reserved stretch
 * of address space. CreateSegment and Reserve, in either order, must both succeed before MapViewAt
 * can. Views replace parts of the reservation, and unmapping covers them with inaccessible pages
 * again, so the range stays whole until Release.
 */
#include "Common/Memory/MemArena.h"

#include <sys/mman.h>
#include <unistd.h>
#include <cerrno>
#include <cstring>

#include "Common/Alert.h"

namespace Common
{
namespace
{
std::size_t RoundUpToPage(std::size_t size)
{
  const std::size_t page = MemArena::GetMappingGranularity();
  // With pages of 4096 bytes, 5000 becomes 9095 / 4096 * 4096 = 8192; a full multiple stays as it
  // is.
  return (size + page - 1) / page * page;
}

/// Whether `size` bytes from `start` fit into `total`.
bool Fits(u64 start, std::size_t size, std::size_t total)
{
  // Compares with what is left after `start`, because `start + size` could overflow and seem to
  // fit.
  return start <= total && size <= total - start;
}
}  // namespace

MemArena::~MemArena()
{
  Release();
}

std::size_t MemArena::GetMappingGranularity()
{
  static const std::size_t size = std::size_t(sysconf(_SC_PAGESIZE));
  return size;
}

bool MemArena::CreateSegment(std::size_t size)
{
  // One segment at a time: a second is refused until Release.
  if (m_segment != -1)
    return false;
  size = RoundUpToPage(size);
  const int segment = memfd_create("guest-memory", MFD_CLOEXEC);
  if (segment == -1)
    return false;
  // The new file is empty. Without this length, touching a view of it would raise SIGBUS.
  if (ftruncate(segment, off_t(size)) != 0)
  {
    close(segment);
    return false;
  }
  m_segment = segment;
  m_segment_size = size;
  return true;
}

u8* MemArena::Reserve(std::size_t size)
{
  if (m_reserved)
    return nullptr;
  size = RoundUpToPage(size);
  // No access rights: a stray access between the views faults instead of reading something.
  void* const reserved =
      mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (reserved == MAP_FAILED)
    return nullptr;
  m_reserved = static_cast<u8*>(reserved);
  m_reserved_size = size;
  return m_reserved;
}

bool MemArena::IsInReservedRange(const void* address, std::size_t size) const
{
  // Unsigned: an address before the range is far behind it.
  return m_reserved && Fits(u64(address) - u64(m_reserved), size, m_reserved_size);
}

void* MemArena::MapViewAt(u64 offset, std::size_t size, void* address, bool writeable)
{
  // A fixed mapping replaces whatever lies at its address.
  if (!IsInReservedRange(address, size) || !Fits(offset, size, m_segment_size))
    return nullptr;
  // Shared, so that a write through one view shows in all others of the same offset. The system
  // refuses an offset or address that is not on a page.
  void* const view = mmap(address, size, PROT_READ | (writeable ? PROT_WRITE : 0),
                          MAP_SHARED | MAP_FIXED, m_segment, off_t(offset));
  if (view == MAP_FAILED)
  {
    ShowWarning(LogType::Alert, "Mapping memory region failed: {}", std::strerror(errno));
    return nullptr;
  }
  ++m_view_count;
  return view;
}

void MemArena::UnmapViewAt(void* view, std::size_t size)
{
  if (!IsInReservedRange(view, size))
    return;
  // Not munmap: another allocation could move into the hole, and the next view overwrite it.
  if (mmap(view, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0) ==
      MAP_FAILED)
  {
    ShowWarning(LogType::Alert, "Unmapping memory region failed: {}", std::strerror(errno));
    return;
  }
  // One less per call, whatever the size, so each view is to be unmapped whole and in a single
  // call.
  --m_view_count;
}

bool MemArena::SetViewWritable(void* view, std::size_t size, bool writeable)
{
  if (!IsInReservedRange(view, size))
    return false;
  if (mprotect(view, size, PROT_READ | (writeable ? PROT_WRITE : 0)) == 0)
    return true;
  ShowWarning(LogType::Alert, "VirtualProtect failed: {}", std::strerror(errno));
  return false;
}

void MemArena::Release()
{
  if (m_view_count != 0)
    LogWarning(LogType::PowerPC, "Releasing guest memory with {} views left", m_view_count);
  // Takes any views that are left with it, as they lie inside this range.
  if (m_reserved)
    munmap(m_reserved, m_reserved_size);
  if (m_segment != -1)
    close(m_segment);
  m_segment = -1;
  m_segment_size = 0;
  m_reserved = nullptr;
  m_reserved_size = 0;
  m_view_count = 0;
}
}  // namespace Common
