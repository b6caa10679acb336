#pragma once

#include <filesystem>

namespace Launcher
{
/// `--extract`: extracts the game without a window, tells its progress on the standard output and
/// an error on the error stream. Returns the exit code.
int RunExtractCommand(const std::filesystem::path& image,
                      const std::filesystem::path& user_directory);
}  // namespace Launcher
