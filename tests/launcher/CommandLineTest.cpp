/*
 * Checks how arguments and environment variables become launcher options. Each case goes through a
 * helper that supplies the program's name, and an empty result stands for a refused command line.
 */
#include "launcher/CommandLine.h"

#include <gtest/gtest.h>

#include <vector>

using Launcher::CommandLine;

static std::optional<CommandLine> Parse(std::vector<const char*> arguments)
{
  arguments.insert(arguments.begin(), "launcher");
  return Launcher::ParseCommandLine(int(arguments.size()), arguments.data());
}

TEST(CommandLine, ChoosesTheUserDirectory)
{
  setenv("HOME", "/home/racer", 1);
  unsetenv("XDG_DATA_HOME");
  EXPECT_EQ(Parse({})->user_directory, "/home/racer/.local/share/tovrax-morvin");
  // A relative path is passed over in favour of the one under HOME.
  setenv("XDG_DATA_HOME", "relative", 1);
  EXPECT_EQ(Parse({})->user_directory, "/home/racer/.local/share/tovrax-morvin");
  setenv("XDG_DATA_HOME", "/data", 1);
  EXPECT_EQ(Parse({})->user_directory, "/data/tovrax-morvin");
  // The last of repeated options wins, and its path is made absolute and normalized.
  EXPECT_EQ(Parse({"--user-dir", "a", "--user-dir", "b/../c"})->user_directory,
            std::filesystem::current_path() / "c");
}

TEST(CommandLine, TakesTheLastChoiceAndIgnoresTheUnknown)
{
  const auto line = Parse({"--what", "-X11", "--extract", "disc.iso", "--wayland", "--online"});
  EXPECT_EQ(line->extract_image, "disc.iso");
  EXPECT_TRUE(line->wayland && !line->x11 && line->online && !line->confirm_exit && !line->help);
  // An option without its value, or with an empty directory, is refused, unlike an unknown option.
  EXPECT_FALSE(Parse({"--extract"}));
  EXPECT_FALSE(Parse({"--user-dir", ""}));
}
