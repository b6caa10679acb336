#pragma once

#include <optional>
#include <string_view>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoCommon/Gfx/StreamRing.h"

namespace D3D12
{
/// A mapped buffer that is used as a ring: reserve, write at the current position, commit. The GPU
/// must be done with it when it is destroyed.
class D3D12StreamBuffer
{
public:
  D3D12StreamBuffer() = default;
  ~D3D12StreamBuffer();
  D3D12StreamBuffer(const D3D12StreamBuffer&) = delete;
  D3D12StreamBuffer& operator=(const D3D12StreamBuffer&) = delete;

  /// Before all else.
  bool AllocateBuffer(u32 size);

  ID3D12Resource* GetBuffer() const { return m_buffer.Get(); }
  u32 GetSize() const { return m_ring->GetSize(); }
  u32 GetCurrentOffset() const { return m_ring->GetCurrentOffset(); }
  u8* GetCurrentHostPointer() const { return m_host_pointer + GetCurrentOffset(); }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUPointer() const { return m_gpu_pointer; }

  bool ReserveMemory(u32 num_bytes, u32 alignment)
  {
    return m_ring->ReserveMemory(num_bytes, alignment);
  }
  /// Where the room is held by the command list being recorded, logs `warning`, submits that and
  /// asks again. A list that was taken before is then stale.
  bool ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning);
  void CommitMemory(u32 final_num_bytes) { m_ring->CommitMemory(final_num_bytes); }

  /// Copies `size` bytes into the reservation, commits `padded_size`, and tells where they lie.
  u32 Append(const void* data, u32 size, u32 padded_size);

private:
  ComPtr<ID3D12Resource> m_buffer;
  D3D12_GPU_VIRTUAL_ADDRESS m_gpu_pointer = 0;
  u8* m_host_pointer = nullptr;
  std::optional<VideoCommon::StreamRing> m_ring;
};
}  // namespace D3D12
