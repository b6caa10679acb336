#pragma once

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/BoundingBox.h"

namespace D3D
{
/// Four words that are bound beside the render targets, where pixel shaders grow them.
class D3DBoundingBox final : public BoundingBox
{
public:
  ~D3DBoundingBox() override;

  bool Initialize() override;
  std::vector<s32> Read(u32 first, u32 count) override;
  void Write(u32 first, std::span<const s32> values) override;

private:
  ComPtr<ID3D11Buffer> m_buffer;
  ComPtr<ID3D11Buffer> m_staging_buffer;
  ComPtr<ID3D11UnorderedAccessView> m_uav;
};
}  // namespace D3D
