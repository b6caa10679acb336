#pragma once

#include <memory>
#include <vector>

#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"

namespace OGL
{
class OGLFramebuffer final : public AbstractFramebuffer
{
public:
  /// Null when the textures don't fit each other, or one of them got no memory.
  static std::unique_ptr<OGLFramebuffer> Create(AbstractTexture* color, AbstractTexture* depth,
                                                std::vector<AbstractTexture*> extra_colors);
  /// The window's own.
  OGLFramebuffer(u32 width, u32 height);
  ~OGLFramebuffer() override;

  /// 0 for the window's.
  GLuint GetGLName() const { return m_fbo; }
  void UpdateDimensions(u32 width, u32 height);

private:
  OGLFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                 std::vector<AbstractTexture*> extra_colors);
  void Attach(const AbstractTexture* texture, u32 color_index);

  const GLFramebuffer m_fbo;
  bool m_is_complete = true;
};
}  // namespace OGL
