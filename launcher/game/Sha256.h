#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "Common/Types.h"

namespace Launcher
{
/// SHA-256 as 64 lower-case hexadecimal digits.
std::string Sha256Hex(std::span<const u8> data);

/// The same of a file's contents; nothing when it can't be read whole. `on_read` is told the size
/// of each piece, 1 MiB at most, and returns false to stop.
std::optional<std::string> HashFileSha256(const std::filesystem::path& file,
                                          const std::function<bool(u64 size)>& on_read = {});
}  // namespace Launcher
