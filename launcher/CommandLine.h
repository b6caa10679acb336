#pragma once

#include <filesystem>
#include <optional>

namespace Launcher
{
struct CommandLine
{
  static constexpr const char* USAGE =
      "usage: launcher [--user-dir path] [--wayland | --x11] [--extract image]";

  std::filesystem::path user_directory;  // absolute, whether chosen or not
  std::filesystem::path extract_image;   // empty: open the window
  bool x11 = false;
  bool wayland = false;
  bool confirm_exit = false;
  bool online = false;
  bool help = false;
};

/// Nothing when an option lacks its value. Of repeated options the last one counts, and unknown
/// ones are ignored.
std::optional<CommandLine> ParseCommandLine(int argc, const char* const* argv);
}  // namespace Launcher
