#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Assets/CustomTextureData.h"
#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/Assets/PropertyValue.h"

class ShaderCode;
class ShaderIncludeHandler;

namespace VideoCommon
{
/// A uniform of a shader that materials set.
struct ShaderProperty
{
  /// Zeros of that kind; for an unknown name, of "int".
  static PropertyValue GetDefaultValue(std::string_view kind_name);
  /// The member, and padding that fills its slot of four components.
  static void WriteUniformDeclaration(ShaderCode& out, const ShaderProperty& property);

  PropertyValue default_value;  // its kind is the property's
  std::string code_name;
  std::string description;
};

struct ShaderSampler
{
  AbstractTextureKind type = AbstractTextureKind::Texture2DArray;  // unchecked: 0 to 255
  std::string name;
};

struct ShaderData
{
  ShaderData();
  ~ShaderData();

  /// Reads the properties and the samplers.
  static bool ParseJson(const std::string& asset_id, const JsonObject& json, ShaderData* data);

  std::vector<ShaderProperty> properties;
  std::string vertex_source;
  std::string pixel_source;
  std::vector<ShaderSampler> samplers;
  /// Looks in the pixel shader's folder and in that of the built-in shaders.
  std::unique_ptr<ShaderIncludeHandler> include_handler;
};

class ShaderAsset final : public LoadableAsset<ShaderData, &CustomAssetLibrary::LoadShader>
{
public:
  using LoadableAsset::LoadableAsset;
};
}  // namespace VideoCommon
