#pragma once

#include <string>

#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Assets/CustomTextureData.h"
#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace VideoCommon
{
/// A texture that a material samples.
struct TextureAssetData
{
  /// Reads the kind and, for a two-dimensional texture, the sampler.
  static bool FromJson(const std::string& asset_id, const JsonObject& json, TextureAssetData* data);
  static bool ReadSampler(const std::string& asset_id, const JsonObject& json,
                          SamplerState* sampler);

  AbstractTextureKind type = AbstractTextureKind::Texture2DArray;
  CustomTextureData texture_data;
  SamplerState sampler;
};

class TextureAsset final : public LoadableAsset<TextureAssetData, &CustomAssetLibrary::LoadTexture>
{
public:
  using LoadableAsset::LoadableAsset;
};

/// A texture that replaces one of the game's, which brings its own sampler.
class TextureDataAsset final
    : public LoadableAsset<CustomTextureData, &CustomAssetLibrary::LoadRawTexture>
{
public:
  using LoadableAsset::LoadableAsset;
};
}  // namespace VideoCommon
