#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace Launcher
{
/// Replaces a file of the user directory whole and makes its folder first. On failure the old file
/// stays, and `error` says what can't be written.
bool WriteUserFile(const std::filesystem::path& path, std::string_view contents,
                   std::string* error = nullptr);
}  // namespace Launcher
