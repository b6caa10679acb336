/*
 * Holds the parts of drawing that don't depend on the host API, built on the calls that a backend
 * supplies. Clears and scaled copies run between `BeginUtilityDrawing`, which draws the guest's
 * pending batch, and `EndUtilityDrawing`, which binds the EFB again and restores the viewport and
 * scissor last given to `RememberViewportAndScissor`. `ToHostRows` adapts rectangles to hosts
 * whose origin is at the lower left.
 */
#include "VideoCommon/Gfx/AbstractGfx.h"

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Mirrors the rows within `height`. Top and bottom swap roles, so that top stays the smaller: rows
// 10 to 30 of 480 become 450 to 470.
Common::Rectangle<int> ToHostRows(const Common::Rectangle<int>& rect, int height)
{
  if (!g_backend_info.uses_lower_left_origin)
    return rect;
  return {rect.left, height - rect.bottom, rect.right, height - rect.top};
}
}  // namespace

AbstractGfx::AbstractGfx()
    : m_config_changed_hook(Core::System::GetInstance().GetVideoEvents().config_changed.AddHook(
          [this](u32 changed_bits) { OnConfigChanged(changed_bits); }))
{
}

AbstractGfx::~AbstractGfx() = default;

std::unique_ptr<AsyncShaderCompiler> AbstractGfx::CreateAsyncShaderCompiler()
{
  return std::make_unique<AsyncShaderCompiler>();
}

// Only notes what is bound. The two variants below do the same here; they neither discard nor
// clear anything themselves.
void AbstractGfx::SetFramebuffer(AbstractFramebuffer* framebuffer)
{
  m_current_framebuffer = framebuffer;
}

void AbstractGfx::SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer)
{
  m_current_framebuffer = framebuffer;
}

void AbstractGfx::SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor&, float)
{
  m_current_framebuffer = framebuffer;
}

void AbstractGfx::BeginUtilityDrawing()
{
  // The batch was built for the state that the utility draw is about to replace, so it has to go
  // first.
  g_vertex_manager->Flush();
}

void AbstractGfx::EndUtilityDrawing()
{
  g_framebuffer_manager->BindEFBFramebuffer();
  const HostViewport& viewport = m_viewport_and_scissor.viewport;
  SetViewport(viewport.x, viewport.y, viewport.width, viewport.height, viewport.near_depth,
              viewport.far_depth);
  SetScissorRect(m_viewport_and_scissor.scissor);
}

ClearColor AbstractGfx::ToClearColor(u32 argb)
{
  // Channels come out as red, green, blue, alpha: 0x80FF0000 gives 1, 0, 0 and about 0.502.
  const auto channel = [argb](int first_bit) { return float(argb >> first_bit & 0xFF) / 255.0f; };
  return {channel(16), channel(8), channel(0), channel(24)};
}

float AbstractGfx::ToHostDepth(u32 depth)
{
  // The low 24 bits over 2^24, so the fraction stays below 1. 0xC00000 gives 0.75 with a reversed
  // depth range and 1 - 0.75 = 0.25 without.
  const float fraction = float(depth & 0xFFFFFF) * 0x1p-24f;
  return g_backend_info.supports_reversed_depth_range ? fraction : 1.0f - fraction;
}

void AbstractGfx::ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable,
                              bool alpha_enable, bool depth_enable, u32 color, u32 depth)
{
  BeginUtilityDrawing();
  const ClearUniforms uniforms{ToClearColor(color), ToHostDepth(depth)};
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
  SetPipeline(g_framebuffer_manager->GetClearPipeline(color_enable, alpha_enable, depth_enable));
  SetViewportAndScissor(target_rect);
  Draw(0, 3);
  EndUtilityDrawing();
}

void AbstractGfx::ScaleTexture(AbstractFramebuffer* dst_framebuffer,
                               const Common::Rectangle<int>& dst_rect,
                               const AbstractTexture* src_texture,
                               const Common::Rectangle<int>& src_rect)
{
  ASSERT(LogType::Video, dst_framebuffer->GetColorFormat() == AbstractTextureFormat::RGBA8);
  BeginUtilityDrawing();

  const TextureCopyUniforms uniforms =
      TextureCopyUniforms::ForRegion(ToHostRows(src_rect, src_texture->GetHeight()),
                                     src_texture->GetWidth(), src_texture->GetHeight());
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));

  // A copy that fills the framebuffer leaves none of the old pixels, so they can be thrown away; a
  // smaller one must keep those around it.
  if (u32(dst_rect.GetWidth()) == dst_framebuffer->GetWidth() &&
      u32(dst_rect.GetHeight()) == dst_framebuffer->GetHeight())
  {
    SetAndDiscardFramebuffer(dst_framebuffer);
  }
  else
  {
    SetFramebuffer(dst_framebuffer);
  }
  const AbstractPipeline* const pipeline = dst_framebuffer->GetLayers() > 1
                                               ? g_shader_cache->GetStereoTextureCopyPipeline()
                                               : g_shader_cache->GetTextureCopyPipeline();
  DrawTexturePass(ConvertFramebufferRectangle(dst_rect, dst_framebuffer), pipeline, src_texture,
                  RenderState::GetLinearSamplerState());
  EndUtilityDrawing();

  // Comes after the EFB is bound again, so the texture is no longer the current target when its
  // rendering is declared finished. A framebuffer without a color texture has nothing to finish.
  if (AbstractTexture* const texture = dst_framebuffer->GetColorTexture())
    texture->FinishRendering();
}

void AbstractGfx::OnConfigChanged(u32 changed_bits)
{
  if (changed_bits & (ConfigChange::HostFlags | ConfigChange::ShaderSettings))
  {
    // The GPU may still be using the bound pipeline. Waiting first and then unbinding it leaves
    // neither running work nor bound state that depends on the old settings' pipeline.
    WaitForGPUIdle();
    SetPipeline(nullptr);
  }
}

void AbstractGfx::SetViewportAndScissor(const Common::Rectangle<int>& rect, float near_depth,
                                        float far_depth)
{
  SetViewport(float(rect.left), float(rect.top), float(rect.GetWidth()), float(rect.GetHeight()),
              near_depth, far_depth);
  SetScissorRect(rect);
}

void AbstractGfx::DrawTexturePass(const Common::Rectangle<int>& rect,
                                  const AbstractPipeline* pipeline, const AbstractTexture* source,
                                  const SamplerState& sampler, u32 unit)
{
  // The caller has to have bound the target framebuffer and uploaded the uniforms, as nothing here
  // does.
  SetViewportAndScissor(rect);
  SetPipeline(pipeline);
  SetTexture(unit, source);
  SetSamplerState(unit, sampler);
  Draw(0, 3);
}

void AbstractGfx::RememberViewportAndScissor(const Common::Rectangle<int>& scissor,
                                             const HostViewport& viewport)
{
  // Stored, not applied: `EndUtilityDrawing` brings it back after a utility draw.
  m_viewport_and_scissor = {scissor, viewport};
}

Common::Rectangle<int> AbstractGfx::ConvertFramebufferRectangle(
    const Common::Rectangle<int>& rect, const AbstractFramebuffer* framebuffer) const
{
  return ToHostRows(rect, framebuffer->GetHeight());
}

bool AbstractGfx::UIRequiresGeometryShader() const
{
  // Other stereo modes, and backends with explicit quad buffering, do without it.
  return g_active_video_settings.stereo_mode == StereoMode::QuadBuffer &&
         !g_backend_info.explicit_quad_buffering;
}
