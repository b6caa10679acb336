/*
 * Keeps the CPU's address of a mapped buffer beside the ring that hands out its offsets, and tries
 * a failed reservation once more after submitting the recorded commands.
 */
#include "VideoBackends/Shared/MappedStreamBuffer.h"

#include <algorithm>

#include "Common/Log.h"

void MappedStreamBuffer::UseMemory(u8* host_pointer, u32 size, VideoCommon::FenceCounters& fences)
{
  m_host_pointer = host_pointer;
  m_ring.emplace(fences, size);
}

bool MappedStreamBuffer::ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning)
{
  if (m_ring->ReserveMemory(num_bytes, alignment))
    return true;
  LogWarning(LogType::Video, "{}", warning);
  SubmitCommands();
  return m_ring->ReserveMemory(num_bytes, alignment);
}

void MappedStreamBuffer::CommitMemory(u32 final_num_bytes)
{
  // Flushing comes first, since the commit moves the current offset past the bytes just written.
  FlushWrites(GetCurrentOffset(), final_num_bytes);
  m_ring->CommitMemory(final_num_bytes);
}

u32 MappedStreamBuffer::Append(const void* data, u32 size, u32 padded_size)
{
  const u32 offset = GetCurrentOffset();
  std::copy_n(static_cast<const u8*>(data), size, GetCurrentHostPointer());
  CommitMemory(padded_size);
  return offset;
}
