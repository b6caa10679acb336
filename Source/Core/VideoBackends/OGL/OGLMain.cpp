/*
 * Starts and stops the OpenGL backend. Initialize makes a context, loads the GL entry points,
 * fills g_backend_info first with assumptions and then with what the driver reports, and after
 * that creates the renderer, the caches and the shared hardware. InitBackendInfo does the same
 * probing on a temporary context, without keeping anything but the information. The steps build on
 * one another, so their order matters, and Shutdown lets go of the context last.
 */
#include "Common/Alert.h"
#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/WindowSystemInfo.h"
#include "Core/Config/GraphicsSettings.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/OGL/OGLBoundingBox.h"
#include "VideoBackends/OGL/OGLGfx.h"
#include "VideoBackends/OGL/OGLPerfQuery.h"
#include "VideoBackends/OGL/OGLVertexManager.h"
#include "VideoBackends/OGL/SamplerObjectCache.h"
#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"
#include "VideoBackends/OGL/VideoBackend.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace OGL
{
namespace
{
/// What is assumed until the context has been asked.
void FillBaseCapabilities(VideoBackendInfo& info)
{
  info.api_type = APIType::OpenGL;
  // g_backend_info is global and is filled again on each probe, so entries from an earlier one
  // have to go.
  info.adapters.clear();
  info.aa_modes = {1, 2, 4, 8};
  // A provisional value, which CheckLimits replaces with GL_MAX_TEXTURE_SIZE.
  info.max_texture_size = 16384;

  info.uses_lower_left_origin = true;
  info.explicit_quad_buffering = true;
  info.supports_dual_source_blend = true;
  info.supports_primitive_restart = true;
  info.supports_sample_shading = true;
  info.supports_geometry_shaders = true;
  info.supports_texel_buffers = true;
  info.supports_clip_control = true;
  info.supports_depth_clamp = true;
  info.supports_reversed_depth_range = true;
  info.supports_logic_op = true;
  info.supports_large_points = true;
  info.supports_partial_depth_copies = true;
  info.supports_depth_readback = true;
  info.supports_sampler_lod_bias = true;
  info.supports_partial_multisample_resolve = true;
  info.supports_bounding_box = true;
  info.supports_gpu_texture_decoding = true;

  info.supports_exclusive_fullscreen = false;
  info.supports_compute_shaders = false;
  info.supports_s3tc = false;
  info.supports_bptc = false;
  info.supports_coarse_derivatives = false;
  info.supports_texture_query_levels = false;
  info.supports_shader_binaries = false;
  info.supports_object_names = false;
  info.supports_dynamic_vertex_loader = false;
  info.supports_pipeline_cache_data = false;
}

// Has to run after FillBaseCapabilities, which would otherwise overwrite the texture size stored
// here. It stops at the first limit that is too low: 16 attributes pass, 15 do not.
bool CheckLimits()
{
  if (const GLint attributes = GLHelpers::GetInteger(GL_MAX_VERTEX_ATTRIBS); attributes < 16)
  {
    Common::ShowWarning(LogType::Alert,
                        "GPU: OGL ERROR: Number of attributes {0} not enough.\n"
                        "GPU: Does your video card support OpenGL 2.x?",
                        attributes);
    return false;
  }

  const GLint texture_size = GLHelpers::GetInteger(GL_MAX_TEXTURE_SIZE);
  // Stored before the test, so the real size is on record even when it turns out too small.
  g_backend_info.max_texture_size = texture_size;
  if (texture_size < 1024)
  {
    Common::ShowWarning(LogType::Alert, "GL_MAX_TEXTURE_SIZE is {0} - must be at least 1024.",
                        texture_size);
    return false;
  }
  return true;
}
}  // namespace

std::string VideoBackend::GetDisplayName() const
{
  return g_ogl_config.bIsES ? "OpenGL ES" : "OpenGL";
}

// The result is null when no context could be made, and both callers test for that.
std::unique_ptr<GLInterfaceContext> VideoBackend::CreateContext(const WindowSystemInfo& window)
{
  // Quad buffering has to be requested when the context is created, so the other stereo modes get
  // an ordinary context.
  const bool stereo = g_video_settings.stereo_mode == StereoMode::QuadBuffer;
  return GLInterfaceContext::Create(window, stereo, true, GraphicsSettings::PreferGLES.Get());
}

// Loading the entry points comes first, since no GL function can be called through them before
// that.
bool VideoBackend::CheckGLVersion(GLInterfaceContext* context)
{
  if (!GLExtensions::Init(context))
  {
    Common::ShowWarning(LogType::Alert, "GPU: OGL ERROR: Does your video card support OpenGL 2.0?");
    return false;
  }
  // 300 is version 3.0, so a 2.x context is turned away here.
  if (GLExtensions::GetGLVersion() < 300)
  {
    Common::ShowWarning(LogType::Alert,
                        "GPU: OGL ERROR: Need OpenGL version 3.\n"
                        "GPU: Does your video card support OpenGL 3?");
    return false;
  }
  return true;
}

// The assumptions go in before CheckLimits and PopulateConfig, so that what the driver reports has
// the last word. A failed limit skips PopulateConfig altogether.
bool VideoBackend::PrepareBackendInfo(GLInterfaceContext* context)
{
  if (!CheckGLVersion(context))
    return false;
  FillBaseCapabilities(g_backend_info);
  return CheckLimits() && PopulateConfig(context);
}

void VideoBackend::InitBackendInfo(const WindowSystemInfo& window)
{
  // The context lives just as long as this statement. The outcome is ignored: after a failure
  // g_backend_info keeps whatever had been filled in by then.
  if (const auto context = CreateContext(window))
    PrepareBackendInfo(context.get());
}

bool VideoBackend::Initialize(const WindowSystemInfo& window)
{
  auto context = CreateContext(window);
  if (!context)
  {
    Common::ShowWarning(LogType::Alert, "OpenGL found no X11 window that it can draw on.");
    return false;
  }
  // On failure the local context is destroyed on return and m_context is left as it was.
  if (!PrepareBackendInfo(context.get()))
    return false;
  AnnounceConfig();
  // From here on the local pointer is null, so the code below has to go through m_context.
  m_context = std::move(context);

  auto gfx = std::make_unique<OGLGfx>(*m_context, window.render_surface_scale);
  // Both caches are set up before the shared hardware, while the renderer is still held locally.
  ProgramShaderCache::Initialize();
  g_sampler_objects = std::make_unique<SamplerObjectCache>();
  return InitializeSharedHardware(std::move(gfx), std::make_unique<OGLVertexManager>(),
                                  CreatePerfQuery(m_context->IsGLES()),
                                  std::make_unique<OGLBoundingBox>());
}

void VideoBackend::Shutdown()
{
  // GL objects have to be deleted while their context still exists, so the shared objects and both
  // caches go before it.
  ShutdownSharedVideo();
  ProgramShaderCache::Shutdown();
  g_sampler_objects.reset();
  m_context.reset();
}
}  // namespace OGL
