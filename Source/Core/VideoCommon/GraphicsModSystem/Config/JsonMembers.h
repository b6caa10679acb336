#pragma once

#include <string>

#include <picojson.h>

/// The value of `key` if it has that type, else null.
template <typename Type>
const Type* FindJsonMember(const picojson::object& object, const std::string& key)
{
  const auto member = object.find(key);
  return member != object.end() && member->second.is<Type>() ? &member->second.get<Type>()
                                                             : nullptr;
}

/// False when `key` is there and is no string. Without it `text` stays as it is.
inline bool ReadOptionalString(const picojson::object& object, const std::string& key,
                               std::string* text)
{
  const std::string* const value = FindJsonMember<std::string>(object, key);
  if (value)
    *text = *value;
  return value || !object.contains(key);
}
