#pragma once

#include <memory>
#include <string>

class TextureInfo;

namespace VideoCommon
{
class TextureDataResource;
}

/// Names the replacement of a texture, whose data may still be on its way.
struct HiresTextureHandle
{
  /// Each call takes the load a step further.
  VideoCommon::TextureDataResource* GetResource() const;

  bool has_arbitrary_mipmaps;  // drawn by hand, not scaled down
  std::string asset_id;        // the name that matched, which may be a wildcard
};

/// Which of the game's textures a texture pack replaces. Video thread only.
namespace HiresTextures
{
struct Match
{
  std::string name;  // empty for none
  bool has_arbitrary_mipmaps = false;
};

/// Enters the replacements that the user's directory holds for the running game, and watches
/// their folders. Only the first call after a reset does anything.
void Register();
void Reset();
void Shutdown();

/// The texture's full name wins over the name with any palette, and that over any texels.
Match FindTextureName(const TextureInfo& texture);
/// Null when nothing replaces the texture.
std::shared_ptr<HiresTextureHandle> Lookup(const TextureInfo& texture);
}  // namespace HiresTextures
