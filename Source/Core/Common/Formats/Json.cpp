/*
 * Reads a JSON file in three steps, each of which can end the attempt: load the text within a size
 * limit, count its bracket depth, parse it.
 */
#include "Common/Formats/Json.h"

#include <exception>

#include <fmt/format.h>

namespace Common
{
namespace
{
constexpr int MAX_LEVELS = 100;

/// The parser recurses for each level, and limits only those of arrays.
bool IsNestedTooDeeply(std::string_view text)
{
  int level = 0;
  bool in_string = false;
  for (std::size_t i = 0; i < text.size() && level <= MAX_LEVELS; ++i)
  {
    const char c = text[i];
    // Brackets inside strings don't count. A backslash there skips the character after it, so an
    // escaped quote doesn't end the string.
    if (c == '"')
      in_string = !in_string;
    else if (in_string)
      i += c == '\\';
    else
      level += (c == '[' || c == '{') - (c == ']' || c == '}');
  }
  return level > MAX_LEVELS;
}
}  // namespace

bool ParseJsonFile(const std::string& path, picojson::value* value, std::string* error,
                   u64 max_size)
{
  const std::optional<std::string> contents = FileUtil::ReadTextFile(path, max_size);
  if (!contents)
  {
    // Opened again only to tell an oversized file from an unreadable one.
    if (FileUtil::OpenRegularFile(path).GetSize() > max_size)
      *error = fmt::format("larger than {} MiB", max_size >> 20);
    return false;
  }
  if (IsNestedTooDeeply(*contents))
  {
    *error = "nested too deeply";
    return false;
  }
  try
  {
    *error = picojson::parse(*value, *contents);
  }
  catch (const std::exception&)
  {
    // The parser throws where a number doesn't fit a double.
    *error = "number out of range";
  }
  // picojson returns an empty message on success, which also clears whatever the caller had in
  // `error`.
  return error->empty();
}

std::optional<std::string> ReadJsonString(const picojson::object& object, const std::string& key)
{
  const std::string* const text = FindJsonMember<std::string>(object, key);
  return text ? std::optional(*text) : std::nullopt;
}
}  // namespace Common
