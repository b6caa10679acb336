#pragma once

#include <optional>
#include <string>

#include <picojson.h>

namespace Common
{
/// False when the file can't be read (`error` is left as it was) or isn't one JSON value of
/// at most 100 levels. Only regular files of at most 64 MiB are read.
bool ParseJsonFile(const std::string& path, picojson::value* value, std::string* error);

/// The value of `key` if it has that type, else null.
template <typename T>
const T* FindJsonMember(const picojson::object& object, const std::string& key)
{
  const auto member = object.find(key);
  return member != object.end() && member->second.is<T>() ? &member->second.get<T>() : nullptr;
}

/// The value of `key` if it is a string.
std::optional<std::string> ReadJsonString(const picojson::object& object, const std::string& key);
}  // namespace Common
