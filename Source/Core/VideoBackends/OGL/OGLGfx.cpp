/*
 * Carries out the abstract graphics interface on one OpenGL context. The Create methods hand over
 * to the classes of this backend, while the Set methods remember what is bound, by pointer, and
 * skip calls that would change nothing. That makes the remembered pointers part of the contract:
 * code that binds behind their back must restore the binding, and an object must be unbound before
 * it is deleted. Each frame, BindBackbuffer follows the window and clears it, and
 * PresentBackbuffer swaps.
 */
#include "VideoBackends/OGL/OGLGfx.h"

#include <algorithm>
#include <cmath>

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/OGL/Driver/DebugOutput.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/OGL/OGLFramebuffer.h"
#include "VideoBackends/OGL/OGLNativeVertexFormat.h"
#include "VideoBackends/OGL/OGLStagingTexture.h"
#include "VideoBackends/OGL/OGLTexture.h"
#include "VideoBackends/OGL/Shaders/OGLPipeline.h"
#include "VideoBackends/OGL/Shaders/OGLShader.h"
#include "VideoBackends/OGL/Shaders/SharedContextAsyncShaderCompiler.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"

namespace OGL
{
namespace
{
/// Older desktop contexts take depths as doubles only.
void InstallDepthShims()
{
  // These entry points are function pointers, and a lambda without captures converts to one.
  // SetViewport and Clear can thus use the float versions in any context.
  glDepthRangef = [](GLfloat near_depth, GLfloat far_depth)
  { glDepthRange(near_depth, far_depth); };
  glClearDepthf = [](GLfloat depth) { glClearDepth(depth); };
}

/// With the depth clamped, the emulated GPU's vertex shaders clip by these two planes. Other
/// shaders don't write them.
void SetClipDistancesEnabled(bool enabled)
{
  // The planes are not enabled without depth clamping, so there is nothing to switch either way.
  if (!g_backend_info.supports_depth_clamp)
    return;
  for (const GLenum plane : {GL_CLIP_DISTANCE0, GL_CLIP_DISTANCE1})
    (enabled ? glEnable : glDisable)(plane);
}
}  // namespace

OGLGfx::OGLGfx(GLInterfaceContext& context, float surface_scale)
    : m_gl_context(context), m_surface_scale(surface_scale)
{
  // A headless context gets no window framebuffer, and BindBackbuffer then refuses by testing for
  // null.
  if (!IsHeadless())
  {
    const SurfaceInfo surface = GetSurfaceInfo();
    m_window_framebuffer = std::make_unique<OGLFramebuffer>(surface.width, surface.height);
    // No bind is needed, as a new context starts with framebuffer 0 bound.
    m_current_framebuffer = m_window_framebuffer.get();
  }
  if (!IsGLES() && !GLExtensions::HasExtension("GL_ARB_ES2_compatibility"))
    InstallDepthShims();

  SetUpContext(context);
  ApplySwapInterval();
  // Stays on from here; SetAndClearFramebuffer turns it off briefly and must turn it on again.
  glEnable(GL_SCISSOR_TEST);
  // Rows of 16-bit texels may have any length.
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  // The default alignment of 4 would pad a row of three such texels from 6 bytes to 8, on readback
  // as on upload.
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  VideoSettings::UpdateActive();
}

OGLGfx::~OGLGfx() = default;

// Enables belong to a context and are not shared between contexts, so this acts on whichever is
// current, which must be the one passed in.
void OGLGfx::SetUpContext(const GLInterfaceContext& context)
{
  InstallDebugOutput();
  // OpenGL ES has no such switch: there the shader's point size applies anyway.
  if (!context.IsGLES())
    glEnable(GL_PROGRAM_POINT_SIZE);
  // Takes clip-space depth as 0 to 1 instead of the default -1 to 1.
  if (g_backend_info.supports_clip_control)
    glClipControl(GL_LOWER_LEFT, GL_ZERO_TO_ONE);
  // Clamping also stops OpenGL from clipping at the near and far planes, which is why the clip
  // distances are enabled next.
  if (g_backend_info.supports_depth_clamp)
    glEnable(GL_DEPTH_CLAMP);
  SetClipDistancesEnabled(true);
  if (g_backend_info.supports_primitive_restart)
    GLHelpers::EnablePrimitiveRestart(&context);
}

bool OGLGfx::IsHeadless() const
{
  return m_gl_context.IsHeadless();
}

bool OGLGfx::IsGLES() const
{
  return m_gl_context.IsGLES();
}

SurfaceInfo OGLGfx::GetSurfaceInfo() const
{
  // A window may report a size of 0, for example when minimized; 1 keeps later sizes and ratios
  // valid.
  return {.width = std::max(m_gl_context.GetBackbufferWidth(), 1u),
          .height = std::max(m_gl_context.GetBackbufferHeight(), 1u),
          .scale = m_surface_scale,
          .format = AbstractTextureFormat::RGBA8};
}

std::unique_ptr<AbstractTexture> OGLGfx::CreateTexture(const TextureConfig& config,
                                                       std::string_view name)
{
  return std::make_unique<OGLTexture>(config, name);
}

std::unique_ptr<AbstractStagingTexture> OGLGfx::CreateStagingTexture(StagingTextureType type,
                                                                     const TextureConfig& config)
{
  return OGLStagingTexture::Create(type, config);
}

std::unique_ptr<AbstractFramebuffer> OGLGfx::CreateFramebuffer(
    AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra_colors)
{
  return OGLFramebuffer::Create(color, depth, std::move(extra_colors));
}

std::unique_ptr<AbstractShader> OGLGfx::CreateShaderFromSource(
    ShaderStage stage, std::string_view source, ShaderIncludeHandler* include_handler,
    std::string_view name)
{
  return OGLShader::CreateFromSource(stage, source, include_handler, name);
}

// Only whole programs have binaries here.
std::unique_ptr<AbstractShader> OGLGfx::CreateShaderFromBinary(ShaderStage, std::span<const u8>,
                                                               std::string_view)
{
  return nullptr;
}

std::unique_ptr<NativeVertexFormat> OGLGfx::CreateNativeVertexFormat(
    const VertexDeclaration& declaration)
{
  return std::make_unique<OGLNativeVertexFormat>(declaration);
}

std::unique_ptr<AbstractPipeline> OGLGfx::CreatePipeline(const AbstractPipelineConfig& config,
                                                         std::span<const u8> cache_data)
{
  return OGLPipeline::Create(config, cache_data);
}

std::unique_ptr<AsyncShaderCompiler> OGLGfx::CreateAsyncShaderCompiler()
{
  return std::make_unique<SharedContextAsyncShaderCompiler>(m_gl_context);
}

const OGLPipeline* OGLGfx::GetPipeline() const
{
  // A null pipeline stays null through the cast, and the draw methods rely on testing for it.
  return static_cast<const OGLPipeline*>(m_current_pipeline);
}

void OGLGfx::SetPipeline(const AbstractPipeline* pipeline)
{
  if (pipeline == m_current_pipeline)
    return;
  m_current_pipeline = pipeline;
  if (!pipeline)
  {
    // The direct glUseProgram below bypasses the program cache, whose idea of the current program
    // would otherwise be stale.
    ProgramShaderCache::ForgetCurrentProgram();
    glUseProgram(0);
    return;
  }

  const AbstractPipelineConfig& config = pipeline->GetConfig();
  // Each call compares its own word, so two pipelines that differ just in blending cost no
  // rasterization or depth calls.
  m_state.ApplyRasterizationState(config.rasterization_state);
  m_state.ApplyDepthState(config.depth_state);
  m_state.ApplyBlendingState(config.blending_state);
  ProgramShaderCache::SelectVertexArray(GetPipeline()->GetVertexFormat());
  GetPipeline()->GetProgram().Use();
}

void OGLGfx::UnbindPipeline(const AbstractPipeline* pipeline)
{
  // A pointer left behind would make SetPipeline take a new pipeline at the same address for the
  // current one and skip it.
  if (pipeline == m_current_pipeline)
    SetPipeline(nullptr);
}

void OGLGfx::SetScissorRect(const Common::Rectangle<int>& rect)
{
  // Passes `top` as OpenGL's y without flipping. A rectangle from (10, 20) to (110, 70) becomes x
  // 10, y 20, width 100, height 50. Negative sizes are an error in OpenGL.
  glScissor(rect.left, rect.top, rect.GetWidth(), rect.GetHeight());
}

void OGLGfx::SetViewport(float x, float y, float width, float height, float near_depth,
                         float far_depth)
{
  // glViewport takes integers, so fractions round up: 0.5 becomes 1 and 640.0 stays 640. Values
  // beyond the range of GLint saturate rather than overflow. The indexed call keeps the fractions.
  const auto round_up = [](float value) { return Common::SaturatingCast<GLint>(std::ceil(value)); };
  if (g_ogl_config.bSupportsViewportArray)
    glViewportIndexedf(0, x, y, width, height);
  else
    glViewport(round_up(x), round_up(y), round_up(width), round_up(height));
  glDepthRangef(near_depth, far_depth);
}

void OGLGfx::SetTexture(u32 index, const AbstractTexture* texture)
{
  if (m_unit_textures[index] == texture)
    return;
  m_unit_textures[index] = texture;

  // Selects the unit before binding, and leaves it selected: a later glBindTexture elsewhere lands
  // on this unit.
  glActiveTexture(GL_TEXTURE0 + index);
  if (const auto* const gl_texture = static_cast<const OGLTexture*>(texture))
    glBindTexture(gl_texture->GetGLTarget(), gl_texture->GetGLName());
  else
    glBindTexture(GL_TEXTURE_2D_ARRAY, 0);
}

void OGLGfx::SetSamplerState(u32 index, const SamplerState& state)
{
  g_sampler_objects->SetSamplerState(index, state);
}

void OGLGfx::SetComputeImageTexture(u32 index, AbstractTexture* texture, bool read, bool write)
{
  ImageBinding binding;
  // Without `read` the access is write-only whatever `write` says; with it, `write` decides
  // between read-write and read-only.
  if (texture)
    binding = {texture, GLenum(!read ? GL_WRITE_ONLY : write ? GL_READ_WRITE : GL_READ_ONLY)};
  if (m_image_units[index] == binding)
    return;
  m_image_units[index] = binding;

  // Binds level 0 with all its layers, as GL_TRUE asks for a layered binding. The null case binds
  // texture 0, for which the remaining arguments are just valid fillers.
  if (const auto* const gl_texture = static_cast<const OGLTexture*>(texture))
    glBindImageTexture(index, gl_texture->GetGLName(), 0, GL_TRUE, 0, binding.access,
                       gl_texture->GetImageFormat());
  else
    glBindImageTexture(index, 0, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
}

// Clears the texture from the sampling units and the image units alike. The setters update the
// remembered pointers too, so a new texture at the same address is not mistaken for this one.
void OGLGfx::UnbindTexture(const AbstractTexture* texture)
{
  for (u32 index = 0; index < m_unit_textures.size(); ++index)
  {
    if (m_unit_textures[index] == texture)
      SetTexture(index, nullptr);
  }
  for (u32 index = 0; index < m_image_units.size(); ++index)
  {
    if (m_image_units[index].texture == texture)
      SetComputeImageTexture(index, nullptr, false, false);
  }
}

void OGLGfx::SetFramebuffer(AbstractFramebuffer* framebuffer)
{
  if (framebuffer == m_current_framebuffer)
    return;
  // Must precede the call below, which binds whatever this member holds.
  m_current_framebuffer = framebuffer;
  RestoreFramebufferBinding();
}

void OGLGfx::SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer)
{
  // Issues no invalidation, so the old contents remain until something draws over them.
  SetFramebuffer(framebuffer);
}

void OGLGfx::BindCopyReadFramebuffer() const
{
  // Changes the read binding alone and leaves `m_current_framebuffer` as it is, so
  // RestoreFramebufferBinding has to follow once the copy is done. The same goes for the draw
  // version.
  glBindFramebuffer(GL_READ_FRAMEBUFFER, m_copy_read_fbo);
}

void OGLGfx::BindCopyDrawFramebuffer() const
{
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_copy_draw_fbo);
}

void OGLGfx::RestoreFramebufferBinding() const
{
  const auto* const framebuffer = static_cast<const OGLFramebuffer*>(m_current_framebuffer);
  // GL_FRAMEBUFFER sets the read and draw bindings together, which undoes either copy binding.
  // Null and the window's framebuffer both end up as 0.
  glBindFramebuffer(GL_FRAMEBUFFER, framebuffer ? framebuffer->GetGLName() : 0);
}

void OGLGfx::Clear(bool color_enable, bool alpha_enable, bool depth_enable, const ClearColor& color,
                   float depth)
{
  GLbitfield buffers = 0;
  if (color_enable || alpha_enable)
  {
    // Opens the masks directly, without telling `m_state`, whose stored words then serve to put
    // them back below. Clearing alpha alone leaves red, green and blue closed.
    glColorMask(color_enable, color_enable, color_enable, alpha_enable);
    glClearColor(color[0], color[1], color[2], color[3]);
    buffers |= GL_COLOR_BUFFER_BIT;
  }
  if (depth_enable)
  {
    glDepthMask(GL_TRUE);
    glClearDepthf(depth);
    buffers |= GL_DEPTH_BUFFER_BIT;
  }
  // With nothing enabled the mask is 0, and the call clears nothing.
  glClear(buffers);

  if (buffers & GL_COLOR_BUFFER_BIT)
    m_state.RestoreColorMask();
  if (buffers & GL_DEPTH_BUFFER_BIT)
    m_state.RestoreDepthMask();
}

void OGLGfx::SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                                    float depth)
{
  SetFramebuffer(framebuffer);
  const bool has_color = framebuffer->HasColorBuffer();
  // glClear obeys the scissor rectangle, so the one left by earlier draws would cut the clear
  // short.
  glDisable(GL_SCISSOR_TEST);
  Clear(has_color, has_color, framebuffer->HasDepthBuffer(), color, depth);
  glEnable(GL_SCISSOR_TEST);
}

void OGLGfx::ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable,
                         bool alpha_enable, bool depth_enable, u32 color, u32 depth)
{
  // The scissor test is on, so the rectangle confines the clear. It stays set afterwards, and the
  // next draw needs its own.
  SetScissorRect(target_rect);
  Clear(color_enable, alpha_enable, depth_enable, ToClearColor(color), ToHostDepth(depth));
}

void OGLGfx::BeginUtilityDrawing()
{
  AbstractGfx::BeginUtilityDrawing();
  // In OpenGL an enabled clip distance that the shader doesn't write is undefined, and could clip
  // utility draws at random.
  SetClipDistancesEnabled(false);
}

void OGLGfx::EndUtilityDrawing()
{
  AbstractGfx::EndUtilityDrawing();
  SetClipDistancesEnabled(true);
}

void OGLGfx::Draw(u32 base_vertex, u32 vertex_count)
{
  // Without a pipeline there is no primitive type to draw with, so the draw is dropped.
  if (GetPipeline())
    glDrawArrays(GetPipeline()->GetGLPrimitive(), base_vertex, vertex_count);
}

void OGLGfx::DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (!GetPipeline())
    return;
  const GLenum primitive = GetPipeline()->GetGLPrimitive();
  // With an index buffer bound, the pointer is read as a byte offset: base index 6 becomes 12, at
  // two bytes an index.
  const auto* const offset = reinterpret_cast<const void*>(base_index * sizeof(u16));
  // The fallback drops `base_vertex`, so there the indices must already count from the start of
  // the vertex buffer.
  if (g_ogl_config.bSupportsBaseVertex)
    glDrawElementsBaseVertex(primitive, index_count, GL_UNSIGNED_SHORT, offset, base_vertex);
  else
    glDrawElements(primitive, index_count, GL_UNSIGNED_SHORT, offset);
}

void OGLGfx::DispatchComputeShader(const AbstractShader* shader, u32, u32, u32, u32 groups_x,
                                   u32 groups_y, u32 groups_z)
{
  // The compute program replaces the pipeline's without the program cache knowing, hence the steps
  // after the dispatch. The three unnamed arguments go unused, as GLSL fixes the size of a group
  // in the shader.
  glUseProgram(static_cast<const OGLShader*>(shader)->GetComputeProgram());
  glDispatchCompute(groups_x, groups_y, groups_z);

  ProgramShaderCache::ForgetCurrentProgram();
  // Puts the pipeline's program back, since SetPipeline would skip the same pipeline and leave the
  // compute program in use for draws.
  if (GetPipeline())
    GetPipeline()->GetProgram().Use();

  // Each bit stands for one way in which the written images may be read next.
  if (std::ranges::any_of(m_image_units, [](const ImageBinding& image) { return image.texture; }))
  {
    glMemoryBarrier(GL_TEXTURE_UPDATE_BARRIER_BIT | GL_TEXTURE_FETCH_BARRIER_BIT |
                    GL_SHADER_IMAGE_ACCESS_BARRIER_BIT | GL_FRAMEBUFFER_BARRIER_BIT);
  }
}

void OGLGfx::Flush()
{
  glFlush();
}

void OGLGfx::WaitForGPUIdle()
{
  // Blocks until the GPU has finished all earlier commands, whereas glFlush just submits them.
  glFinish();
}

bool OGLGfx::FollowWindow()
{
  // A replaced surface goes to the context first, so that the update and the size read below
  // concern the new one.
  if (g_presenter->TakeSurfaceReplaced())
    m_gl_context.UpdateSurface(g_presenter->TakeNewSurfaceHandle());
  // Nobody needs to tell of a new size.
  if (!m_gl_context.Update())
    return false;
  // Presenter and framebuffer must agree on the size, so both get it from the same query. The
  // caller has made sure that `m_window_framebuffer` exists.
  const SurfaceInfo surface = GetSurfaceInfo();
  g_presenter->SetBackbufferSize(surface.width, surface.height);
  m_window_framebuffer->UpdateDimensions(surface.width, surface.height);
  return true;
}

bool OGLGfx::BindBackbuffer(const ClearColor& color)
{
  // The null test comes first, because FollowWindow uses the framebuffer. On false nothing is
  // bound or cleared.
  if (!m_window_framebuffer || !FollowWindow())
    return false;
  SetAndClearFramebuffer(m_window_framebuffer.get(), color, 0.0f);
  return true;
}

void OGLGfx::PresentBackbuffer()
{
  UpdateDebugOutput();
  m_gl_context.Swap();
}

void OGLGfx::SelectLeftBuffer()
{
  // The named back buffers belong to the window's framebuffer, so that one must be bound.
  glDrawBuffer(GL_BACK_LEFT);
}

void OGLGfx::SelectRightBuffer()
{
  glDrawBuffer(GL_BACK_RIGHT);
}

void OGLGfx::SelectMainBuffer()
{
  // On a stereo context GL_BACK means left and right together, which ends the selection of a
  // single eye.
  glDrawBuffer(GL_BACK);
}

void OGLGfx::ApplySwapInterval()
{
  // On drivers with the bug the interval is left untouched, whatever the setting.
  if (!DriverBugTable::HasBug(DriverBugTable::Bug::BrokenVSync))
    m_gl_context.SwapInterval(g_active_video_settings.effective_vsync);
}

void OGLGfx::OnConfigChanged(u32 changed_bits)
{
  AbstractGfx::OnConfigChanged(changed_bits);
  if (changed_bits & ConfigChange::VSync)
    ApplySwapInterval();
  // Sampler objects made under the old anisotropy are dropped, so that later ones take up the new
  // setting.
  if (changed_bits & ConfigChange::Anisotropy)
    g_sampler_objects->Clear();
}
}  // namespace OGL
