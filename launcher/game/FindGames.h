#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
/// How the files of disc images are named, and the same for the player.
constexpr std::string_view IMAGE_EXTENSIONS[] = {".iso", ".rvz", ".wia", ".wbfs"};
constexpr char IMAGE_FORMATS[] = "ISO, RVZ, WIA or WBFS";

struct DiscImage
{
  std::filesystem::path path;
  std::string disc_id;
};

/// The images of our game that lie directly in one of the folders, each once.
std::vector<DiscImage> FindDiscImages(std::span<const std::filesystem::path> folders);

/// The folder of the extracted game to start with: the default game, or while that is gone, perhaps
/// with its disk, one that lies in the user's `games` or beside the launcher. Empty without any;
/// whether it is sound is for `ValidateExtractedGame` to say.
std::filesystem::path FindExtractedGame(const std::filesystem::path& user_directory,
                                        const std::filesystem::path& launcher_folder);
}  // namespace Launcher
