#pragma once

#include <string_view>

#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace OGL
{
/// Textures are set up on this unit. It lies past those that shaders sample, so nothing that the
/// renderer has bound is disturbed.
constexpr GLenum SETUP_TEXTURE_UNIT = GL_TEXTURE16;

class OGLTexture final : public AbstractTexture
{
public:
  OGLTexture(const TextureConfig& config, std::string_view name);
  ~OGLTexture() override;

  void CopyRectangleFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                                u32 src_layer, u32 src_level,
                                const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                u32 dst_level) override;
  void ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect, u32 layer,
                          u32 level) override;
  void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data, std::size_t data_size,
            u32 layer) override;

  GLuint GetGLName() const { return m_texture_name; }
  GLenum GetGLTarget() const;
  GLenum GetImageFormat() const { return m_internal_format; }

  /// While an unpack buffer is bound, `texels` is an offset into it. Not for compressed formats.
  void Upload(const Common::Rectangle<int>& rect, u32 layer, u32 level, u32 row_length,
              const void* texels);

  /// Where in a framebuffer its format belongs, as the first of its kind.
  GLenum GetAttachmentPoint() const;
  /// Attaches one image to the framebuffer that is bound to `framebuffer_target`.
  void Attach(GLenum framebuffer_target, GLenum attachment, u32 layer, u32 level) const;

private:
  bool IsArray() const;
  /// What the two-dimensional calls take for a texture that is no array.
  GLenum GetFaceTarget(u32 layer) const;
  void BindForSetup() const;

  void AllocateMultisampled();
  void AllocateStorage();
  void DefineLevels();

  void CheckLoad(u32 level, u32 width, u32 height, u32 layer) const;
  void UploadBlocks(const Common::Rectangle<int>& rect, u32 layer, u32 level, const u8* blocks,
                    std::size_t size);
  void LoadCompressed(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                      std::size_t data_size, u32 layer);
  void BlitFrom(const OGLTexture& src, const Common::Rectangle<int>& src_rect, u32 src_layer,
                u32 src_level, const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                u32 dst_level);

  const GLTexture m_texture_name = GLTexture::Generate();
  const GLenum m_internal_format;
};

/// While it lives, one image of a texture is all that the renderer's copy framebuffer for reading,
/// or for drawing, holds, and that framebuffer is bound.
class ScopedCopyAttachment
{
public:
  ScopedCopyAttachment(GLenum framebuffer_target, const OGLTexture& texture, u32 layer, u32 level);
  ~ScopedCopyAttachment();
  ScopedCopyAttachment(const ScopedCopyAttachment&) = delete;
  ScopedCopyAttachment& operator=(const ScopedCopyAttachment&) = delete;

private:
  void Bind() const;

  const GLenum m_target;
  const GLenum m_attachment;
};
}  // namespace OGL
