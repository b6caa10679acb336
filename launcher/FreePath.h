#pragma once

#include <filesystem>
#include <string>

namespace Launcher
{
/// `folder`/`name`, or with " (2)", " (3)" and so on added, at which nothing stands yet.
std::filesystem::path MakeUniqueLinkPath(const std::filesystem::path& folder,
                                         const std::string& name);
}  // namespace Launcher
