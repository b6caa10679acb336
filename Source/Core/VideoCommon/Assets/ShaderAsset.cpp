/*
 * Turns the JSON of a shader into its lists of properties and samplers, and writes the uniform
 * declarations of such properties. ParseJson runs ReadEach first with ReadProperty and then with
 * ReadSampler; these readers turn one array element into an item or refuse it. One refusal fails
 * the whole parse, but the items read before it stay in the ShaderData, so the result must be
 * looked at before the record is used.
 */
#include "VideoCommon/Assets/ShaderAsset.h"

#include <utility>

#include "VideoCommon/Assets/JsonFields.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

namespace VideoCommon
{
namespace
{
std::optional<ShaderProperty> ReadProperty(const std::string& asset_id,
                                           const picojson::value& element)
{
  if (!element.is<JsonObject>())
  {
    LogError(LogType::Video, "Asset '{}' failed to parse json, property is not the right json type",
             asset_id);
    return std::nullopt;
  }
  const JsonObject& json = element.get<JsonObject>();
  // The reads of code_name and description below don't check for themselves and rely on this loop.
  for (const char* const key : {"type", "description", "code_name"})
  {
    if (!RequirePropertyEntry(asset_id, json, key))
      return std::nullopt;
  }

  const std::string kind_name = ReadWord(json, "type");
  const std::string& code_name = json.at("code_name").get<std::string>();
  // Zeros stand in when the file gives no default. A default that is given but can't be read
  // empties `value`, so it fails the property instead of falling back to the zeros.
  std::optional<PropertyValue> value = ShaderProperty::GetDefaultValue(kind_name);
  if (const picojson::value* const given = FindValue(json, "default"))
  {
    value = ReadPropertyValue(
        {asset_id, fmt::format("shader has attribute '{}'", code_name), PropertyKind::RGBA},
        kind_name, *given);
  }
  if (!value)
    return std::nullopt;
  return ShaderProperty{*value, code_name, json.at("description").get<std::string>()};
}

std::optional<ShaderSampler> ReadSampler(const std::string& asset_id,
                                         const picojson::value& element)
{
  // Takes the element for an object without asking, unlike ReadProperty, because ParseJson gets
  // these elements through RequireArrayOfObjects.
  const JsonObject& json = element.get<JsonObject>();
  const std::string* const name = Common::FindJsonMember<std::string>(json, "name");
  const std::optional<s32> type = ReadInteger(json, "type");
  if (name && type)
    return ShaderSampler{AbstractTextureKind(u8(*type)), *name};

  LogError(LogType::Video, "Asset '{}' failed to parse sampler json, '{}' not found or wrong type",
           asset_id, name ? "type" : "name");
  return std::nullopt;
}

/// False without elements, and at the first that `read` refuses.
template <typename Item, typename Reader>
bool ReadEach(const std::string& asset_id, const picojson::array* elements, Reader read,
              std::vector<Item>* items)
{
  // A null array fails, while an empty one succeeds and adds nothing.
  if (!elements)
    return false;
  for (const picojson::value& element : *elements)
  {
    std::optional<Item> item = read(asset_id, element);
    if (!item)
      return false;
    items->push_back(std::move(*item));
  }
  return true;
}
}  // namespace

PropertyValue ShaderProperty::GetDefaultValue(std::string_view kind_name)
{
  return {FindPropertyKind(kind_name).value_or(PropertyKind::Int)};
}

void ShaderProperty::WriteUniformDeclaration(ShaderCode& out, const ShaderProperty& property)
{
  const PropertyKindInfo& info = GetPropertyKindInfo(property.default_value.kind);
  if (info.components == 1)
    out.Write("{} {};\n", info.scalar_type, property.code_name);
  else
    out.Write("{}{} {};\n", info.scalar_type, info.components, property.code_name);
  // A float3 named "tint" gives "float3 tint;" and "float tint_padding_4;", a float2 gets paddings
  // 3 and 4, and a kind of four components gets none.
  for (u32 component = info.components + 1; component <= 4; ++component)
    out.Write("{} {}_padding_{};\n", info.scalar_type, property.code_name, component);
}

// Defined here, where ShaderIncludeHandler is complete: the header only declares it, and the
// unique_ptr needs the full type to delete it.
ShaderData::ShaderData() = default;
ShaderData::~ShaderData() = default;

bool ShaderData::ParseJson(const std::string& asset_id, const JsonObject& json, ShaderData* data)
{
  return ReadEach(asset_id, RequireArray(asset_id, json, "properties"), ReadProperty,
                  &data->properties) &&
         ReadEach(asset_id, RequireArrayOfObjects(asset_id, json, "samplers"), ReadSampler,
                  &data->samplers);
}
}  // namespace VideoCommon
