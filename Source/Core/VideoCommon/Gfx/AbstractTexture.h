#pragma once

#include <string>

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"

/// A texture on the host's GPU.
class AbstractTexture
{
public:
  explicit AbstractTexture(const TextureConfig& config) : m_config(config) {}
  virtual ~AbstractTexture() = default;
  AbstractTexture(const AbstractTexture&) = delete;
  AbstractTexture& operator=(const AbstractTexture&) = delete;

  virtual void CopyRectangleFromTexture(const AbstractTexture* src,
                                        const Common::Rectangle<int>& src_rect, u32 src_layer,
                                        u32 src_level, const Common::Rectangle<int>& dst_rect,
                                        u32 dst_layer, u32 dst_level) = 0;
  /// Joins the samples of `src`.
  virtual void ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect,
                                  u32 layer, u32 level) = 0;
  /// `row_length` counts texels.
  virtual void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                    std::size_t data_size, u32 layer = 0) = 0;
  /// Makes a texture that was drawn into ready for sampling.
  virtual void FinishRendering() {}

  const TextureConfig& GetConfig() const { return m_config; }
  u32 GetWidth() const { return m_config.width; }
  u32 GetHeight() const { return m_config.height; }
  u32 GetLevels() const { return m_config.levels; }
  u32 GetLayers() const { return m_config.layers; }
  u32 GetSamples() const { return m_config.samples; }
  AbstractTextureFormat GetFormat() const { return m_config.format; }
  Common::Rectangle<int> GetRect() const { return m_config.GetRect(); }

  /// Writes one level of the first layer as a PNG file. Not for compressed formats or `RGBA16F`.
  bool Save(const std::string& file_name, u32 level, int compression_level = 6) const;

  static bool IsCompressedFormat(AbstractTextureFormat format);
  static bool IsDepthFormat(AbstractTextureFormat format);
  static bool IsStencilFormat(AbstractTextureFormat format);
  /// Whether texels can be copied between the two as they are.
  static bool IsCompatibleDepthAndColorFormats(AbstractTextureFormat depth_format,
                                               AbstractTextureFormat color_format);
  /// Texels along one side of a block.
  static u32 GetBlockSizeForFormat(AbstractTextureFormat format);
  /// Bytes in a texel; of a compressed format, in a block.
  static u32 GetTexelSizeForFormat(AbstractTextureFormat format);
  static u32 GetStrideForFormat(AbstractTextureFormat format, u32 row_length);

protected:
  const TextureConfig m_config;
};
