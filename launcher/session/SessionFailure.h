#pragma once

#include <filesystem>
#include <string>

#include "launcher/session/RunnerArguments.h"

namespace Launcher
{
/// What the runner's exit code means for the player and what to do next; ends with the log's path.
/// Empty for 0.
std::string DescribeSessionFailure(SessionMode mode, int exit_code,
                                   const std::filesystem::path& log);
}  // namespace Launcher
