#pragma once

#include <filesystem>
#include <functional>

namespace Launcher
{
/// Whether `inner` is `outer` or lies in it. Both canonical.
bool IsSameOrInside(const std::filesystem::path& inner, const std::filesystem::path& outer);

/// Shows `visit` every entry below a folder, at any depth, until it returns false. An error ends
/// the walk; a folder without access is skipped.
///
/// Links to folders are followed, since mods are linked into place. But each real folder is entered
/// once, and no link is followed to a folder that holds the link or the start of the walk:
/// otherwise a mod with a link to "/" in it would make us walk the whole disk.
void WalkFolder(const std::filesystem::path& folder,
                const std::function<bool(const std::filesystem::directory_entry& entry)>& visit);
}  // namespace Launcher
