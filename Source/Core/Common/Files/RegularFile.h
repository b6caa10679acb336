#pragma once

#include <optional>
#include <string>

#include "Common/Files/StdioFile.h"
#include "Common/Types.h"

// For files that come from strangers: a pipe would never answer, and a device never end.
namespace FileUtil
{
/// More than any text that a person or a tool has written in earnest.
constexpr u64 MAX_TEXT_FILE_SIZE = 64 << 20;

/// For reading. Not open when the path, links followed, leads to anything else.
StdioFile OpenRegularFile(const std::string& path);
/// Nothing when it can't be read whole, or is larger than `max_size`.
std::optional<std::string> ReadRegularFile(const std::string& path, u64 max_size);
/// Without the byte-order mark with which some editors begin a UTF-8 file: no compiler or parser of
/// ours takes it for a blank.
std::optional<std::string> ReadTextFile(const std::string& path, u64 max_size = MAX_TEXT_FILE_SIZE);
}  // namespace FileUtil
