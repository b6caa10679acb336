/*
 * Checks which disc images a search of several folders reports, and in which order the places for
 * an extracted game are tried. Both tests build files in a temporary folder and compare the
 * returned paths. The second one changes that folder step by step, so its lines depend on their
 * order.
 */
#include "launcher/game/FindGames.h"

#include <gtest/gtest.h>

#include "FileTree.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "TemporaryFolder.h"
#include "launcher/game/DefaultGame.h"

using namespace Launcher;
namespace fs = std::filesystem;

TEST(FindGames, ListsTheImagesOfOurGame)
{
  const TemporaryFolder folder;
  TestDisc disc = MakeSampleDisc();
  // The four files get the same image, but two are expected: the file name's ending decides, in
  // either case, and subfolders are not searched.
  for (const char* name : {"b/game.ISO", "b/game.bin", "b/game.wia", "b/deeper/game.iso"})
  {
    folder.Write(name, "");
    WriteWholeFile(folder / name, disc.Build());
  }
  disc.id = "ABCD01";
  WriteWholeFile(folder / "b/other.iso", disc.Build());
  folder.Write("b/broken.rvz", "RVZ\1");
  fs::create_directory_symlink(folder / "b", folder / "c");

  // The first folder doesn't exist and the third is a link to the second, so each image must come
  // up once, under the folder listed first.
  const std::vector<fs::path> folders{folder / "a", folder / "b", folder / "c"};
  const std::vector<DiscImage> images = FindDiscImages(folders);
  ASSERT_EQ(images.size(), 2u);
  EXPECT_EQ(images[0].path, folder / "b/game.ISO");
  EXPECT_EQ(images[0].disc_id, "GXQE01");
  EXPECT_EQ(images[1].path, folder / "b/game.wia");
}

TEST(FindGames, StartsWithTheGameThatWasChosen)
{
  const TemporaryFolder folder;
  const auto find = [&] { return FindExtractedGame(folder / "user", folder / "launcher"); };
  EXPECT_EQ(find(), "");
  fs::create_directories(folder / "launcher/GXQE01");
  EXPECT_EQ(find(), folder / "launcher/GXQE01");
  fs::create_directories(folder / "user/games/GXQP01");
  EXPECT_EQ(find(), folder / "user/games/GXQP01");
  ASSERT_TRUE(SaveDefaultGame(folder / "user", folder / "chosen"));
  EXPECT_EQ(find(), folder / "user/games/GXQP01") << "its disk may be away";
  fs::create_directories(folder / "chosen");
  EXPECT_EQ(find(), folder / "chosen");
  fs::remove_all(folder / "chosen");
  fs::remove_all(folder / "user/games");
  fs::remove_all(folder / "launcher");
  EXPECT_EQ(find(), folder / "chosen") << "so that the player learns what is missing";
}
