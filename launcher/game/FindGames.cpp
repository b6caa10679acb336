/*
 * Looks for the game as disc images and as extracted folders. An image is opened to read its disc
 * ID, while for a folder it is enough to be there.
 */
#include "launcher/game/FindGames.h"

#include <algorithm>

#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "DiscIO/Volume.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/DiscIds.h"
#include "launcher/game/ExtractedGame.h"

namespace Launcher
{
namespace fs = std::filesystem;

std::vector<DiscImage> FindDiscImages(std::span<const fs::path> folders)
{
  const std::vector<std::string> extensions(std::begin(IMAGE_EXTENSIONS),
                                            std::end(IMAGE_EXTENSIONS));
  std::vector<DiscImage> images;
  for (const fs::path& folder : folders)
  {
    for (const fs::path path : Common::DoFileSearch({folder}, extensions, false))
    {
      std::error_code unreadable;
      // Two of the folders may lead to one file through links or other spellings, so the files are
      // compared instead of the paths. An image that is listed already isn't opened again.
      const bool is_listed =
          std::ranges::any_of(images, [&](const DiscImage& image)
                              { return fs::equivalent(image.path, path, unreadable); });
      std::string error;
      const auto volume = is_listed ? nullptr : DiscIO::OpenVolume(path, &error);
      if (volume && CheckDiscId(volume->GetGameID()).empty())
        images.push_back({path, volume->GetGameID()});
    }
  }
  return images;
}

fs::path FindExtractedGame(const fs::path& user_directory, const fs::path& launcher_folder)
{
  const fs::path default_game = LoadDefaultGame(user_directory);
  if (FileUtil::IsDirectory(default_game))
    return default_game;
  // The order decides when there are several: `games` comes before the launcher's folder, so
  // GXQP01 in `games` wins over GXQE01 beside the launcher.
  for (const fs::path& folder : {user_directory / "games", launcher_folder})
  {
    for (const std::string_view disc_id : ACCEPTED_DISC_IDS)
    {
      if (FileUtil::IsDirectory(folder / disc_id))
        return folder / disc_id;
    }
  }
  return default_game;  // its check tells the player what is wrong with it
}
}  // namespace Launcher
