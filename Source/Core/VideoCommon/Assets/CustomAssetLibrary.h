#pragma once

#include <string>

#include "Common/Types.h"

namespace VideoCommon
{
struct CustomTextureData;
struct MaterialData;
struct MeshAssetData;
struct ShaderData;
struct TextureAssetData;

/// Where the data of assets comes from. The loader's threads call it, several at once.
/// A load that fails logs why, and may leave its record partly filled.
class CustomAssetLibrary
{
public:
  struct LoadInfo
  {
    u64 bytes_loaded = 0;  // what counts against the memory budget; 0 for a failure
  };

  virtual ~CustomAssetLibrary() = default;

  /// A two-dimensional texture without a sampler.
  virtual LoadInfo LoadRawTexture(const std::string& asset_id, CustomTextureData* data) = 0;
  virtual LoadInfo LoadTexture(const std::string& asset_id, TextureAssetData* data) = 0;
  virtual LoadInfo LoadShader(const std::string& asset_id, ShaderData* data) = 0;
  virtual LoadInfo LoadMaterial(const std::string& asset_id, MaterialData* data) = 0;
  virtual LoadInfo LoadMesh(const std::string& asset_id, MeshAssetData* data) = 0;
};
}  // namespace VideoCommon
