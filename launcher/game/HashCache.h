#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "Common/Types.h"

namespace Launcher
{
/// Told now and then how many bytes of long work are done; returns false to stop it. It is called
/// on the thread that works.
using ByteProgress = std::function<bool(u64 done, u64 total)>;

/// The fingerprint of all files below `folder`: paths, sizes and contents.
///
/// It is kept in the file `.NAME.sha256-cache` beside the folder NAME. While no file's path, size
/// or time has changed, it comes from there and no file is read; otherwise every file is. Nothing
/// when a file can't be read or `progress` stopped the work.
std::optional<std::string> UpdateHashCache(const std::filesystem::path& folder,
                                           const ByteProgress& progress = {});
}  // namespace Launcher
