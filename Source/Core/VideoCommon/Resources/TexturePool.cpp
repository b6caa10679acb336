/*
 * Keeps released textures by their config and hands them out again for an equal one, creating a
 * texture only when none is left; what a reused one contains is not cleared.
 */
#include "VideoCommon/Resources/TexturePool.h"

#include <utility>

#include "Common/Log.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace VideoCommon
{
std::unique_ptr<AbstractTexture> TexturePool::AllocateTexture(const TextureConfig& config)
{
  if (const auto [first, last] = m_textures.equal_range(config); first != last)
    return std::move(m_textures.extract(first).mapped());

  std::unique_ptr<AbstractTexture> texture = g_gfx->CreateTexture(config);
  if (!texture)
  {
    LogError(LogType::Video, "Failed to allocate a {}x{}x{} texture", config.width, config.height,
             config.layers);
  }
  return texture;
}

void TexturePool::ReleaseTexture(std::unique_ptr<AbstractTexture> texture)
{
  // Read before the move, which leaves `texture` null.
  const TextureConfig config = texture->GetConfig();
  m_textures.emplace(config, std::move(texture));
}
}  // namespace VideoCommon
