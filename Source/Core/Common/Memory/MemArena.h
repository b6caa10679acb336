#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Common
{
/// Shared memory that can be seen at several addresses at once, inside one reserved range.
/// One thread at a time.
class MemArena
{
public:
  MemArena() = default;
  ~MemArena();
  MemArena(const MemArena&) = delete;
  MemArena& operator=(const MemArena&) = delete;

  static std::size_t GetMappingGranularity();

  /// Makes the shared memory.
  bool CreateSegment(std::size_t size);
  /// Reserves address space for views; null on failure.
  u8* Reserve(std::size_t size);

  /// A view of the segment at an exact address. Outside the reserved range: null.
  void* MapViewAt(u64 offset, std::size_t size, void* address, bool writeable = true);
  /// The range stays reserved, so that no other allocation can take it.
  void UnmapViewAt(void* view, std::size_t size);
  bool SetViewWritable(void* view, std::size_t size, bool writeable);

  /// Frees the reserved range and the segment.
  void Release();

private:
  bool IsInReservedRange(const void* address, std::size_t size) const;

  int m_segment = -1;
  std::size_t m_segment_size = 0;
  u8* m_reserved = nullptr;
  std::size_t m_reserved_size = 0;
  std::size_t m_view_count = 0;
};
}  // namespace Common
