#include <cstdio>
#include <exception>

#include "Common/Version.h"
#include "launcher/CommandLine.h"
#include "launcher/game/ExtractCommand.h"

int main(int argc, char** argv)
try
{
  const auto command_line = Launcher::ParseCommandLine(argc, argv);
  if (!command_line)
  {
    std::fprintf(stderr, "%s\n", Launcher::CommandLine::USAGE);
    return 1;
  }
  if (command_line->help)
    std::puts(Launcher::CommandLine::USAGE);
  else if (!command_line->extract_image.empty())
    return Launcher::RunExtractCommand(command_line->extract_image, command_line->user_directory);
  else
    std::puts(Common::GetBuildVersionString().c_str());
}
catch (const std::exception& error)
{
  std::fprintf(stderr, "fatal launcher error: %s\n", error.what());
  return 1;
}
