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

u64 GetTotalPhysicalMemory();
}  // namespace Common
