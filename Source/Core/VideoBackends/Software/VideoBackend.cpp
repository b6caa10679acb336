/*
 * Plugs the software renderer into the shared video core. `InitBackendInfo` states what the
 * renderer can do. `Initialize` then makes a window unless the system is headless, readies the EFB
 * and the rasterizer, and hands the parts it builds to `InitSharedVideo`. The small classes before
 * them are adapters: one passes queries on to the pixel counters, the other lets the guest read
 * pixels of the EFB once pending vertices are drawn.
 */
#include "VideoBackends/Software/VideoBackend.h"

#include <bit>

#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/Rasterizer.h"
#include "VideoBackends/Software/SWBoundingBox.h"
#include "VideoBackends/Software/SWGfx.h"
#include "VideoBackends/Software/SWOGLWindow.h"
#include "VideoBackends/Software/SWVertexLoader.h"
#include "VideoBackends/Software/TextureCache.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace SW
{
namespace
{
class PerfQuery final : public PerfQueryBase
{
public:
  void ResetQuery() override { ResetPixelCounts(); }
  u32 GetQueryResult(PerfQueryType type) override { return GetPixelCount(type); }
};

class SWEfbInterface final : public EFBInterfaceBase
{
public:
  /// The buffer holds the bits themselves, which every read takes in the format of the moment.
  void ReinterpretPixelData(EFBReinterpretType) override {}
  void PokeColor(u16, u16, u32) override {}
  void PokeDepth(u16, u16, u32) override {}

private:
  // `ReadColorAt` has alpha in the low byte, and the rotation brings it to the top: 0x11223344
  // becomes 0x44112233.
  u32 PeekColorInternal(u16 x, u16 y) override { return std::rotr(Peek(ReadColorAt, x, y), 8); }
  u32 PeekDepthInternal(u16 x, u16 y) override { return Peek(ReadDepthAt, x, y); }

  // The flush comes first because vertices that are still batched have not reached the EFB, and
  // the guest would read the pixel as it was before them.
  static u32 Peek(u32 (*read)(int x, int y), int x, int y)
  {
    g_vertex_manager->Flush();
    return read(x, y);
  }
};
}  // namespace

std::optional<std::string> VideoBackend::GetWarningMessage() const
{
  return "The software renderer is significantly slower than other backends and is only "
         "recommended for debugging purposes.\n\nDo you really want to enable software rendering? "
         "If unsure, select 'No'.";
}

void VideoBackend::InitBackendInfo(const WindowSystemInfo&)
{
  // Starts from an empty value, so that whatever is not set below stays at its default.
  g_backend_info = {};
  g_backend_info.aa_modes = {1};
  g_backend_info.supports_dual_source_blend = true;
  g_backend_info.supports_early_z = true;
  g_backend_info.supports_bounding_box = true;
  g_backend_info.supports_logic_op = true;
  g_backend_info.supports_partial_multisample_resolve = true;
}

bool VideoBackend::Initialize(const WindowSystemInfo& window_system)
{
  // Stays null when headless, and `SWGfx` is then built without a window. A window that can't be
  // made ends the start before the EFB or the rasterizer is touched.
  std::unique_ptr<SWOGLWindow> window;
  if (window_system.type != WindowSystemType::Headless)
  {
    window = SWOGLWindow::Create(window_system);
    if (!window)
      return false;
  }

  ResetEFB();
  Rasterizer::Init();
  return InitSharedVideo(std::make_unique<SWGfx>(std::move(window)),
                         std::make_unique<SWVertexLoader>(), std::make_unique<PerfQuery>(),
                         std::make_unique<SWBoundingBox>(), std::make_unique<SWEfbInterface>(),
                         std::make_unique<TextureCache>());
}
}  // namespace SW
