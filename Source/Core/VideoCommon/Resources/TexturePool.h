#pragma once

#include <map>
#include <memory>

#include "VideoCommon/Gfx/AbstractTexture.h"

namespace VideoCommon
{
/// Textures that resources have given back, for the next that needs one like them. Video thread.
class TexturePool
{
public:
  /// Null, after a line in the log, when the renderer can't make it.
  std::unique_ptr<AbstractTexture> AllocateTexture(const TextureConfig& config);
  void ReleaseTexture(std::unique_ptr<AbstractTexture> texture);
  void Reset() { m_textures.clear(); }

private:
  std::multimap<TextureConfig, std::unique_ptr<AbstractTexture>>
      m_textures;  // of equals, oldest first
};
}  // namespace VideoCommon
