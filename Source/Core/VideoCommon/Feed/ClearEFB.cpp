#include "VideoCommon/Feed/ClearEFB.h"

#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Registers/BPMemory.h"

void ClearEFB()
{
  FramebufferManager& efb = *g_framebuffer_manager;
  g_vertex_manager->Flush();
  efb.FlushEFBPokes();

  const Common::Rectangle<int> rect = bpmem.CopyRectangle();
  if (rect.IsEmpty() || !efb.HasEFB())
    return;

  // A backend may clear by other means than a draw, and leave its scissor where it cleared.
  g_gfx->BeginUtilityDrawing();
  g_gfx->ClearRegion(
      g_gfx->ConvertFramebufferRectangle(efb.ScaleEFBRectangle(rect), efb.GetEFBFramebuffer()),
      bpmem.blend_mode.color_update, bpmem.blend_mode.alpha_update, bpmem.depth_mode.update_enable,
      bpmem.clear.ColorARGB(), bpmem.clear.depth);
  g_gfx->EndUtilityDrawing();
  efb.InvalidatePeekCaches(true);
}
