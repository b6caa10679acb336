/*
 * Wraps a set of textures as an OpenGL framebuffer object, or stands for the window's framebuffer,
 * which has no object and goes by the name 0. Create checks the textures, lets the private
 * constructor attach them, and hands the result out only if OpenGL calls it complete. Construction
 * borrows the framebuffer binding and gives it back through OGLGfx, which keeps track of the
 * current framebuffer.
 */
#include "VideoBackends/OGL/OGLFramebuffer.h"

#include "VideoBackends/OGL/OGLGfx.h"
#include "VideoBackends/OGL/OGLTexture.h"

namespace OGL
{
std::unique_ptr<OGLFramebuffer> OGLFramebuffer::Create(AbstractTexture* color,
                                                       AbstractTexture* depth,
                                                       std::vector<AbstractTexture*> extra_colors)
{
  if (!ValidateConfig(color, depth, extra_colors))
    return nullptr;
  std::unique_ptr<OGLFramebuffer> framebuffer(
      new OGLFramebuffer(color, depth, std::move(extra_colors)));
  // An incomplete framebuffer is destroyed on return, and its object with it.
  return framebuffer->m_is_complete ? std::move(framebuffer) : nullptr;
}

// Generates no object, so `m_fbo` stays 0, and `m_is_complete` keeps its default of true.
OGLFramebuffer::OGLFramebuffer(u32 width, u32 height)
    : AbstractFramebuffer(nullptr, nullptr, {}, AbstractTextureFormat::RGBA8,
                          AbstractTextureFormat::Undefined, width, height, 1, 1)
{
}

OGLFramebuffer::OGLFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                               std::vector<AbstractTexture*> extra_colors)
    : AbstractFramebuffer(color, depth, std::move(extra_colors)), m_fbo(GLFramebuffer::Generate())
{
  glBindFramebuffer(GL_FRAMEBUFFER, m_fbo);
  if (depth)
    Attach(depth, 0);

  std::vector<GLenum> draw_buffers;
  if (color)
  {
    Attach(color, 0);
    draw_buffers.push_back(GL_COLOR_ATTACHMENT0);
  }
  for (u32 i = 0; i < m_extra_color_textures.size(); ++i)
  {
    Attach(m_extra_color_textures[i], 1 + i);
    // Follows the attachment made just above: extra texture 0 goes to GL_COLOR_ATTACHMENT1 and
    // shader output 1 if there is a main color texture.
    draw_buffers.push_back(GL_COLOR_ATTACHMENT1 + i);
  }
  // With depth alone the list is empty, which turns off color output.
  glDrawBuffers(GLsizei(draw_buffers.size()), draw_buffers.data());
  m_is_complete = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
  // The constructor bound its own object behind the back of OGLGfx, so the tracked one must be
  // bound again.
  GetOGLGfx()->RestoreFramebufferBinding();
}

// The body runs before `m_fbo` is deleted, so the current framebuffer is let go while its object
// still exists.
OGLFramebuffer::~OGLFramebuffer()
{
  // Or a new one at this address would pass for bound.
  if (g_gfx && g_gfx->GetCurrentFramebuffer() == this)
    g_gfx->SetFramebuffer(nullptr);
}

void OGLFramebuffer::Attach(const AbstractTexture* texture, u32 color_index)
{
  const auto& gl_texture = static_cast<const OGLTexture&>(*texture);
  // Color attachments are numbered consecutively, so the index is added to the first one. Depth
  // passes 0 and keeps its attachment point unchanged.
  const GLenum attachment = gl_texture.GetAttachmentPoint() + color_index;
  // Attaching without naming a layer makes the framebuffer layered, so that a geometry shader can
  // choose the layer. A single layer is attached by its index, 0.
  if (m_layers > 1)
    glFramebufferTexture(GL_FRAMEBUFFER, attachment, gl_texture.GetGLName(), 0);
  else
    gl_texture.Attach(GL_FRAMEBUFFER, attachment, 0, 0);
}

void OGLFramebuffer::UpdateDimensions(u32 width, u32 height)
{
  // Nothing to resize in OpenGL: the window system owns the storage, and this just records its
  // size.
  m_width = width;
  m_height = height;
}
}  // namespace OGL
