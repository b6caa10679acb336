/*
 * Brings the Direct3D 11 backend up and down, and tells the rest of the program what it can do.
 * The capabilities are filled in twice: InitBackendInfo does it with the libraries loaded for a
 * moment and no device, then Initialize repeats it once a device can give real answers. Initialize
 * goes on to make the swap chain, the renderer and its helpers, and hands the last two to the
 * shared code.
 */
#include "VideoBackends/D3D/D3DMain.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/D3DBoundingBox.h"
#include "VideoBackends/D3D/D3DGfx.h"
#include "VideoBackends/D3D/D3DPerfQuery.h"
#include "VideoBackends/D3D/D3DSwapChain.h"
#include "VideoBackends/D3D/D3DVertexManager.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace D3D
{
namespace
{
u32 GetChosenAdapter()
{
  return u32(g_video_settings.adapter);
}

void FillFixedCapabilities(VideoBackendInfo& info)
{
  info.api_type = APIType::D3D;
  info.uses_lower_left_origin = false;

  info.supports_exclusive_fullscreen = true;
  info.supports_dual_source_blend = true;
  info.supports_primitive_restart = true;
  info.supports_geometry_shaders = true;
  info.supports_texel_buffers = true;
  info.supports_clip_control = true;
  info.supports_depth_clamp = true;
  info.supports_background_compiling = true;
  info.supports_depth_readback = true;
  info.supports_shader_binaries = true;
  info.supports_coarse_derivatives = true;
  info.supports_texture_query_levels = true;
  info.supports_sampler_lod_bias = true;
  info.supports_object_names = true;
  info.supports_partial_multisample_resolve = true;

  info.supports_compute_shaders = false;
  info.supports_reversed_depth_range = false;
  info.supports_bitfield_ops = false;
  info.supports_dynamic_sampler_indexing = false;
  info.supports_framebuffer_fetch = false;
  info.supports_large_points = false;
  info.supports_partial_depth_copies = false;
  info.supports_pipeline_cache_data = false;
  info.supports_dynamic_vertex_loader = false;
}

/// Without a device, what only a device can tell is taken for granted.
void FillBackendInfo()
{
  VideoBackendInfo& info = g_backend_info;
  FillFixedCapabilities(info);

  // Feature levels compare in ascending order. A device at 10_1 gets 8192 and loses the six
  // features below, while one at 11_0, or no device yet, gets 16384 and keeps them.
  const bool level_11 = !device || feature_level >= D3D_FEATURE_LEVEL_11_0;
  info.max_texture_size = level_11 ? 16384 : 8192;
  info.supports_early_z = level_11;
  info.supports_bounding_box = level_11;
  info.supports_gs_instancing = level_11;
  info.supports_sample_shading = level_11;
  info.supports_fragment_atomics = level_11;
  info.supports_gpu_texture_decoding = level_11;

  // The test for a device comes first, so SupportsTextureFormat isn't called without one.
  const auto has = [](DXGI_FORMAT format) { return !device || SupportsTextureFormat(format); };
  info.supports_s3tc =
      has(DXGI_FORMAT_BC1_UNORM) && has(DXGI_FORMAT_BC2_UNORM) && has(DXGI_FORMAT_BC3_UNORM);
  info.supports_bptc = has(DXGI_FORMAT_BC7_UNORM);

  info.supports_logic_op = SupportsLogicOp(GetChosenAdapter());
  info.adapters = D3DCommon::GetAdapterNames();
  info.aa_modes = GetAAModes(GetChosenAdapter());
}
}  // namespace

std::optional<std::string> VideoBackend::GetWarningMessage() const
{
  // Libraries that don't load lead to the same warning as an adapter without logic operations.
  // Once loaded they are unloaded before the answer is used, so both ways out leave them balanced.
  if (D3DCommon::LoadLibraries())
  {
    const bool has_logic_op = SupportsLogicOp(GetChosenAdapter());
    D3DCommon::UnloadLibraries();
    if (has_logic_op)
      return std::nullopt;
  }
  return "The Direct3D 11 renderer requires support for features not supported by your system "
         "configuration. You may still use this backend, but you will encounter graphical "
         "artifacts in certain games.\n\n"
         "Do you really want to switch to Direct3D 11? If unsure, select 'No'.";
}

void VideoBackend::InitBackendInfo(const WindowSystemInfo&)
{
  if (!D3DCommon::LoadLibraries())
    return;
  FillBackendInfo();
  D3DCommon::UnloadLibraries();
}

bool VideoBackend::Initialize(const WindowSystemInfo& window)
{
  if (!Create(GetChosenAdapter(), g_video_settings.backend_validation))
    return false;
  FillBackendInfo();
  VideoSettings::UpdateActive();

  std::unique_ptr<D3DSwapChain> swap_chain;
  // A window without a surface is no error: the pointer stays null and the renderer runs headless.
  // A surface whose swap chain can't be made ends the start, and Shutdown undoes what Create did.
  if (window.render_surface && !(swap_chain = D3DSwapChain::Create(window)))
  {
    Common::ShowWarning(LogType::Video, "Failed to create D3D swap chain");
    Shutdown();
    return false;
  }

  auto gfx = std::make_unique<D3DGfx>(std::move(swap_chain), window.render_surface_scale);
  return InitializeSharedHardware(std::move(gfx), std::make_unique<D3DVertexManager>(),
                                  std::make_unique<D3DPerfQuery>(),
                                  std::make_unique<D3DBoundingBox>());
}

void VideoBackend::Shutdown()
{
  // The shared objects go first, because their destructors still use the backend's globals: the
  // one of D3DVertexManager unbinds its buffers through state_manager.
  ShutdownSharedVideo();
  Destroy();
}
}  // namespace D3D
