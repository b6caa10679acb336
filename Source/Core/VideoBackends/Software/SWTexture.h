/*
 * Declares textures and staging textures whose texels lie in ordinary vectors. Since copies are
 * done when the call returns, mapping and flushing have no work left beyond a flag. Other software
 * code reaches the bytes directly through GetData and GetRow.
 */
#pragma once

#include <span>
#include <vector>

#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace SW
{
/// Texels in plain memory. A copy that would leave either side copies nothing.
class SWTexture final : public AbstractTexture
{
public:
  explicit SWTexture(const TextureConfig& config);

  void CopyRectangleFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                                u32 src_layer, u32 src_level,
                                const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                u32 dst_level) override;
  // Does nothing, so the target keeps its texels.
  void ResolveFromTexture(const AbstractTexture*, const Common::Rectangle<int>&, u32, u32) override
  {
  }
  void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data, std::size_t data_size,
            u32 layer) override;

  // Neither index is checked. The span looks into the texture's own memory and must not outlive
  // it.
  std::span<u8> GetData(u32 layer, u32 level) { return m_layers[layer][level]; }
  std::span<const u8> GetData(u32 layer, u32 level) const { return m_layers[layer][level]; }

private:
  using Level = std::vector<u8>;
  // By layer, then by level; each level is a vector of its own, so levels are not adjacent in
  // memory.
  std::vector<std::vector<Level>> m_layers;
};

/// Always mapped.
class SWStagingTexture final : public AbstractStagingTexture
{
public:
  SWStagingTexture(StagingTextureType type, const TextureConfig& config);

  using AbstractStagingTexture::CopyFromTexture;
  void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                       u32 src_layer, u32 src_level,
                       const Common::Rectangle<int>& dst_rect) override;
  void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                     const Common::Rectangle<int>& dst_rect, u32 dst_layer, u32 dst_level) override;
  bool Map() override { return true; }
  void Unmap() override {}
  void Flush() override { m_flush_pending = false; }

  std::span<u8> GetRow(u32 y)
  {
    // With 64 texels of 4 bytes, row 2 is bytes 512 to 767. The row must lie within the texture,
    // for subspan does not check.
    return std::span(m_data).subspan(y * m_mapped_stride, m_mapped_stride);
  }

private:
  // The base class's mapped pointer looks in here, so resizing it would leave that dangling.
  std::vector<u8> m_data;
};
}  // namespace SW
