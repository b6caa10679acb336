#pragma once

#include <optional>
#include <string_view>

#include "Common/Types.h"
#include "VideoCommon/Gfx/StreamRing.h"

/// A mapped buffer that is used as a ring: reserve, write at the current position, commit. A
/// backend derives from it and supplies the memory. Video thread only.
class MappedStreamBuffer
{
public:
  MappedStreamBuffer(const MappedStreamBuffer&) = delete;
  MappedStreamBuffer& operator=(const MappedStreamBuffer&) = delete;

  u32 GetSize() const { return m_ring->GetSize(); }
  u32 GetCurrentOffset() const { return m_ring->GetCurrentOffset(); }
  u8* GetCurrentHostPointer() const { return m_host_pointer + GetCurrentOffset(); }

  /// Where the room is held by the command buffer being recorded, logs `warning`, submits that and
  /// asks again. Command buffers and descriptors that were taken before are then stale.
  bool ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning);
  void CommitMemory(u32 final_num_bytes);

  /// Copies `size` bytes into the reservation, commits `padded_size`, and tells where they lie.
  u32 Append(const void* data, u32 size, u32 padded_size);

protected:
  MappedStreamBuffer() = default;
  ~MappedStreamBuffer() = default;

  /// Before all else.
  void UseMemory(u8* host_pointer, u32 size, VideoCommon::FenceCounters& fences);
  bool HasMemory() const { return m_ring.has_value(); }

private:
  /// Without waiting.
  virtual void SubmitCommands() = 0;
  /// For memory in which the GPU doesn't see the CPU's writes by itself.
  virtual void FlushWrites(u32 /*offset*/, u32 /*size*/) {}

  u8* m_host_pointer = nullptr;
  std::optional<VideoCommon::StreamRing> m_ring;
};
