#pragma once

#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/BoundingBox.h"

namespace OGL
{
/// Keeps the four values in a storage buffer that pixel shaders grow.
class OGLBoundingBox final : public BoundingBox
{
public:
  bool Initialize() override;
  std::vector<s32> Read(u32 first, u32 count) override;
  void Write(u32 first, std::span<const s32> values) override;

private:
  GLBuffer m_buffer;  // none where the context has no storage buffers
};
}  // namespace OGL
