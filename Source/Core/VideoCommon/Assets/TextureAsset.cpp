/*
 * Reads a texture's kind and sampler settings from JSON. Words are looked up in tables, and the
 * index of the match is cast to the enumeration or compared with a constant, so the order of a
 * table is part of its meaning. FromJson picks the kind and calls ReadSampler for two-dimensional
 * textures, which has ReadModes fill small arrays of modes that start out with the defaults.
 */
#include "VideoCommon/Assets/TextureAsset.h"

#include <array>
#include <span>
#include <string_view>

#include "VideoCommon/Assets/JsonFields.h"

namespace VideoCommon
{
namespace
{
// The words of the files, by the values that they stand for.
constexpr std::string_view KINDS[] = {"texture2darray", "texture2d", "texturecube"};
// "mirror" is at index 2 and so becomes WrapMode(2). Reordering the words would change what
// existing files mean.
constexpr std::string_view WRAP_MODES[] = {"clamp", "repeat", "mirror"};
constexpr std::string_view FILTERS[] = {"near", "linear"};

std::optional<u32> FindWord(std::span<const std::string_view> words, std::string_view word)
{
  const auto found = std::ranges::find(words, word);
  return found != words.end() ? std::optional(u32(found - words.begin())) : std::nullopt;
}

// One setting of a group: its key in the JSON, and a value that holds the default until a word
// replaces it.
struct Mode
{
  const char* key;
  u32 value;
};

/// An object that may be absent, but then must give one of the words for each of the modes.
bool ReadModes(const std::string& asset_id, const JsonObject& json, const std::string& group_key,
               std::span<const std::string_view> words, std::span<Mode> modes)
{
  // Success without touching the modes, which leaves the caller's defaults in place.
  if (!json.contains(group_key))
    return true;
  // The group is known to exist by now, so null means that it isn't an object.
  const JsonObject* const group = Common::FindJsonMember<JsonObject>(json, group_key);
  if (!group)
  {
    LogError(LogType::Video, "Asset '{}' failed to parse json, '{}' is not the right type",
             asset_id, group_key);
    return false;
  }

  for (Mode& mode : modes)
  {
    const std::optional<u32> value = FindWord(words, ReadWord(*group, mode.key));
    if (!value)
    {
      LogError(LogType::Video, "Asset '{}' failed to parse json, '{}[{}]' has an invalid value",
               asset_id, group_key, mode.key);
      return false;
    }
    mode.value = *value;
  }
  return true;
}
}  // namespace

bool TextureAssetData::FromJson(const std::string& asset_id, const JsonObject& json,
                                TextureAssetData* data)
{
  if (!RequirePropertyEntry(asset_id, json, "type"))
    return false;
  const std::string word = ReadWord(json, "type");
  const std::optional<u32> kind = FindWord(KINDS, word);
  if (!kind)
  {
    LogError(LogType::Video, "Asset '{}' failed to parse json, texture type '{}' an invalid option",
             asset_id, word);
    return false;
  }
  data->type = AbstractTextureKind(*kind);
  // Other kinds succeed here without a look at the sampler settings, and data->sampler stays as it
  // was.
  return data->type != AbstractTextureKind::Texture2D ||
         ReadSampler(asset_id, json, &data->sampler);
}

bool TextureAssetData::ReadSampler(const std::string& asset_id, const JsonObject& json,
                                   SamplerState* sampler)
{
  // LINEAR has to equal the index of "linear" in FILTERS, since it serves both as the default and
  // for the comparisons below.
  constexpr u32 CLAMP = u32(WrapMode::Clamp), LINEAR = 1;
  Mode wrap[] = {{"u", CLAMP}, {"v", CLAMP}};
  Mode filter[] = {{"min", LINEAR}, {"mag", LINEAR}, {"mipmap", LINEAR}};
  if (!ReadModes(asset_id, json, "wrap_mode", WRAP_MODES, wrap) ||
      !ReadModes(asset_id, json, "filter_mode", FILTERS, filter))
  {
    return false;
  }

  *sampler = RenderState::GetLinearSamplerState();
  // Reached only when both groups were read, so a failure leaves the caller's sampler unchanged.
  // Fields not set here keep the values of the linear state.
  sampler->wrap_u = WrapMode(wrap[0].value);
  sampler->wrap_v = WrapMode(wrap[1].value);
  sampler->min_linear = filter[0].value == LINEAR;
  sampler->mag_linear = filter[1].value == LINEAR;
  sampler->mip_linear = filter[2].value == LINEAR;
  return true;
}
}  // namespace VideoCommon
