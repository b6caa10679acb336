/*
 * Serves the graphics calls on the CPU. Textures live in plain memory, clears go straight into the
 * EFB, and scaling hands two texel arrays to CopyRegion. The window is optional, so its absence is
 * tested before each use, and its OpenGL context supplies the surface size.
 */
#include "VideoBackends/Software/SWGfx.h"

#include <algorithm>
#include <bit>

#include "Common/GL/GLInterfaceContext.h"
#include "VideoBackends/Software/CopyRegion.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/Rasterizer.h"
#include "VideoBackends/Software/SWOGLWindow.h"
#include "VideoBackends/Software/SWTexture.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW
{
SWGfx::SWGfx(std::unique_ptr<SWOGLWindow> window) : m_window(std::move(window)) {}

SWGfx::~SWGfx() = default;

bool SWGfx::IsHeadless() const
{
  return !m_window || m_window->IsHeadless();
}

SurfaceInfo SWGfx::GetSurfaceInfo() const
{
  // A missing window or an empty backbuffer still counts as 1 x 1, never as zero.
  SurfaceInfo surface{.width = 1, .height = 1, .format = AbstractTextureFormat::RGBA8};
  if (m_window)
  {
    surface.width = std::max(m_window->GetContext().GetBackbufferWidth(), 1u);
    surface.height = std::max(m_window->GetContext().GetBackbufferHeight(), 1u);
  }
  return surface;
}

bool SWGfx::BindBackbuffer(const ClearColor&)
{
  // The window is tested first, so without one the presenter is not asked about a resize.
  if (m_window && g_presenter->TakeSurfaceResized())
  {
    GLInterfaceContext& context = m_window->GetContext();
    // Comes before the sizes are read, so that the presenter gets those of the updated context.
    context.Update();
    g_presenter->SetBackbufferSize(int(context.GetBackbufferWidth()),
                                   int(context.GetBackbufferHeight()));
  }
  return true;
}

void SWGfx::ShowImage(const AbstractTexture* texture, const Common::Rectangle<int>&)
{
  // The cast relies on CreateTexture, which makes nothing but SWTexture.
  if (!IsHeadless())
    m_window->ShowImage(*static_cast<const SWTexture*>(texture));
}

std::unique_ptr<AbstractTexture> SWGfx::CreateTexture(const TextureConfig& config, std::string_view)
{
  return std::make_unique<SWTexture>(config);
}

std::unique_ptr<AbstractStagingTexture> SWGfx::CreateStagingTexture(StagingTextureType type,
                                                                    const TextureConfig& config)
{
  return std::make_unique<SWStagingTexture>(type, config);
}

void SWGfx::SetScissorRect(const Common::Rectangle<int>&)
{
  Rasterizer::UpdateScissorRects();
}

void SWGfx::ClearRegion(const Common::Rectangle<int>&, bool, bool, bool, u32, u32)
{
  const Common::Rectangle<int> rect = bpmem.CopyRectangle();
  // Moves alpha from the top byte to the bottom, the order in which the texture environment packs
  // its pixels: 0x80112233 becomes 0x11223380.
  const u32 color = std::rotl(bpmem.clear.ColorARGB(), 8);
  // The right column and the bottom row lie outside the rectangle, so one without area clears
  // nothing.
  for (int y = rect.top; y < rect.bottom; ++y)
  {
    for (int x = rect.left; x < rect.right; ++x)
    {
      StoreColor(x, y, color);
      StoreDepth(x, y, bpmem.clear.depth);
    }
  }
}

void SWGfx::ScaleTexture(AbstractFramebuffer* dst_framebuffer,
                         const Common::Rectangle<int>& dst_rect, const AbstractTexture* src_texture,
                         const Common::Rectangle<int>& src_rect)
{
  // Only layer 0 and level 0 take part, and texels count as 32 bits whatever their format.
  const u8* const src = static_cast<const SWTexture*>(src_texture)->GetData(0, 0).data();
  u8* const dst = static_cast<SWTexture*>(dst_framebuffer->GetColorTexture())->GetData(0, 0).data();
  CopyRegion(reinterpret_cast<const u32*>(src), src_rect, int(src_texture->GetWidth()),
             int(src_texture->GetHeight()), reinterpret_cast<u32*>(dst), dst_rect,
             int(dst_framebuffer->GetWidth()), int(dst_framebuffer->GetHeight()));
}
}  // namespace SW
