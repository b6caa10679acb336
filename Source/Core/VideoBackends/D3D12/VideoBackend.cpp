/*
 * Describes what the Direct3D 12 backend can do, and starts and stops it. The description is
 * filled in twice: once with just the DXGI libraries loaded, so that adapters and modes can be
 * listed, and again during startup, when a context can answer questions about formats. Startup
 * then goes from context to active settings, global resources, swap chain and shared hardware, and
 * a failure before the last step destroys the context again. Shutdown runs the other way and ends
 * with the context.
 */
#include "VideoBackends/D3D12/VideoBackend.h"

#include "VideoBackends/D3D12/D3D12BoundingBox.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/D3D12PerfQuery.h"
#include "VideoBackends/D3D12/D3D12SwapChain.h"
#include "VideoBackends/D3D12/D3D12VertexManager.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3DCommon/D3DCommon.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace D3D12
{
namespace
{
// Returns false so that a failing step in `Initialize` can warn, clean up and report failure in
// one statement.
bool AbandonContext(const Common::LocatedPattern<>& alert)
{
  Common::ShowWarning(LogType::Video, alert);
  DX12Context::Destroy();
  return false;
}
}  // namespace

void VideoBackend::InitBackendInfo(const WindowSystemInfo&)
{
  // The libraries must come first, since listing the adapters calls a DXGI function. If they fail
  // to load, the info keeps what it held.
  if (!D3DCommon::LoadLibraries())
    return;
  FillBackendInfo();
  D3DCommon::UnloadLibraries();
}

void VideoBackend::FillBackendInfo()
{
  VideoBackendInfo& info = g_backend_info;
  info.api_type = APIType::D3D;
  info.uses_lower_left_origin = false;
  info.supports_exclusive_fullscreen = true;
  info.supports_dual_source_blend = true;
  info.supports_primitive_restart = true;
  info.supports_geometry_shaders = true;
  info.supports_compute_shaders = true;
  info.supports_early_z = true;
  info.supports_binding_layout = false;
  info.supports_bounding_box = true;
  info.supports_gs_instancing = true;
  info.supports_texel_buffers = true;
  info.supports_clip_control = true;
  info.supports_sample_shading = true;
  info.supports_fragment_atomics = true;
  info.supports_depth_clamp = true;
  info.supports_reversed_depth_range = false;
  info.supports_logic_op = true;
  info.supports_gpu_texture_decoding = true;
  info.supports_bitfield_ops = false;
  info.supports_dynamic_sampler_indexing = false;
  info.supports_framebuffer_fetch = false;
  info.supports_background_compiling = true;
  info.supports_large_points = false;
  info.supports_partial_depth_copies = false;
  info.supports_depth_readback = true;
  info.supports_shader_binaries = true;
  info.supports_pipeline_cache_data = true;
  info.supports_coarse_derivatives = true;
  info.supports_texture_query_levels = true;
  info.supports_sampler_lod_bias = true;
  info.supports_object_names = true;
  info.supports_partial_multisample_resolve = true;
  info.supports_dynamic_vertex_loader = true;
  info.supports_vs_line_point_expand = true;

  info.adapters = D3DCommon::GetAdapterNames();
  info.aa_modes = DX12Context::GetAAModes(g_video_settings.adapter);

  const auto has = [](DXGI_FORMAT format)
  { return g_dx_context && g_dx_context->SupportsTextureFormat(format); };
  // One flag stands for three formats, so a device that lacks any of them reports none.
  info.supports_s3tc =
      has(DXGI_FORMAT_BC1_UNORM) && has(DXGI_FORMAT_BC2_UNORM) && has(DXGI_FORMAT_BC3_UNORM);
  info.supports_bptc = has(DXGI_FORMAT_BC7_UNORM);
}

bool VideoBackend::Initialize(const WindowSystemInfo& window)
{
  if (!DX12Context::Create(g_video_settings.adapter, g_video_settings.backend_validation))
  {
    Common::ShowWarning(LogType::Video, "Failed to create D3D12 context");
    return false;
  }
  // Repeated now that the context exists, because the compressed format flags are false without
  // one.
  FillBackendInfo();
  VideoSettings::UpdateActive();
  if (!g_dx_context->CreateGlobalResources())
    return AbandonContext("Failed to create D3D12 global resources");

  std::unique_ptr<D3D12SwapChain> swap_chain;
  // Running without a surface is allowed: the swap chain then stays null and is passed on like
  // that. Only a failed creation is an error.
  if (window.render_surface)
  {
    swap_chain = D3D12SwapChain::Create(window);
    if (!swap_chain)
      return AbandonContext("Failed to create D3D swap chain");
  }

  return InitializeSharedHardware(
      std::make_unique<D3D12Gfx>(std::move(swap_chain), window.render_surface_scale),
      std::make_unique<D3D12VertexManager>(), std::make_unique<D3D12PerfQuery>(),
      std::make_unique<D3D12BoundingBox>());
}

void VideoBackend::Shutdown()
{
  // The GPU has to finish before the objects it may be using are torn down. There may be no
  // `g_gfx` to wait for.
  if (g_gfx)
    g_gfx->WaitForGPUIdle();
  ShutdownSharedVideo();
  DX12Context::Destroy();
}
}  // namespace D3D12
