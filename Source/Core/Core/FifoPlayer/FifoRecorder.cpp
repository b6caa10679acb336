#include "Core/FifoPlayer/FifoRecorder.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Core/HW/Memmap.h"
#include "Core/System.h"

namespace
{
constexpr u32 EXTRA_RAM_BIT = 0x10000000;
}

void FifoRecorder::StartRecording()
{
  std::lock_guard lock(m_mutex);
  m_ram.assign(m_system.GetMemory().GetRAM().size, 0);
  m_extra_ram.assign(m_system.GetMemory().GetExtraRAM().size, 0);
  m_frame = {};
  m_fifo_data.clear();
}

FifoFrame FifoRecorder::StopRecording()
{
  std::lock_guard lock(m_mutex);
  m_ram = std::vector<u8>();  // `{}` would keep the capacity
  m_extra_ram = std::vector<u8>();
  m_frame.fifo_data = std::exchange(m_fifo_data, {});
  return std::exchange(m_frame, {});
}

void FifoRecorder::NoteMemoryUse(u32 address, u32 size, u8 kind, bool refresh_only)
{
  const bool is_extra = (address & EXTRA_RAM_BIT) != 0;
  const Memory::MemoryManager& memory = m_system.GetMemory();
  const Memory::Region& region = is_extra ? memory.GetExtraRAM() : memory.GetRAM();
  std::vector<u8>& known = is_extra ? m_extra_ram : m_ram;

  // The game chooses address and size: the region may be absent or end before they do. Without a
  // recording nothing is known.
  const u32 offset = address & region.mask;
  const std::size_t end = std::min<std::size_t>(region.data ? region.size : 0, known.size());
  if (offset >= end)
    return;
  size = u32(std::min<std::size_t>(size, end - offset));

  const u8* const current = region.data + offset;
  u8* const known_part = &known[offset];
  if (std::memcmp(known_part, current, size) == 0)
    return;
  std::memcpy(known_part, current, size);
  if (!refresh_only)
  {
    // The guest may be writing again already: what is recorded is what is known.
    m_frame.memory_updates.push_back(
        {u32(m_fifo_data.size()), address, std::vector<u8>(known_part, known_part + size), kind});
  }
}
