#pragma once

#include <memory>

#include "VideoBackends/Vulkan/VKBuffer.h"
#include "VideoCommon/Gfx/StreamRing.h"

namespace Vulkan
{
/// A mapped buffer that is used as a ring: reserve, write at the current position, commit.
class VKStreamBuffer final : public VKBuffer
{
public:
  static std::unique_ptr<VKStreamBuffer> Create(VkBufferUsageFlags usage, u32 size);
  explicit VKStreamBuffer(u32 size);

  u32 GetSize() const { return m_ring.GetSize(); }
  u32 GetCurrentOffset() const { return m_ring.GetCurrentOffset(); }
  u8* GetCurrentHostPointer() const { return GetHostPointer() + GetCurrentOffset(); }

  bool ReserveMemory(u32 num_bytes, u32 alignment);
  /// Where the room is held by the command buffer being recorded, logs `warning`, submits that and
  /// asks again. Command buffers and descriptor sets that were taken before are then stale.
  bool ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning);
  void CommitMemory(u32 final_num_bytes);

  /// Copies `size` bytes into the reservation, commits `padded_size`, and tells where they lie.
  u32 Append(const void* data, u32 size, u32 padded_size);

private:
  VideoCommon::StreamRing m_ring;
};
}  // namespace Vulkan
