/*
 * Describes a set of render targets by its attachments, formats and size, all fixed at
 * construction but for width and height. Formats are kept apart from the texture pointers, so that
 * a framebuffer without textures can still say what it holds. The textures are borrowed and not
 * deleted here.
 */
#pragma once

#include <span>
#include <vector>

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"

class AbstractTexture;

/// Textures that are drawn into together. They must outlive it.
class AbstractFramebuffer
{
public:
  // Takes each value as it is, with no check against the textures, which may be null.
  AbstractFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                      std::vector<AbstractTexture*> extra_colors,
                      AbstractTextureFormat color_format, AbstractTextureFormat depth_format,
                      u32 width, u32 height, u32 layers, u32 samples);
  /// With the formats and sizes of attachments that `ValidateConfig` accepts.
  AbstractFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                      std::vector<AbstractTexture*> extra_colors);
  virtual ~AbstractFramebuffer() = default;
  AbstractFramebuffer(const AbstractFramebuffer&) = delete;
  AbstractFramebuffer& operator=(const AbstractFramebuffer&) = delete;

  static bool ValidateConfig(const AbstractTexture* color, const AbstractTexture* depth,
                             std::span<AbstractTexture* const> extra_colors);

  // Can be null while `HasColorBuffer` is true, so callers have to check before they use it.
  AbstractTexture* GetColorTexture() const { return m_color_texture; }
  const std::vector<AbstractTexture*>& GetExtraColorTextures() const
  {
    return m_extra_color_textures;
  }
  AbstractTextureFormat GetColorFormat() const { return m_color_format; }
  AbstractTextureFormat GetDepthFormat() const { return m_depth_format; }
  // Goes by the format and not by the pointer.
  bool HasColorBuffer() const { return m_color_format != AbstractTextureFormat::Undefined; }
  bool HasDepthBuffer() const { return m_depth_format != AbstractTextureFormat::Undefined; }
  u32 GetWidth() const { return m_width; }
  u32 GetHeight() const { return m_height; }
  u32 GetLayers() const { return m_layers; }
  u32 GetSamples() const { return m_samples; }
  // Built anew at each call, so it follows a change of size.
  Common::Rectangle<int> GetRect() const { return {0, 0, int(m_width), int(m_height)}; }

protected:
  AbstractTexture* const m_color_texture;
  AbstractTexture* const m_depth_texture;
  const std::vector<AbstractTexture*> m_extra_color_textures;
  const AbstractTextureFormat m_color_format;
  const AbstractTextureFormat m_depth_format;
  // A window's framebuffer follows its size.
  u32 m_width;
  u32 m_height;
  const u32 m_layers;
  const u32 m_samples;
};
