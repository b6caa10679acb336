#pragma once

#include <memory>

#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

namespace OGL
{
/// A pixel buffer. Where the driver allows it, it stays mapped for life and each copy leaves a
/// fence; elsewhere a copy unmaps it, and the next mapping is what waits.
class OGLStagingTexture final : public AbstractStagingTexture
{
public:
  static std::unique_ptr<OGLStagingTexture> Create(StagingTextureType type,
                                                   const TextureConfig& config);
  OGLStagingTexture(StagingTextureType type, const TextureConfig& config);

  void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                       u32 src_layer, u32 src_level,
                       const Common::Rectangle<int>& dst_rect) override;
  void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                     const Common::Rectangle<int>& dst_rect, u32 dst_layer, u32 dst_level) override;
  bool Map() override;
  void Unmap() override;
  void Flush() override;

private:
  void AllocatePersistent();
  GLbitfield GetAccess() const;
  std::size_t GetOffset(int x, int y) const;
  void MarkCopyQueued();

  const bool m_persistent;
  const GLenum m_target;
  const GLBuffer m_buffer_name = GLBuffer::Generate();  // deleting it ends its mapping too
  const u64 m_buffer_size;
  GLFence m_fence;
};
}  // namespace OGL
