#pragma once

#include <filesystem>

namespace Launcher
{
constexpr int EXIT_LEAVE = 10;

/// Asks over the running game whether to leave it. Returns the program's exit code: `EXIT_LEAVE`,
/// or 0 to resume. Throws `std::runtime_error` when the system gives us no window.
int ConfirmExit(const std::filesystem::path& assets, bool online);
}  // namespace Launcher
