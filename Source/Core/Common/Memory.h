#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Common
{
/// Read-write pages; an alert when there are none.
void* AllocateMemoryPages(std::size_t size);
void FreeMemoryPages(void* pages, std::size_t size);

void* AllocateAligned(std::size_t size, std::size_t alignment);
void FreeAligned(void* memory);

/// `address` must lie on a page: such buffers come from `AllocateMemoryPages`.
bool WriteProtectMemory(void* address, std::size_t size, bool executable = false);
bool UnWriteProtectMemory(void* address, std::size_t size, bool executable = false);

/// A large table whose pages exist once they are touched, and read as zero before.
class OnDemandRegion
{
public:
  OnDemandRegion() = default;
  ~OnDemandRegion();
  OnDemandRegion(const OnDemandRegion&) = delete;
  OnDemandRegion& operator=(const OnDemandRegion&) = delete;

  bool Reserve(std::size_t size);
  void Clear();
  void Release();
  void* GetData() const { return m_data; }
  std::size_t GetSize() const { return m_size; }

private:
  void* m_data = nullptr;
  std::size_t m_size = 0;
};

u64 GetTotalPhysicalMemory();
}  // namespace Common
