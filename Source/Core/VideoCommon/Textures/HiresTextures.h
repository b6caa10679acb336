#pragma once

#include <memory>
#include <set>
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

/// What is meant for a game below `root`, which ends with "/": the folder named after its ID, or
/// else after the ID's first three letters, and each folder that holds, at any depth, a ".txt" file
/// named after one of those or "all". Such a file in `root` itself is listed too.
std::set<std::string> GetTextureDirectoriesForGame(const std::string& root,
                                                   const std::string& game_id);
}  // namespace HiresTextures
