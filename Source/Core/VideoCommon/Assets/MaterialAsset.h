#pragma once

#include <optional>
#include <string>
#include <vector>

#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/Assets/PropertyValue.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace VideoCommon
{
/// The n-th property of a material fills the n-th property of its shader.
struct MaterialProperty
{
  /// Every kind takes one slot of four components.
  static constexpr std::size_t UniformSize(const MaterialProperty& property)
  {
    return sizeof(property.value.components);
  }
  /// Fills the slot at the cursor and moves the cursor behind it.
  static void WriteUniform(u8*& cursor, const MaterialProperty& property);

  PropertyValue value;
};

enum class SamplerOrigin : u32
{
  Asset = 0,
  TextureHash = 1,
};

struct MaterialTexture
{
  std::string asset;  // may be empty
  SamplerOrigin sampler_origin = SamplerOrigin::Asset;
  std::string texture_hash;
};

/// How to draw with a shader.
struct MaterialData
{
  static bool ParseJson(const std::string& asset_id, const JsonObject& json, MaterialData* data);

  std::string shader_asset;
  std::string next_material_asset;  // empty for none
  std::vector<MaterialProperty> properties;
  // Each of these replaces the pipeline's own.
  std::optional<s32> cull_mode;  // its two low bits count
  std::optional<DepthState> depth_state;
  std::optional<BlendingState> blending_state;
  std::vector<MaterialTexture> textures;
};

class MaterialAsset final : public LoadableAsset<MaterialData, &CustomAssetLibrary::LoadMaterial>
{
public:
  using LoadableAsset::LoadableAsset;
};
}  // namespace VideoCommon
