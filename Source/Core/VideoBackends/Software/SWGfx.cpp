#include "VideoBackends/Software/SWGfx.h"

#include <bit>

#include "VideoBackends/Software/CopyRegion.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/Rasterizer.h"
#include "VideoBackends/Software/SWTexture.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW
{
SurfaceInfo SWGfx::GetSurfaceInfo() const
{
  return {.width = 1, .height = 1, .scale = 1.0f, .format = AbstractTextureFormat::RGBA8};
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
  const u32 color = std::rotl(bpmem.clear.ColorARGB(), 8);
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
  const u8* const src = static_cast<const SWTexture*>(src_texture)->GetData(0, 0).data();
  u8* const dst = static_cast<SWTexture*>(dst_framebuffer->GetColorTexture())->GetData(0, 0).data();
  CopyRegion(reinterpret_cast<const u32*>(src), src_rect, int(src_texture->GetWidth()),
             int(src_texture->GetHeight()), reinterpret_cast<u32*>(dst), dst_rect,
             int(dst_framebuffer->GetWidth()), int(dst_framebuffer->GetHeight()));
}
}  // namespace SW
