/*
 * Reads whole files, but only regular ones: each reader goes through `OpenRegularFile`, which asks
 * for the file's type before opening it, as opening a pipe could already block.
 */
#include "Common/Files/RegularFile.h"

#include <filesystem>

namespace FileUtil
{
StdioFile OpenRegularFile(const std::string& path)
{
  std::error_code error;
  return std::filesystem::is_regular_file(path, error) ? StdioFile(path, "rb") : StdioFile();
}

std::optional<std::string> ReadRegularFile(const std::string& path, u64 max_size)
{
  StdioFile file = OpenRegularFile(path);
  const u64 size = file.GetSize();
  if (!file.IsOpen() || size > max_size)
    return std::nullopt;
  std::string contents(size, '\0');
  // An empty file passes with a read of 0 bytes and gives an empty string, not nothing.
  if (!file.ReadBytes(contents.data(), contents.size()))
    return std::nullopt;
  return contents;
}

std::optional<std::string> ReadTextFile(const std::string& path, u64 max_size)
{
  constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
  std::optional<std::string> text = ReadRegularFile(path, max_size);
  if (text && text->starts_with(BYTE_ORDER_MARK))
    text->erase(0, BYTE_ORDER_MARK.size());
  return text;
}
}  // namespace FileUtil
