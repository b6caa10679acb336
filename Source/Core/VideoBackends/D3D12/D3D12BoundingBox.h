#pragma once

#include "VideoBackends/D3D12/D3D12StreamBuffer.h"
#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"
#include "VideoCommon/Gfx/BoundingBox.h"

namespace D3D12
{
/// The four values in a buffer that pixel shaders update. It is in the state for that, except round
/// a copy.
class D3D12BoundingBox final : public BoundingBox
{
public:
  ~D3D12BoundingBox() override;

  bool Initialize() override;
  std::vector<s32> Read(u32 first, u32 count) override;
  void Write(u32 first, std::span<const s32> values) override;

private:
  bool CreateBuffers();

  ComPtr<ID3D12Resource> m_gpu_buffer;
  ComPtr<ID3D12Resource> m_readback_buffer;
  D3D12StreamBuffer m_upload_buffer;
  FixedDescriptor m_gpu_descriptor;
};
}  // namespace D3D12
