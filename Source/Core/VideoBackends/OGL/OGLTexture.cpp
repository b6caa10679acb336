/*
 * Implements textures as GL texture objects, together with the copies between them. The
 * constructor binds the new object, sets its parameters and allocates its storage in the way that
 * the driver supports; loads, copies and resolves then fill parts of it. Array textures go through
 * the 3D calls with the layer as depth, while plain textures and cube maps go through the 2D
 * calls, where a cube's layer picks the face. Blits reach a texture through ScopedCopyAttachment,
 * which attaches one layer and level to a copy framebuffer of OGLGfx for as long as it lives.
 */
#include "VideoBackends/OGL/OGLTexture.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoBackends/OGL/Driver/DebugOutput.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/OGL/OGLGfx.h"
#include "VideoBackends/OGL/TextureFormats.h"

namespace OGL
{
using Rectangle = Common::Rectangle<int>;

OGLTexture::OGLTexture(const TextureConfig& config, std::string_view name)
    : AbstractTexture(config), m_internal_format(ToGLInternalFormat(config.format))
{
  if (m_config.IsRenderTarget())
    ASSERT(LogType::Video, !IsCompressedFormat(m_config.format));

  // A generated name becomes a texture object when it is first bound, so the label and the
  // parameters have to come after this.
  BindForSetup();
  LabelObject(GL_TEXTURE, m_texture_name, name);
  // The default limit is level 1000. A texture with fewer levels than a full chain would then
  // count as incomplete when it is sampled with mipmaps, so 3 levels set a limit of 2.
  glTexParameteri(GetGLTarget(), GL_TEXTURE_MAX_LEVEL, m_config.levels - 1);
  // Exchanges red and blue when the texture is sampled. Render targets are left out, since a
  // swizzle acts on sampling and not on what is drawn into the texture.
  if (IsSwizzled(m_config.format) && !m_config.IsRenderTarget())
  {
    glTexParameteri(GetGLTarget(), GL_TEXTURE_SWIZZLE_R, GL_BLUE);
    glTexParameteri(GetGLTarget(), GL_TEXTURE_SWIZZLE_B, GL_RED);
  }

  // Cube maps are kept out of the multisampled path whatever their sample count, matching
  // GetGLTarget, which gives them the ordinary cube target.
  if (m_config.IsMultisampled() && m_config.type != AbstractTextureKind::TextureCubemap)
    AllocateMultisampled();
  else if (g_ogl_config.bSupportsTextureStorage)
    AllocateStorage();
  else
    DefineLevels();
}

OGLTexture::~OGLTexture()
{
  // During shutdown the renderer may be gone before the last texture, and then there is no record
  // left to correct.
  if (g_gfx)
    g_gfx->UnbindTexture(this);
}

bool OGLTexture::IsArray() const
{
  return m_config.type != AbstractTextureKind::Texture2D &&
         m_config.type != AbstractTextureKind::TextureCubemap;
}

// The cube test comes first, so a cube map is not mistaken for a multisampled or plain 2D texture.
GLenum OGLTexture::GetGLTarget() const
{
  if (m_config.type == AbstractTextureKind::TextureCubemap)
    return GL_TEXTURE_CUBE_MAP;
  if (m_config.IsMultisampled())
    return IsArray() ? GL_TEXTURE_2D_MULTISAMPLE_ARRAY : GL_TEXTURE_2D_MULTISAMPLE;
  return IsArray() ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D;
}

// The face targets are consecutive values, so layer 2 gives GL_TEXTURE_CUBE_MAP_POSITIVE_Y. A
// cube's layer has to stay within 0 to 5. Other kinds return their ordinary target and ignore the
// layer.
GLenum OGLTexture::GetFaceTarget(u32 layer) const
{
  const GLenum target = GetGLTarget();
  return target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer : target;
}

// Leaves the set-up unit active with this texture on it, because the parameter, allocation and
// upload calls that follow act on whatever is bound there.
void OGLTexture::BindForSetup() const
{
  glActiveTexture(SETUP_TEXTURE_UNIT);
  glBindTexture(GetGLTarget(), m_texture_name);
}

// Prefers immutable storage and falls back on the glTexImage calls, which ES does not have; that
// is what the second check is about. When a check fails the texture is left without storage.
void OGLTexture::AllocateMultisampled()
{
  if (!VERIFY(LogType::Video, g_ogl_config.bSupportsMSAA))
    return;
  const bool immutable = g_ogl_config.eMultisampleStorage != MultisampleStorage::Unsupported;
  if (!immutable && !VERIFY(LogType::Video, !g_ogl_config.bIsES))
    return;

  const TextureConfig& c = m_config;
  if (IsArray())
  {
    // The two functions take the same arguments, so choosing the pointer is enough.
    const auto allocate = immutable ? glTexStorage3DMultisample : glTexImage3DMultisample;
    allocate(GetGLTarget(), c.samples, m_internal_format, c.width, c.height, c.layers, GL_FALSE);
  }
  else
  {
    const auto allocate = immutable ? glTexStorage2DMultisample : glTexImage2DMultisample;
    allocate(GetGLTarget(), c.samples, m_internal_format, c.width, c.height, GL_FALSE);
  }
}

// For a cube map the 2D call allocates the six faces together.
void OGLTexture::AllocateStorage()
{
  const TextureConfig& c = m_config;
  if (IsArray())
    glTexStorage3D(GetGLTarget(), c.levels, m_internal_format, c.width, c.height, c.layers);
  else
    glTexStorage2D(GetGLTarget(), c.levels, m_internal_format, c.width, c.height);
}

// All of them and at once, as immutable storage would: a load fills only one layer, and a copy
// needs its destination to exist.
void OGLTexture::DefineLevels()
{
  // No texels are passed, yet GL still checks that format and type suit the internal format.
  const GLenum format = ToGLPixelFormat(m_config.format);
  const GLenum type = ToGLPixelType(m_config.format);
  const u32 faces = m_config.type == AbstractTextureKind::TextureCubemap ? 6 : 1;
  for (u32 level = 0; level < m_config.levels; ++level)
  {
    // The rectangle starts at the origin, so right and bottom serve as width and height.
    const Rectangle size = m_config.GetMipRect(level);
    if (IsArray())
    {
      glTexImage3D(GetGLTarget(), level, m_internal_format, size.right, size.bottom,
                   m_config.layers, 0, format, type, nullptr);
      continue;
    }
    for (u32 face = 0; face < faces; ++face)
      glTexImage2D(GetFaceTarget(face), level, m_internal_format, size.right, size.bottom, 0,
                   format, type, nullptr);
  }
}

// Merely warns, and Load carries on afterwards. Size has to match the whole level: level 2 of a
// 256x128 texture takes 64x32.
void OGLTexture::CheckLoad(u32 level, u32 width, u32 height, u32 layer) const
{
  using Common::ShowWarning;
  if (level >= m_config.levels)
    ShowWarning(LogType::Alert, "Texture only has {} levels, can't update level {}",
                m_config.levels, level);
  if (layer >= m_config.layers)
    ShowWarning(LogType::Alert, "Texture only has {} layer, can't update layer {}", m_config.layers,
                layer);
  const Rectangle size = m_config.GetMipRect(level);
  if (width != u32(size.right) || height != u32(size.bottom))
    ShowWarning(LogType::Alert, "Size of level {} must be {}x{}, but {}x{} requested", level,
                size.right, size.bottom, width, height);
}

void OGLTexture::Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                      std::size_t data_size, u32 layer)
{
  CheckLoad(level, width, height, layer);
  const bool compressed = IsCompressedFormat(m_config.format);
  // Depends on the order of AbstractTextureKind: the kinds listed after TextureCubemap are refused
  // with a warning and nothing is uploaded.
  if (m_config.type > AbstractTextureKind::TextureCubemap)
    Common::ShowWarning(LogType::Alert, "Failed to handle {}texture load - unhandled type",
                        compressed ? "compressed " : "");
  else if (compressed)
    LoadCompressed(level, width, height, row_length, data, data_size, layer);
  else
    Upload({0, 0, int(width), int(height)}, layer, level, row_length, data);
}

// The texels are an address when Load calls this, but an offset into the bound unpack buffer when
// OGLStagingTexture does. The row length is in texels, not bytes.
void OGLTexture::Upload(const Rectangle& rect, u32 layer, u32 level, u32 row_length,
                        const void* texels)
{
  const GLenum format = ToGLPixelFormat(m_config.format);
  const GLenum type = ToGLPixelType(m_config.format);
  const bool has_padded_rows = row_length != u32(rect.GetWidth());

  BindForSetup();
  if (has_padded_rows)
    glPixelStorei(GL_UNPACK_ROW_LENGTH, row_length);
  if (IsArray())
    glTexSubImage3D(GetGLTarget(), level, rect.left, rect.top, layer, rect.GetWidth(),
                    rect.GetHeight(), 1, format, type, texels);
  else
    glTexSubImage2D(GetFaceTarget(layer), level, rect.left, rect.top, rect.GetWidth(),
                    rect.GetHeight(), format, type, texels);
  // Zero means rows as wide as the rectangle, which is what the uploads that skip this setting
  // count on.
  if (has_padded_rows)
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
}

// Compressed uploads ignore GL_UNPACK_ROW_LENGTH, so padded rows of blocks go one at a time.
void OGLTexture::LoadCompressed(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                                std::size_t data_size, u32 layer)
{
  const u32 block = GetBlockSizeForFormat(m_config.format);
  const auto blocks = [&](u32 texels)
  { return Common::DivideRoundingUp<std::size_t>(texels, block); };
  // For compressed formats the texel size is that of a whole block. With 4x4 blocks of 8 bytes, a
  // width of 10 takes 3 blocks or 24 bytes, and a row length of 16 gives a stride of 32.
  const std::size_t row_size = blocks(width) * GetTexelSizeForFormat(m_config.format);
  const std::size_t stride = blocks(row_length) * GetTexelSizeForFormat(m_config.format);
  // Rows without padding go up in one call; otherwise each step covers one row of blocks.
  const u32 step = stride == row_size ? height : block;

  BindForSetup();
  for (u32 top = 0; top < height; top += step)
  {
    // Clamped so that data shorter than expected leaves a size of zero and the subtraction below
    // cannot wrap around.
    const std::size_t offset = std::min(blocks(top) * stride, data_size);
    // The last strip may be lower than a block, but its data is still a whole row of blocks: a
    // height of 10 in steps of 4 gives strips of 4, 4 and 2.
    UploadBlocks({0, int(top), int(width), int(std::min(top + step, height))}, layer, level,
                 data + offset, std::min(blocks(step) * row_size, data_size - offset));
  }
}

// GL wants compressed data in the format that the texture was created with, so the internal format
// is passed as the data format.
void OGLTexture::UploadBlocks(const Rectangle& rect, u32 layer, u32 level, const u8* blocks,
                              std::size_t size)
{
  if (IsArray())
    glCompressedTexSubImage3D(GetGLTarget(), level, rect.left, rect.top, layer, rect.GetWidth(),
                              rect.GetHeight(), 1, m_internal_format, GLsizei(size), blocks);
  else
    glCompressedTexSubImage2D(GetFaceTarget(layer), level, rect.left, rect.top, rect.GetWidth(),
                              rect.GetHeight(), m_internal_format, GLsizei(size), blocks);
}

void OGLTexture::CopyRectangleFromTexture(const AbstractTexture* src, const Rectangle& src_rect,
                                          u32 src_layer, u32 src_level, const Rectangle& dst_rect,
                                          u32 dst_layer, u32 dst_level)
{
  ASSERT(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());
  const auto& source = static_cast<const OGLTexture&>(*src);
  // Without the direct copy a blit does the same job, at the price of two attachments and a change
  // of framebuffer.
  if (!g_ogl_config.bSupportsCopyImageSubData)
  {
    BlitFrom(source, src_rect, src_layer, src_level, dst_rect, dst_layer, dst_level);
    return;
  }
  // Works on names, so no binding changes. A cube map's layer selects the face here as well.
  glCopyImageSubData(source.m_texture_name, source.GetGLTarget(), src_level, src_rect.left,
                     src_rect.top, src_layer, m_texture_name, GetGLTarget(), dst_level,
                     dst_rect.left, dst_rect.top, dst_layer, dst_rect.GetWidth(),
                     dst_rect.GetHeight(), 1);
}

// Blitting from a multisampled framebuffer to one with a single sample resolves it. Source and
// destination share the rectangle, since such a blit may not scale.
void OGLTexture::ResolveFromTexture(const AbstractTexture* src, const Rectangle& rect, u32 layer,
                                    u32 level)
{
  BlitFrom(static_cast<const OGLTexture&>(*src), rect, layer, level, rect, layer, level);
}

void OGLTexture::BlitFrom(const OGLTexture& src, const Rectangle& src_rect, u32 src_layer,
                          u32 src_level, const Rectangle& dst_rect, u32 dst_layer, u32 dst_level)
{
  // Both attachments have to last until the blit has been issued, and are undone in reverse order
  // on return.
  const ScopedCopyAttachment from(GL_READ_FRAMEBUFFER, src, src_layer, src_level);
  const ScopedCopyAttachment to(GL_DRAW_FRAMEBUFFER, *this, dst_layer, dst_level);
  // The scissor would clip what the blit writes. The rest of the renderer expects the test to be
  // on, so it is switched back on without asking for the earlier state.
  glDisable(GL_SCISSOR_TEST);
  glBlitFramebuffer(src_rect.left, src_rect.top, src_rect.right, src_rect.bottom, dst_rect.left,
                    dst_rect.top, dst_rect.right, dst_rect.bottom,
                    IsDepthFormat(m_config.format) ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT,
                    GL_NEAREST);
  glEnable(GL_SCISSOR_TEST);
}

GLenum OGLTexture::GetAttachmentPoint() const
{
  // Asked first, as a format with stencil would otherwise be attached as depth alone.
  if (IsStencilFormat(m_config.format))
    return GL_DEPTH_STENCIL_ATTACHMENT;
  return IsDepthFormat(m_config.format) ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0;
}

// Acts on whichever framebuffer is bound to the target, so the caller has to bind the right one
// beforehand.
void OGLTexture::Attach(GLenum framebuffer_target, GLenum attachment, u32 layer, u32 level) const
{
  if (IsArray())
    glFramebufferTextureLayer(framebuffer_target, attachment, m_texture_name, level, layer);
  else
    glFramebufferTexture2D(framebuffer_target, attachment, GetFaceTarget(layer), m_texture_name,
                           level);
}

// Keeps the attachment point rather than the texture, which is enough for the destructor to detach
// it.
ScopedCopyAttachment::ScopedCopyAttachment(GLenum framebuffer_target, const OGLTexture& texture,
                                           u32 layer, u32 level)
    : m_target(framebuffer_target), m_attachment(texture.GetAttachmentPoint())
{
  Bind();
  texture.Attach(m_target, m_attachment, layer, level);
}

// What stayed attached would keep its memory after the texture has gone, and would make the
// framebuffer incomplete beside an image with other samples.
ScopedCopyAttachment::~ScopedCopyAttachment()
{
  // Bound once more because the binding may have changed: in BlitFrom the draw side is destroyed
  // first and restores the renderer's framebuffer before the read side gets here.
  Bind();
  // Texture 0 detaches whatever is there, so GL_TEXTURE_2D does for arrays and cube faces too.
  glFramebufferTexture2D(m_target, m_attachment, GL_TEXTURE_2D, 0, 0);
  GetOGLGfx()->RestoreFramebufferBinding();
}

// Any target other than GL_READ_FRAMEBUFFER is taken for drawing.
void ScopedCopyAttachment::Bind() const
{
  if (m_target == GL_READ_FRAMEBUFFER)
    GetOGLGfx()->BindCopyReadFramebuffer();
  else
    GetOGLGfx()->BindCopyDrawFramebuffer();
}
}  // namespace OGL
