#pragma once

#include <optional>
#include <string>

#include <picojson.h>

#include "Common/Files/RegularFile.h"
#include "Common/Types.h"

namespace Common
{
/// For what comes with a mod. None needs a tenth of it, and in memory a file may grow a
/// hundredfold.
constexpr u64 MAX_MOD_JSON_SIZE = 1 << 20;

/// False when the file can't be read (`error` is left as it was), is larger than `max_size` or
/// isn't one JSON value of at most 100 levels. Only regular files are read.
bool ParseJsonFile(const std::string& path, picojson::value* value, std::string* error,
                   u64 max_size = FileUtil::MAX_TEXT_FILE_SIZE);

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
