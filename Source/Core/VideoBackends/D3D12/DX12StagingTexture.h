#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

namespace D3D12
{
/// A buffer that is laid out as the rows of one level.
class DX12StagingTexture final : public AbstractStagingTexture
{
public:
  static std::unique_ptr<DX12StagingTexture> Create(StagingTextureType type,
                                                    const TextureConfig& config);

  DX12StagingTexture(StagingTextureType type, const TextureConfig& config);
  ~DX12StagingTexture() override;

  void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                       u32 src_layer, u32 src_level,
                       const Common::Rectangle<int>& dst_rect) override;
  void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                     const Common::Rectangle<int>& dst_rect, u32 dst_layer, u32 dst_level) override;
  bool Map() override;
  void Unmap() override;
  void Flush() override;

private:
  /// Hands the buffer to the GPU until `Flush`.
  D3D12_TEXTURE_COPY_LOCATION BeginCopy();

  ComPtr<ID3D12Resource> m_resource;
  u64 m_completed_fence = 0;  // of the list with the last copy
  u32 m_buffer_size = 0;
};
}  // namespace D3D12
