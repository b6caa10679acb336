/*
 * Parses JSON files and picks strings out of objects, reporting failure by return value.
 */
#include "Common/Json.h"

#include <exception>

#include "Common/FileUtil.h"

namespace Common
{
bool ParseJsonFile(const std::string& path, picojson::value* value, std::string* error)
{
  std::string contents;
  // On this path the error text stays as the caller left it.
  if (!FileUtil::LoadFileContents(path, &contents))
    return false;
  try
  {
    *error = picojson::parse(*value, contents);
  }
  catch (const std::exception&)
  {
    // The parser throws where a number doesn't fit a double.
    *error = "number out of range";
  }
  // The parser returns an empty text on success.
  return error->empty();
}

std::optional<std::string> ReadJsonString(const picojson::object& object, const std::string& key)
{
  const auto it = object.find(key);
  // A value of another type counts as missing.
  if (it == object.end() || !it->second.is<std::string>())
    return std::nullopt;
  return it->second.get<std::string>();
}
}  // namespace Common
