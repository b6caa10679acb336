/*
 * Runs the first-launch set-up in temporary folders and checks the files it leaves behind.
 * MakeSave builds a seed that the set-up accepts, and the tests pass it whole, altered or not at
 * all. After a success the user folder holds one save per region and a config.ini. After a failure
 * it must be empty, since a later run has to start over and finish.
 */
#include "launcher/settings/FirstLaunchSetup.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "Common/Files/FileUtil.h"
#include "FileTree.h"
#include "RefuseCall.h"
#include "TemporaryFolder.h"
#include "launcher/Interruptions.h"
#include "launcher/settings/FrontendSettings.h"

using namespace Launcher;

namespace
{
constexpr char AMERICAN_CARD[] = "GC/USA/Card A/8P-GXQE-tovrax.dat.gci";
constexpr char EUROPEAN_CARD[] = "GC/EUR/Card A/8P-GXQP-tovrax.dat.gci";

// A save is a 64-byte header followed by blocks of 8192 bytes. Bytes 56 and 57 give the number of
// blocks, high byte first: 4 here, so 64 + 4 * 8192 = 32832.
std::string MakeSave(std::size_t size = 32832)
{
  std::string save(size, 'x');
  save.replace(0, 6, "GXQE8P");
  save.replace(8, 11, "tovrax.dat", 11);
  save.replace(56, 2, "\0\4", 2);
  return save;
}
}  // namespace

TEST(FirstLaunchSetup, SeedsBothMemoryCardsAndWideSettings)
{
  const TemporaryFolder folder;
  const std::string save = MakeSave();
  const std::filesystem::path user = folder / "user";
  ASSERT_TRUE(RunFirstLaunchSetup(user, folder.Write("seed.gci", save)));

  EXPECT_TRUE(ReadWholeFile(user / AMERICAN_CARD) == save);
  EXPECT_TRUE(ReadWholeFile(user / EUROPEAN_CARD) == "GXQP" + save.substr(4));
  const FrontendSettings settings = LoadFrontendSettings(user, false);
  EXPECT_EQ(settings.resolution, "1920x1080");
  EXPECT_EQ(settings.aspect_ratio, "16:9");
}

TEST(FirstLaunchSetup, LeavesEverythingElseAlone)
{
  const TemporaryFolder folder;
  const std::string seed = folder.Write("seed.gci", MakeSave());
  std::filesystem::create_directories(folder / "user/Config");
  // A user folder that already has a Config folder counts as set up, and a missing seed leaves
  // nothing to do. Both are successes that write nothing.
  EXPECT_TRUE(RunFirstLaunchSetup(folder / "user", seed));
  EXPECT_TRUE(RunFirstLaunchSetup(folder / "other", folder / "no-seed"));
  EXPECT_EQ(ReadFileTree(folder.Path()).size(), 3u);  // the seed and what was there
}

TEST(FirstLaunchSetup, RefusesAnotherSave)
{
  const TemporaryFolder folder;
  std::string other_block_count = MakeSave();
  // 0, 4 becomes 4, 0, which reads as 1024 blocks and no longer fits the size.
  std::swap(other_block_count[56], other_block_count[57]);
  for (const std::string& save : {other_block_count, MakeSave(32833), MakeSave(63)})
  {
    std::string error;
    EXPECT_FALSE(RunFirstLaunchSetup(folder / "user", folder.Write("seed.gci", save), &error));
    EXPECT_EQ(error, "Invalid GXQE01 widescreen save template");
    EXPECT_FALSE(FileUtil::Exists(folder / "user"));
  }
}

// What is left of a failed set-up must not look like a finished one.
TEST(FirstLaunchSetup, CanBeTriedAgain)
{
  const TemporaryFolder folder;
  const std::string seed = folder.Write("seed.gci", MakeSave());
  const std::filesystem::path user = folder / "user";
  std::string error;
  {
    const FullDisk full_disk(4096);
    EXPECT_FALSE(RunFirstLaunchSetup(user, seed, &error));
  }
  EXPECT_EQ(error, "can't write " + (user / AMERICAN_CARD).string());
  EXPECT_TRUE(ReadFileTree(user).empty());

  // Nor does it count while a power cut could take the cards back.
  const auto set_up = [&]
  {
    RefuseCall(SYS_fsync, EIO);
    RunFirstLaunchSetup(user, seed, &error);
    // This runs in the child process of EXPECT_EXIT, so the error text has to travel to the parent
    // through stderr.
    std::fputs(error.c_str(), stderr);
    _exit(0);
  };
  EXPECT_EXIT(set_up(), testing::ExitedWithCode(0), "can't write .*gci");
  EXPECT_TRUE(ReadFileTree(user).empty());

  folder.Write("user/GC.morvin-tmp/EUR", "no folder can be made here");
  EXPECT_FALSE(RunFirstLaunchSetup(user, seed, &error));
  EXPECT_TRUE(ReadFileTree(user).empty());

  for (int i = 0; i < 20; ++i)
  {
    std::filesystem::remove_all(user);
    // The kill comes 0 to 5700 microseconds after the start, in steps of 300, to cut the work off
    // at different points.
    RunAndKill(std::chrono::microseconds(300 * i), [&] { RunFirstLaunchSetup(user, seed); });
    ASSERT_TRUE(RunFirstLaunchSetup(user, seed, &error)) << error;
    ASSERT_EQ(ReadWholeFile(user / AMERICAN_CARD).size(), 32832u);
    ASSERT_EQ(ReadWholeFile(user / EUROPEAN_CARD).size(), 32832u);
    ASSERT_EQ(LoadFrontendSettings(user, true).error, "");
  }
}
