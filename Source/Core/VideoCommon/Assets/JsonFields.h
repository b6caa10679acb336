#pragma once

#include <algorithm>
#include <optional>
#include <string>

#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "Common/Text.h"
#include "Common/Types.h"
#include "VideoCommon/Assets/JsonObject.h"

// What the readers of the JSON files of mods share. For source files: it brings the whole parser.
namespace VideoCommon
{
/// Null when there is no such key.
inline const picojson::value* FindValue(const JsonObject& json, const std::string& key)
{
  const auto found = json.find(key);
  return found != json.end() ? &found->second : nullptr;
}

/// False when `key` is there and is no string. Without it `text` stays as it is.
inline bool ReadOptionalString(const JsonObject& json, const std::string& key, std::string* text)
{
  const std::string* const value = Common::FindJsonMember<std::string>(json, key);
  if (value)
    *text = *value;
  return value || !json.contains(key);
}

inline std::optional<s32> ReadInteger(const JsonObject& json, const std::string& key)
{
  const double* const number = Common::FindJsonMember<double>(json, key);
  return number ? std::optional(Common::SaturatingCast<s32>(*number)) : std::nullopt;
}

/// In lower case; empty when it is no string.
inline std::string ReadWord(const JsonObject& json, const std::string& key)
{
  std::string word = Common::ReadJsonString(json, key).value_or("");
  Common::ToLowerInPlace(&word);
  return word;
}

template <typename T>
bool AreAll(const picojson::array& values)
{
  return std::ranges::all_of(values, [](const picojson::value& value) { return value.is<T>(); });
}

// Each of the rest logs why when it gives null.

inline const picojson::array* RequireArray(const std::string& asset_id, const JsonObject& json,
                                           const std::string& key)
{
  const auto* const array = Common::FindJsonMember<picojson::array>(json, key);
  if (!json.contains(key))
    LogError(LogType::Video, "Asset '{}' failed to parse json, '{}' not found", asset_id, key);
  else if (!array)
    LogError(LogType::Video, "Asset '{}' failed to parse json, '{}' is not the right json type",
             asset_id, key);
  return array;
}

inline const picojson::array* RequireArrayOfObjects(const std::string& asset_id,
                                                    const JsonObject& json, const std::string& key)
{
  const picojson::array* const array = RequireArray(asset_id, json, key);
  if (!array || AreAll<JsonObject>(*array))
    return array;
  LogError(LogType::Video, "Asset '{}' failed to parse json, '{}' must contain objects", asset_id,
           key);
  return nullptr;
}

inline const std::string* RequirePropertyEntry(const std::string& asset_id, const JsonObject& json,
                                               const std::string& key)
{
  const auto* const text = Common::FindJsonMember<std::string>(json, key);
  if (!text)
  {
    LogError(LogType::Video, "Asset '{}' failed to parse json, property entry '{}' {}", asset_id,
             key, json.contains(key) ? "is not the right json type" : "not found");
  }
  return text;
}
}  // namespace VideoCommon
