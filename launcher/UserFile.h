#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace Launcher
{
/// For a file that is going to be replaced. A missing one is no failure and leaves `contents` as it
/// is.
bool ReadUserFile(const std::filesystem::path& path, std::string* contents,
                  std::string* error = nullptr);

/// Replaces a file of the user directory whole and makes its folder first. On failure the old file
/// stays, and `error` says what can't be written. A file that can't be read is never replaced:
/// nobody knows what would be lost.
bool WriteUserFile(const std::filesystem::path& path, std::string_view contents,
                   std::string* error = nullptr);
}  // namespace Launcher
