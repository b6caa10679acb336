/*
 * Reads the arguments once from left to right, later options overwriting earlier ones, and then
 * settles the user directory, which gets a default if none was given.
 */
#include "launcher/CommandLine.h"

#include <string_view>

#include "Common/Files/UserPaths.h"

namespace Launcher
{
std::optional<CommandLine> ParseCommandLine(int argc, const char* const* argv)
{
  CommandLine result;
  for (int i = 1; i < argc; ++i)
  {
    const std::string_view option = argv[i];
    if (option == "--user-dir" || option == "--extract")
    {
      // Whatever follows counts as the value, so "--user-dir --help" names a folder called --help.
      if (i + 1 == argc || *argv[i + 1] == '\0')
        return std::nullopt;
      (option == "--extract" ? result.extract_image : result.user_directory) = argv[++i];
    }
    else if (option == "--x11" || option == "-X11" || option == "--wayland")
    {
      // Each option sets both flags, so they are never true together: "--x11 --wayland" leaves
      // only wayland.
      result.wayland = option == "--wayland";
      result.x11 = !result.wayland;
    }
    else if (option == "--confirm-exit")
      result.confirm_exit = true;
    else if (option == "--online")
      result.online = true;
    else if (option == "--help")
      result.help = true;
  }
  if (result.user_directory.empty())
    result.user_directory = FileUtil::FindUserDataFolder() + "/tovrax-morvin";
  // The runner gets it too, and may start elsewhere.
  result.user_directory = std::filesystem::absolute(result.user_directory).lexically_normal();
  return result;
}
}  // namespace Launcher
