/*
 * Parses a material's JSON into `MaterialData` and writes its properties out as uniforms.
 * `ParseJson` first reads the required properties and asset ids, then the optional render state,
 * then the required texture list, and stops at the first failure with `data` partly filled. Render
 * state is driven by tables that tie each JSON key to its bits in a state word. Property values
 * are left to `ReadPropertyValue`, whose components `WriteUniform` later copies as they are.
 */
#include "VideoCommon/Assets/MaterialAsset.h"

#include <cstring>
#include <span>

#include "VideoCommon/Assets/JsonFields.h"

namespace VideoCommon
{
namespace
{
/// A key of the file, and the bits that it fills in a word of render state.
struct StateField
{
  // The member pointer serves only to deduce `Field`, which knows its bits at compile time.
  // `State` is not kept, so a table must list fields of one state type only.
  template <typename Field, typename State>
  constexpr StateField(const char* key_, Field State::*)
      : key(key_), first_bit(Field::FIRST_BIT), mask(Field::MASK)
  {
  }

  const char* key;
  u32 first_bit;
  u32 mask;
};

constexpr StateField DEPTH_FIELDS[] = {
    {"test_enable", &DepthState::test_enabled},
    {"update_enable", &DepthState::write_enabled},
    {"func", &DepthState::compare_function},
};

constexpr StateField BLENDING_FIELDS[] = {
    {"blend_enable", &BlendingState::blend_enabled},
    {"logic_op_enable", &BlendingState::logic_op_enabled},
    {"color_update", &BlendingState::color_write},
    {"alpha_update", &BlendingState::alpha_write},
    {"subtract", &BlendingState::color_subtract},
    {"subtract_alpha", &BlendingState::alpha_subtract},
    {"use_dual_src", &BlendingState::dual_source},
    {"dst_factor", &BlendingState::color_dst_factor},
    {"src_factor", &BlendingState::color_src_factor},
    {"dst_factor_alpha", &BlendingState::alpha_dst_factor},
    {"src_factor_alpha", &BlendingState::alpha_src_factor},
    {"logic_mode", &BlendingState::logic_op},
};

template <typename State>
std::optional<State> ReadState(const JsonObject& json, const std::string& key,
                               std::span<const StateField> fields)
{
  // Without the object the pipeline's state stays. An object that names only "func" still replaces
  // the whole state, and its other fields are as in a fresh `State`.
  const JsonObject* const object = Common::FindJsonMember<JsonObject>(json, key);
  if (!object)
    return std::nullopt;
  State state;
  for (const StateField& field : fields)
  {
    // Flags are read as numbers too, 1 or 0. A missing key counts as 0.
    const u32 value = u32(ReadInteger(*object, field.key).value_or(0));
    // The mask is in place, not shifted down. For a field with first bit 4 and mask 0x70, 3
    // becomes 0x30, and 9 becomes 0x90 and is cut to 0x10, so a value too large cannot spill into
    // its neighbours.
    state.hex |= (value << field.first_bit) & field.mask;
  }
  return state;
}

std::optional<PropertyValue> ReadProperty(const std::string& asset_id,
                                          const picojson::value& element)
{
  if (!element.is<JsonObject>())
  {
    LogError(LogType::Video,
             "Asset '{}' failed to parse the json, value is not the right json type", asset_id);
    return std::nullopt;
  }
  const JsonObject& json = element.get<JsonObject>();
  if (!Common::FindJsonMember<std::string>(json, "type"))
  {
    LogError(LogType::Video, "Asset '{}' failed to parse the json, value entry 'type' {}", asset_id,
             json.contains("type") ? "is not the right json type" : "not found");
    return std::nullopt;
  }

  const picojson::value* const value = FindValue(json, "value");
  // A property without a value still yields an entry. Leaving it out would shift the later ones
  // onto the wrong shader properties.
  if (!value)
    return PropertyValue{};
  // `Bool` is the last kind allowed here, which rules out "rgb" and "rgba", as they come after it.
  return ReadPropertyValue({asset_id, "material has attribute", PropertyKind::Bool},
                           ReadWord(json, "type"), *value);
}

bool ReadProperties(const std::string& asset_id, const JsonObject& json, MaterialData* data)
{
  const picojson::array* const elements = RequireArray(asset_id, json, "properties");
  if (!elements)
    return false;
  for (const picojson::value& element : *elements)
  {
    const std::optional<PropertyValue> value = ReadProperty(asset_id, element);
    if (!value)
      return false;
    data->properties.push_back({*value});
  }
  return true;
}

bool ReadAssetId(const std::string& asset_id, const JsonObject& json, const std::string& key,
                 std::string* named_id)
{
  const std::string* const text = Common::FindJsonMember<std::string>(json, key);
  // The key must be there, but its text may be empty, as it is for a material with no next one.
  if (!text)
  {
    LogError(LogType::Video, "Asset '{}' failed to parse json, '{}' not found or wrong type",
             asset_id, key);
    return false;
  }
  *named_id = *text;
  return true;
}

MaterialTexture ReadTexture(const JsonObject& json)
{
  // Another word, or none, means `Asset`. `ReadWord` lowers the case, so "Texture_Hash" matches as
  // well.
  const bool is_by_hash = ReadWord(json, "sampler_origin") == "texture_hash";
  return {
      .asset = Common::ReadJsonString(json, "asset").value_or(""),
      .sampler_origin = is_by_hash ? SamplerOrigin::TextureHash : SamplerOrigin::Asset,
      .texture_hash = Common::ReadJsonString(json, "texture_hash").value_or(""),
  };
}
}  // namespace

void MaterialProperty::WriteUniform(u8*& cursor, const MaterialProperty& property)
{
  // The components already hold the final bits of ints or floats, so nothing is converted. The
  // buffer must have room for a whole slot, even for a single number.
  std::memcpy(cursor, property.value.components.data(), UniformSize(property));
  cursor += UniformSize(property);
}

bool MaterialData::ParseJson(const std::string& asset_id, const JsonObject& json,
                             MaterialData* data)
{
  if (!ReadProperties(asset_id, json, data) ||
      !ReadAssetId(asset_id, json, "shader_asset", &data->shader_asset) ||
      !ReadAssetId(asset_id, json, "next_material_asset", &data->next_material_asset))
  {
    return false;
  }
  data->cull_mode = ReadInteger(json, "cull_mode");
  data->depth_state = ReadState<DepthState>(json, "depth_state", DEPTH_FIELDS);
  data->blending_state = ReadState<BlendingState>(json, "blending_state", BLENDING_FIELDS);

  // The key is required, but an empty array passes.
  const picojson::array* const textures = RequireArrayOfObjects(asset_id, json, "textures");
  if (!textures)
    return false;
  for (const picojson::value& texture : *textures)
    data->textures.push_back(ReadTexture(texture.get<JsonObject>()));
  return true;
}
}  // namespace VideoCommon
