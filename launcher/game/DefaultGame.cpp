/*
 * Keeps the chosen game folder as one line of text in the user directory.
 */
#include "launcher/game/DefaultGame.h"

#include "Common/Files/FileUtil.h"
#include "launcher/Failure.h"
#include "launcher/UserFile.h"

namespace Launcher
{
namespace
{
std::filesystem::path GetDefaultGamePath(const std::filesystem::path& user_directory)
{
  return user_directory / "default-game.txt";
}
}  // namespace

std::filesystem::path LoadDefaultGame(const std::filesystem::path& user_directory)
{
  std::string text;
  FileUtil::LoadFileContents(GetDefaultGamePath(user_directory), &text);
  // Text without a line end is taken whole, and empty text gives an empty path.
  return text.substr(0, text.find('\n'));
}

bool SaveDefaultGame(const std::filesystem::path& user_directory,
                     const std::filesystem::path& game_folder, std::string* error)
{
  std::error_code failure;
  // Made absolute, so that a later start from another working directory finds the same folder.
  const std::filesystem::path folder = std::filesystem::absolute(game_folder, failure);
  if (!failure && WriteUserFile(GetDefaultGamePath(user_directory), folder.string() + "\n"))
    return true;
  return Fail(error, "can't save default-game.txt");
}
}  // namespace Launcher
