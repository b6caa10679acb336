#pragma once

#include <filesystem>
#include <string>

namespace Launcher
{
/// Gives a fresh user directory memory cards of both regions with a widescreen save, and first
/// settings that match it. True as well when the directory isn't fresh or there is no template. A
/// set-up that fails takes back what it made, so that the next start tries again.
bool RunFirstLaunchSetup(const std::filesystem::path& user_directory,
                         const std::filesystem::path& save_template, std::string* error = nullptr);
}  // namespace Launcher
