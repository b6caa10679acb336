/*
 * Checks whether textures can be drawn into together, and derives a framebuffer's formats and size
 * from them. The color texture sets the measure for the others; without one, the depth texture
 * stands alone. `ValidateConfig` belongs before construction, as the constructors check nothing.
 */
#include "VideoCommon/Gfx/AbstractFramebuffer.h"

#include <algorithm>
#include <utility>

#include "VideoCommon/Gfx/AbstractTexture.h"

namespace
{
// A missing attachment becomes `Undefined`, which `HasColorBuffer` and `HasDepthBuffer` take as
// absent.
AbstractTextureFormat FormatOf(const AbstractTexture* texture)
{
  return texture ? texture->GetFormat() : AbstractTextureFormat::Undefined;
}

// The texture must not be null. One with a mip chain is refused even if it is a render target.
bool CanBeAttached(const AbstractTexture* texture)
{
  return texture->GetConfig().IsRenderTarget() && texture->GetLevels() == 1;
}

bool HaveSamePixels(const AbstractTexture* a, const AbstractTexture* b)
{
  return a->GetRect() == b->GetRect() && a->GetSamples() == b->GetSamples();
}
}  // namespace

AbstractFramebuffer::AbstractFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                                         std::vector<AbstractTexture*> extra_colors,
                                         AbstractTextureFormat color_format,
                                         AbstractTextureFormat depth_format, u32 width, u32 height,
                                         u32 layers, u32 samples)
    : m_color_texture(color),
      m_depth_texture(depth),
      m_extra_color_textures(std::move(extra_colors)),
      m_color_format(color_format),
      m_depth_format(depth_format),
      m_width(width),
      m_height(height),
      m_layers(layers),
      m_samples(samples)
{
}

// At least one of `color` and `depth` must be there, or the size would be read through null. In a
// valid set both have the same size, so it doesn't matter which one gives it.
AbstractFramebuffer::AbstractFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                                         std::vector<AbstractTexture*> extra_colors)
    : AbstractFramebuffer(color, depth, std::move(extra_colors), FormatOf(color), FormatOf(depth),
                          (color ? color : depth)->GetWidth(), (color ? color : depth)->GetHeight(),
                          (color ? color : depth)->GetLayers(),
                          (color ? color : depth)->GetSamples())
{
}

bool AbstractFramebuffer::ValidateConfig(const AbstractTexture* color, const AbstractTexture* depth,
                                         std::span<AbstractTexture* const> extra_colors)
{
  // Depth may stand alone, but extra colors need a first one, and two nulls are refused.
  if (!color)
    return depth && CanBeAttached(depth) && extra_colors.empty();

  const auto fits_color = [color](const AbstractTexture* texture)
  { return CanBeAttached(texture) && HaveSamePixels(texture, color); };
  if (depth && (!fits_color(depth) || depth->GetLayers() != color->GetLayers()))
    return false;
  return CanBeAttached(color) && std::ranges::all_of(extra_colors, fits_color);
}
