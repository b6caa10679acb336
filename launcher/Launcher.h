#pragma once

namespace Launcher
{
/// The whole program but for the handler of what it throws. Returns the exit code.
int RunLauncher(int argc, const char* const* argv);
}  // namespace Launcher
