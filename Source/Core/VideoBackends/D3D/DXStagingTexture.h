/*
 * Declares a texture that the CPU can map and that rectangles of other textures are copied to and
 * from. It is made through `Create`, which can return null when the device refuses, and it ends
 * any mapping by itself before a copy and on destruction.
 */
#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

namespace D3D
{
/// An `Upload` one loses its texels whenever it is mapped anew.
class DXStagingTexture final : public AbstractStagingTexture
{
public:
  static std::unique_ptr<DXStagingTexture> Create(StagingTextureType type,
                                                  const TextureConfig& config);
  ~DXStagingTexture() override;

  // The rectangles must be equal in size and lie inside their textures, or nothing is copied.
  void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                       u32 src_layer, u32 src_level,
                       const Common::Rectangle<int>& dst_rect) override;
  void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                     const Common::Rectangle<int>& dst_rect, u32 dst_layer, u32 dst_level) override;
  // False if the device refuses, and then there is no pointer to use.
  bool Map() override;
  void Unmap() override;
  /// It is `Map` that waits.
  void Flush() override { m_flush_pending = false; }

private:
  DXStagingTexture(StagingTextureType type, const TextureConfig& config,
                   ComPtr<ID3D11Texture2D> texture);

  u32 GetWidth() const { return m_config.width; }
  u32 GetHeight() const { return m_config.height; }

  const ComPtr<ID3D11Texture2D> m_texture;
};
}  // namespace D3D
