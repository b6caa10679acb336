/*
 * Exercises file search, the lookup of mod folders, file replacement, user paths and the stdio
 * wrapper on real files of a Linux system. Tests make their files in temporary folders. Failures
 * that ordinary files don't give are brought about through the kernel: a limit on file size, a
 * refused system call, or a device that is full.
 */
#include <csignal>
#include <filesystem>

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Files/ModFolders.h"
#include "Common/Files/StdioFile.h"
#include "Common/Files/UserPaths.h"
#include "RefuseCall.h"
#include "TemporaryFolder.h"

namespace fs = std::filesystem;
using testing::ElementsAre;

// Returns the placeholder when loading fails, which relies on LoadFileContents leaving the string
// alone in that case.
static std::string Load(const std::string& path)
{
  std::string contents = "(can't be read)";
  FileUtil::LoadFileContents(path, &contents);
  return contents;
}

TEST(FileSearch, FollowsLinksAndVisitsEachFolderOnce)
{
  const TemporaryFolder folder, elsewhere;
  folder.Write("b.txt", "");
  folder.Write("a/A.TXT", "");
  folder.Write("a/other.png", "");
  elsewhere.Write("linked/c.txt", "");
  elsewhere.Write("file", "");
  fs::create_directory_symlink(elsewhere / "linked", folder / "0-link");
  fs::create_directory_symlink(elsewhere / "linked", folder / "a/1-again");
  fs::create_directory_symlink(folder.Path(), elsewhere / "linked/cycle");
  fs::create_directory_symlink(folder / "a", folder / "0-short-cut");
  fs::create_directory_symlink(elsewhere.Path(), elsewhere / "linked/up");
  elsewhere.Write("beside-the-link.txt", "");
  fs::create_symlink(elsewhere / "file", folder / "z.txt");
  fs::create_symlink(elsewhere / "gone", folder / "broken.txt");

  const std::string root = folder.Path();
  // The repeated root and the missing folder add nothing. The folder "linked" can be reached by
  // two links and is reported under the first, 0-link, while "a" keeps its real path although
  // 0-short-cut sorts before it. The links cycle and up lead back to folders above them and are
  // not entered, so beside-the-link.txt is not found. A link without a target is left out, and
  // .TXT matches .txt.
  EXPECT_THAT(
      Common::DoFileSearch({root, root, folder / "missing"}, {".txt"}, true),
      ElementsAre(root + "/0-link/c.txt", root + "/a/A.TXT", root + "/b.txt", root + "/z.txt"));
  // Without recursion a link to a file still counts, and the slash at the end of the root is not
  // doubled in the results.
  EXPECT_THAT(Common::DoFileSearch({root + "/"}, {".txt", ".png"}, false),
              ElementsAre(root + "/b.txt", root + "/z.txt"));

  // A link to what holds the start of the search is not followed either.
  EXPECT_THAT(Common::DoFileSearch({root + "/a"}, {".txt"}, true),
              ElementsAre(root + "/a/1-again/c.txt", root + "/a/A.TXT"));
}

TEST(FindGameFolders, TakesThoseNamedAfterTheGameOrMarkedForIt)
{
  // Files to create, then the folders expected for GXQE01. A folder with the full name hides the
  // one with the first three letters, but a plain file of that name does not. Otherwise a folder
  // is taken when a .txt file named after the game lies in it at any depth, and it is listed once.
  // Marks directly in the root, names in lower case, other extensions and other regions don't
  // count.
  const std::pair<std::vector<const char*>, std::vector<const char*>> cases[] = {
      {{"GXQE01/a", "GXQ/a", "GXQP01/a"}, {"GXQE01"}},
      {{"GXQE01", "GXQ/a"}, {"GXQ"}},
      {{"One/GXQ.txt", "One/all.txt", "Two/ids/GXQE01.TXT", "all.txt"}, {"One", "Two"}},
      {{"One/gxqe01.txt", "Two/GXQE01.png", "Three/GXQP01.txt"}, {}},
  };
  for (const auto& [files, names] : cases)
  {
    const TemporaryFolder root;
    for (const char* file : files)
      root.Write(file, "");
    std::vector<std::string> expected;
    for (const char* name : names)
      expected.push_back(root / name);
    for (const std::string& text : {root / "", root.Path().string()})
      EXPECT_EQ(Common::FindGameFolders(text, "GXQE01"), expected);
    EXPECT_TRUE(Common::FindGameFolders(root.Path(), "").empty());
  }
}

TEST(ReplaceFile, KeepsLinksAndMode)
{
  const TemporaryFolder folder;
  const std::string file = folder.Write("real/file", "old");
  fs::permissions(file, fs::perms(0640));
  fs::create_symlink("real/file", folder / "link");
  fs::create_symlink("real/new", folder / "to-new");

  // The result is an error or nothing, so false means success. The contents go to the target of
  // the link: replacing the link itself would leave the real file old.
  EXPECT_FALSE(FileUtil::ReplaceFileContents(folder / "link", "new"));
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(Load(file), "new");
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));

  EXPECT_FALSE(FileUtil::ReplaceFileContents(folder / "to-new", "first"));
  EXPECT_EQ(Load(folder / "real/new"), "first");
  // The folder holds "file" and "new" and no leftover temporary file.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder / "real"), {}), 2);
}

// As on a drive where every file is root's.
TEST(ReplaceFile, WorksWhereNoModeCanBeSet)
{
  const TemporaryFolder folder;
  const std::string file = folder.Write("file", "old");
  // Runs in the child process of EXPECT_EXIT, so the refused call doesn't affect other tests. The
  // exit code carries the result out, 0 for success.
  const auto replace = [&]
  {
    RefuseCall(SYS_fchmod, EPERM);
    _exit(FileUtil::ReplaceFileContents(file, "new") ? 1 : 0);
  };
  EXPECT_EXIT(replace(), testing::ExitedWithCode(0), "");
  EXPECT_EQ(Load(file), "new");
}

TEST(ReplaceFile, AFullDiskLeavesTheOldFile)
{
  const TemporaryFolder folder;
  const std::string file = folder.Write("file", "old");

  // Writing past the limit raises this signal, which ends the process by default. When it is
  // ignored, the write fails with an error instead.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  // Files may now grow to 1000 bytes, and 2000 are written below. The hard limit is kept, so that
  // the old one can be restored.
  const rlimit limit{1000, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  const auto failure = FileUtil::ReplaceFileContents(file, std::string(2000, 'x'));
  const bool stored = FileUtil::StoreFileContents(folder / "other", std::string(2000, 'x'));
  // The limit holds for the whole process, so it is lifted before a failed assertion can leave the
  // test.
  setrlimit(RLIMIT_FSIZE, &old_limit);

  ASSERT_TRUE(failure);
  EXPECT_EQ(failure->step, FileUtil::ReplaceError::Step::Write);
  EXPECT_EQ(failure->error, std::errc::file_too_large);
  EXPECT_FALSE(stored);
  EXPECT_EQ(Load(file), "old");
  EXPECT_FALSE(FileUtil::Exists(file + ".tmp"));
}

TEST(ReplaceFile, LeavesFoldersAndDevicesAlone)
{
  const TemporaryFolder folder;
  for (const std::string& path : {folder.Path().string(), std::string("/dev/null")})
  {
    const auto failure = FileUtil::ReplaceFileContents(path, "x");
    ASSERT_TRUE(failure) << path;
    EXPECT_EQ(failure->step, FileUtil::ReplaceError::Step::Rename);
  }
  // With enough rights, a rename would have put a plain file in the place of the device.
  EXPECT_TRUE(fs::is_character_file("/dev/null"));
}

TEST(FileUtil, MakesAndDeletes)
{
  const TemporaryFolder folder;
  const std::string kept = folder.Write("kept/file", "");
  EXPECT_TRUE(FileUtil::CreateDir(folder / "new"));
  // A folder that exists counts as success, but a missing parent or a file in the way does not.
  EXPECT_TRUE(FileUtil::CreateDir(folder / "new"));
  EXPECT_FALSE(FileUtil::CreateDir(folder / "missing/new"));
  EXPECT_FALSE(FileUtil::CreateDir(kept));

  EXPECT_FALSE(FileUtil::Delete(folder / "new"));
  EXPECT_FALSE(FileUtil::Delete(folder / "missing"));
  // Deleting must remove the link and not go through it, or the file in "kept" would be lost.
  fs::create_directory_symlink(folder / "kept", folder / "new/link");
  EXPECT_TRUE(FileUtil::DeleteDirRecursively(folder / "new"));
  EXPECT_FALSE(FileUtil::DeleteDirRecursively(""));
  EXPECT_TRUE(FileUtil::Exists(kept));
  EXPECT_TRUE(FileUtil::Delete(kept));
}

TEST(FileUtil, LoadsWhatHasNoSize)
{
  // Files in /proc report a size of 0, so the contents must be read to their end and not by their
  // size.
  EXPECT_THAT(Load("/proc/self/status"), testing::HasSubstr("TracerPid:"));
  std::string contents = "old";
  EXPECT_FALSE(FileUtil::LoadFileContents("/proc", &contents));
  EXPECT_EQ(contents, "old");
}

TEST(FileUtil, UserPathsAreEmptyUntilThereIsADirectory)
{
  using enum FileUtil::UserPathIndex;
  const TemporaryFolder folder;
  // Needs the user directory to be unset at this point, and the test unsets it again at its end.
  EXPECT_EQ(FileUtil::LookUpUserPath(Config), "");
  EXPECT_TRUE(FileUtil::SetUserDirectory(folder / "user"));
  EXPECT_EQ(FileUtil::LookUpUserPath(User), folder / "user/");
  EXPECT_EQ(FileUtil::LookUpUserPath(KeyFile), folder / "user/keys.bin");
  // Setting the directory has also made the folders below it.
  EXPECT_TRUE(FileUtil::IsDirectory(FileUtil::LookUpUserPath(GraphicsMods)));
  EXPECT_TRUE(FileUtil::SetUserDirectory(""));
  EXPECT_EQ(FileUtil::LookUpUserPath(Config), "");
}

TEST(StdioFile, AnyFailureClearsTheGoodFlag)
{
  using FileUtil::StdioFile;
  const TemporaryFolder folder;
  StdioFile file;
  EXPECT_TRUE(file.IsGood());
  EXPECT_EQ(file.GetSize(), 0u);
  EXPECT_EQ(file.Tell(), -1);
  EXPECT_FALSE(file.Close());

  ASSERT_TRUE(file.Open(folder / "file", "wb"));
  EXPECT_TRUE(file.WriteBytes("12345", 5));
  EXPECT_EQ(file.GetSize(), 5u);
  EXPECT_EQ(file.Tell(), 5);
  EXPECT_TRUE(file.Close());

  char data[4];
  ASSERT_TRUE(file.Open(folder / "file", "rb"));
  EXPECT_TRUE(file.Seek(-2, StdioFile::Origin::End));
  // Two bytes are left and three are asked for. The failure sticks, so the seek that follows
  // reports false too, until ClearError.
  EXPECT_FALSE(file.ReadBytes(data, 3));
  EXPECT_FALSE(file.Seek(0, StdioFile::Origin::Begin));
  file.ClearError();
  EXPECT_TRUE(file.ReadBytes(data, 4));
  EXPECT_FALSE(file.WriteBytes(data, 4));
  // Close also reports the write that failed before it.
  EXPECT_FALSE(file.Close());

  StdioFile full("/dev/full", "wb");
  EXPECT_TRUE(full.WriteBytes(data, 4));  // still in the buffer
  // The bytes reach the device only when Close flushes them, so this is the first call that can
  // fail.
  EXPECT_FALSE(full.Close());
}
