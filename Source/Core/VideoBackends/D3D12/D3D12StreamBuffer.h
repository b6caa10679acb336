#pragma once

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoBackends/Shared/MappedStreamBuffer.h"

namespace D3D12
{
/// The GPU must be done with it when it is destroyed.
class D3D12StreamBuffer final : public MappedStreamBuffer
{
public:
  ~D3D12StreamBuffer();

  /// Before all else.
  bool AllocateBuffer(u32 size);

  ID3D12Resource* GetBuffer() const { return m_buffer.Get(); }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUPointer() const { return m_gpu_pointer; }

private:
  void SubmitCommands() override;

  ComPtr<ID3D12Resource> m_buffer;
  D3D12_GPU_VIRTUAL_ADDRESS m_gpu_pointer = 0;
};
}  // namespace D3D12
