#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace Common
{
/// Whether `inner` is `outer` or lies in it. Both canonical.
bool IsSameOrInside(const std::filesystem::path& inner, const std::filesystem::path& outer);

/// The rule for all who follow links to folders, since mods are linked into place: no link is
/// followed to a folder that holds the link or the `start` of the walk. Otherwise a mod with a link
/// to "/" in it would make us walk the whole disk. True for a `folder` that is no link.
bool MayEnterFolder(const std::filesystem::path& folder, const std::filesystem::path& start);

/// Shows `visit` every entry below a folder, at any depth, until it returns false. An error ends
/// the walk; a folder without access is skipped. Each real folder is entered once.
void WalkFolder(const std::filesystem::path& folder,
                const std::function<bool(const std::filesystem::directory_entry& entry)>& visit);

/// Files below `folders` whose names end in one of `extensions` (with their dots, in any case),
/// sorted and without duplicates. Directory links are followed; each real folder is visited once.
std::vector<std::string> DoFileSearch(const std::vector<std::string>& folders,
                                      const std::vector<std::string>& extensions, bool recursive);
}  // namespace Common
