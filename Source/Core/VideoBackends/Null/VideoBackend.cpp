/*
 * Starts the shared video code with parts that accept every call and do no rendering.
 * InitBackendInfo fills in the capability record, and Initialize then builds one object for each
 * role and passes them on together. Reads from these stubs give zeros, and writes to them are
 * forgotten.
 */
#include "VideoBackends/Null/VideoBackend.h"

#include "VideoBackends/Null/NullGfx.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Textures/TextureCacheBase.h"

namespace Null
{
namespace
{
class VertexManager final : public VertexManagerBase
{
  void DrawCurrentBatch(u32, u32, u32) override {}
};

class NullBoundingBox final : public BoundingBox
{
public:
  bool Initialize() override { return true; }
  // The result has as many values as were asked for, so a caller can index it as usual: a count of
  // 4 gives four zeros.
  std::vector<s32> Read(u32, u32 count) override { return std::vector<s32>(count); }
  void Write(u32, std::span<const s32>) override {}
};

class NullEFBInterface final : public EFBInterfaceBase
{
public:
  void ReinterpretPixelData(EFBReinterpretType) override {}
  void PokeColor(u16, u16, u32) override {}
  void PokeDepth(u16, u16, u32) override {}

private:
  // Gives 0 even after a poke at the same place, since PokeColor stores nothing.
  u32 PeekColorInternal(u16, u16) override { return 0; }
  u32 PeekDepthInternal(u16, u16) override { return 0; }
};

class TextureCache final : public TextureCacheBase
{
  // The staging texture is left untouched, and the false result says so.
  bool CopyEFBToRAM(AbstractStagingTexture&, const EFBCopy&) override { return false; }
  void CopyEFBToTexture(TCacheEntry&, const EFBCopy&) override {}
};
}  // namespace

void VideoBackend::InitBackendInfo(const WindowSystemInfo&)
{
  // Enough for no setting to be refused, on a record that starts cleared.
  VideoBackendInfo& info = g_backend_info;
  info.aa_modes = {1};
  info.supports_exclusive_fullscreen = true;
  info.supports_dual_source_blend = true;
  info.supports_primitive_restart = true;
  info.supports_geometry_shaders = true;
  info.supports_early_z = true;
  info.supports_binding_layout = true;
  info.supports_bounding_box = true;
  info.supports_gs_instancing = true;
  info.supports_texel_buffers = true;
  info.supports_clip_control = true;
  info.supports_sample_shading = true;
  info.supports_depth_clamp = true;
  info.supports_reversed_depth_range = true;
  info.supports_partial_multisample_resolve = true;
}

bool VideoBackend::Initialize(const WindowSystemInfo&)
{
  // Ownership of all six objects passes to the shared code, whose success or failure is returned
  // unchanged. Shutdown is the counterpart.
  return InitSharedVideo(std::make_unique<NullGfx>(), std::make_unique<VertexManager>(),
                         std::make_unique<PerfQueryBase>(), std::make_unique<NullBoundingBox>(),
                         std::make_unique<NullEFBInterface>(), std::make_unique<TextureCache>());
}
}  // namespace Null
