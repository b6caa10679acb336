/*
 * Changes, moves, replaces and links files and folders, and compares what a FilesystemWatcher
 * tells with what is expected. Recorder turns each callback into a line of text, under a mutex as
 * callbacks can come while a test is running. After its changes a test calls TakeUntilNow, which
 * writes a marker file and waits until that is told, so the lines before it are complete. The
 * marker must therefore lie in a folder that is watched.
 */
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "Common/Files/FilesystemWatcher.h"
#include "Eventually.h"
#include "TemporaryFolder.h"

using namespace Common;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

namespace
{
/// Notes what it is told, one line each.
class Recorder final : public FilesystemWatcher
{
public:
  // Must happen here: the callbacks use the lines and the mutex, which are already destroyed when
  // the destructor of the base class runs.
  ~Recorder() override { StopWatching(); }

  /// What was told up to a file that this writes last.
  std::vector<std::string> TakeUntilNow(const std::string& folder)
  {
    // The number makes each marker a new path, so a late line about an earlier marker can't end
    // the wait.
    const std::string marker = folder + "/marker" + std::to_string(++m_markers);
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before the wait starts.
    std::ofstream(marker) << "x";
    const auto was_told = [&]
    {
      // Held for one look at a time, so that callbacks can add lines between the tries.
      std::lock_guard lock(m_mutex);
      return std::ranges::find(m_lines, "changed " + marker) != m_lines.end();
    };
    EXPECT_TRUE(Eventually(was_told));
    std::lock_guard lock(m_mutex);
    std::vector<std::string> lines = std::move(m_lines);
    // A vector that was moved from may hold anything, so it is emptied explicitly.
    m_lines.clear();
    // Drops every path with "marker" in it, which includes a folder named "markers".
    std::erase_if(lines, [](const auto& line) { return line.find("marker") != line.npos; });
    return lines;
  }

private:
  void OnPathCreated(std::string_view path) override { Add("created " + std::string(path)); }
  void OnPathChanged(std::string_view path) override { Add("changed " + std::string(path)); }
  void OnPathMoved(std::string_view old_path, std::string_view new_path) override
  {
    Add("moved " + std::string(old_path) + " " + std::string(new_path));
  }
  void OnPathRemoved(std::string_view path) override { Add("removed " + std::string(path)); }

  void Add(std::string line)
  {
    std::lock_guard lock(m_mutex);
    m_lines.push_back(std::move(line));
  }

  std::mutex m_mutex;  // guards the lines
  std::vector<std::string> m_lines;
  int m_markers = 0;
};
}  // namespace

TEST(FilesystemWatcher, TellsEachChangeOnce)
{
  const TemporaryFolder folder;
  const std::string a = folder.Write("sub/a", "1");
  const std::string root = folder.Path().string();
  Recorder recorder;
  recorder.Watch(root + "/");
  recorder.Watch(root);           // the same folder
  recorder.Watch(root + "/sub");  // watched already

  {
    std::ofstream file(a);
    // Ten flushed writes to a file that stays open count as one change.
    for (int i = 0; i < 10; ++i)
      file << i << std::flush;
  }
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("changed " + a));

  const std::string b = root + "/b";
  std::filesystem::rename(a, b);
  // A move is followed by a change of the new path, so whoever only cares about contents can go by
  // the changes alone.
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("moved " + a + " " + b, "changed " + b));

  // Many programs save by moving a new file over the old one.
  folder.Write("b.new", "2");
  std::filesystem::rename(b + ".new", b);
  EXPECT_THAT(recorder.TakeUntilNow(root),
              ElementsAre("created " + b + ".new", "changed " + b + ".new",
                          "moved " + b + ".new " + b, "changed " + b));

  std::filesystem::remove(b);
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("removed " + b));
}

TEST(FilesystemWatcher, WhateverArrivesAtAPathIsAChange)
{
  // Shell commands that run in watched/mod and leave a 2 at the path f: written in place, moved or
  // linked there, or brought along by a swap of the whole folder. From there ".." is still
  // watched, while the "../new" used after "cd .." lies outside.
  const char* const ways[] = {
      "echo 2 > f",
      "sed -i s/1/2/ f",
      "sed -i.bak s/1/2/ f",
      "echo 2 > n && mv n f",
      "echo 2 > n && mv -b n f",
      "echo 2 > n && rm f && mv n f",
      "mv f old && echo 2 > n && mv n f",
      "mv f ../away && echo 2 > n && mv n f",
      "echo 2 > ../n && rm f && mv ../n f",
      "echo 2 > n && ln -f n f",
      "echo 2 > n && rm f && ln n f",
      "echo 2 > ../n && ln -sf ../n f",
      "echo 2 > ../n && rm f && ln -s ../n f",
      "cd .. && mkdir new && echo 2 > new/f && mv mod old && mv new mod",
      "cd .. && mkdir ../new && echo 2 > ../new/f && mv mod ../old && mv ../new mod",
      "cd .. && mkdir v2 && echo 2 > v2/f && mv mod v1 && ln -s v2 mod",
  };
  for (const std::string way : ways)
  {
    const TemporaryFolder folder;
    const std::string root = folder / "watched", file = folder.Write("watched/mod/f", "1");
    Recorder recorder;
    recorder.Watch(root);
    ASSERT_EQ(std::system(("cd " + root + "/mod && " + way).c_str()), 0) << way;
    // The ways differ in what else they cause, so only the change of f itself is asked for.
    EXPECT_THAT(recorder.TakeUntilNow(root), Contains("changed " + file)) << way;
  }
}

TEST(FilesystemWatcher, ALinkThatIsSwitchedLeadsToItsNewFolderOnly)
{
  const TemporaryFolder folder, elsewhere;
  const std::string root = folder.Path().string();
  const std::string old_file = elsewhere.Write("v1/f", "1"),
                    new_file = elsewhere.Write("v2/f", "1");
  std::filesystem::create_directory_symlink(elsewhere / "v1", root + "/current");
  Recorder recorder;
  recorder.Watch(root);

  std::filesystem::create_directory_symlink(elsewhere / "v2", root + "/next");
  // The rename puts the new link over the old one in a single step, so no removal of "current"
  // comes first.
  std::filesystem::rename(root + "/next", root + "/current");
  EXPECT_THAT(recorder.TakeUntilNow(root), Contains("changed " + root + "/current/f"));
  std::ofstream(old_file) << "2";
  // The path "current" no longer leads to v1. If v1 were still watched, this write would be told
  // as a change of the wrong file.
  EXPECT_THAT(recorder.TakeUntilNow(root), IsEmpty());
  std::ofstream(new_file) << "2";
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("changed " + root + "/current/f"));
}

TEST(FilesystemWatcher, FollowsFoldersThatAreMadeAnew)
{
  const TemporaryFolder folder;
  const std::string root = folder / "root";
  // The folder to delete, the file to write afterwards, and the path under which it should be
  // told. First the target of a link disappears and comes back, then the watched root itself.
  const struct
  {
    const char *deleted, *file;
    std::string watched_file;
  } cases[] = {{"build", "build/mod/deep/file", root + "/link/deep/file"},
               {"root", "root/file", root + "/file"}};
  for (const auto& c : cases)
  {
    // In a hurry, the folder may be back before the watcher has dealt with its removal. Otherwise
    // the removal is taken in first.
    for (const bool in_a_hurry : {true, false})
    {
      folder.Write("build/mod/file", "1");
      folder.Write("root/file", "1");
      std::filesystem::create_directory_symlink(folder / "build/mod", root + "/link");
      // The markers need a folder of their own, as the root is deleted in one of the cases.
      std::filesystem::create_directory(folder / "markers");
      Recorder recorder;
      recorder.Watch(root);
      recorder.Watch(folder / "markers");

      std::filesystem::remove_all(folder / c.deleted);
      if (!in_a_hurry)
        recorder.TakeUntilNow(folder / "markers");
      folder.Write(c.file, "2");
      const auto is_told = [&]
      {
        return std::ranges::count(recorder.TakeUntilNow(folder / "markers"),
                                  "changed " + c.watched_file) != 0;
      };
      // The new folder may be picked up only after a while, so several tries are allowed. Once it
      // is found, the next write must be told at the first try.
      EXPECT_TRUE(Eventually(is_told)) << c.deleted;
      std::ofstream(c.watched_file) << "3";
      EXPECT_TRUE(is_told()) << c.deleted;
      for (const char* name : {"build", "root", "markers"})
        std::filesystem::remove_all(folder / name);
    }
  }
}

TEST(FilesystemWatcher, FollowsNewMovedAndLinkedFolders)
{
  const TemporaryFolder folder, elsewhere;
  const std::string root = folder.Path().string();
  const std::string linked = elsewhere.Write("deep/file", "1");
  std::filesystem::create_directory_symlink(elsewhere.Path(), root + "/old-link");
  // Leads back to the watched root, so following it would never end.
  std::filesystem::create_directory_symlink(root, root + "/loop");
  Recorder recorder;
  recorder.Watch(root);

  std::ofstream(linked) << "2";
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("changed " + root + "/old-link/deep/file"));

  // What is written before the watch on a new folder begins is told all the same.
  const std::string file = folder.Write("new/deep/file", "1");
  EXPECT_THAT(recorder.TakeUntilNow(root), Contains("changed " + file));

  std::filesystem::rename(root + "/new", root + "/moved");
  std::ofstream(root + "/moved/deep/file") << "2";
  const std::string change = "changed " + root + "/moved/deep/file";
  // The move itself counts as one change of the file inside, and the write after it is the other.
  EXPECT_THAT(recorder.TakeUntilNow(root),
              ElementsAre("moved " + root + "/new " + root + "/moved", change, change));

  // A folder with two paths tells of both, and of the one that is left.
  std::filesystem::create_directory_symlink(elsewhere.Path(), root + "/link");
  // Takes the lines about the new link itself out of the way.
  recorder.TakeUntilNow(root);
  std::ofstream(linked) << "3";
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("changed " + root + "/old-link/deep/file",
                                                       "changed " + root + "/link/deep/file"));
  std::filesystem::remove(root + "/old-link");
  recorder.TakeUntilNow(root);
  std::ofstream(linked) << "4";
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("changed " + root + "/link/deep/file"));

  // What leaves the watched folders is removed, and no longer watched.
  std::filesystem::rename(root + "/moved", elsewhere / "gone");
  std::filesystem::remove(root + "/link");
  std::ofstream(elsewhere / "gone/deep/file") << "5";
  // The move into "elsewhere" could still be seen through the link, so other lines may come too.
  // Just the old path is ruled out.
  EXPECT_THAT(recorder.TakeUntilNow(root), Not(Contains("changed " + root + "/moved/deep/file")));
  folder.Write("leaving/file", "1");
  recorder.TakeUntilNow(root);
  std::filesystem::rename(root + "/leaving", elsewhere / "left");
  std::ofstream(elsewhere / "left/file") << "2";
  // A folder that leaves gives one line, not one for each file in it.
  EXPECT_THAT(recorder.TakeUntilNow(root), ElementsAre("removed " + root + "/leaving"));
}

TEST(FilesystemWatcher, IsNotLedAstrayByLinks)
{
  namespace fs = std::filesystem;
  const TemporaryFolder folder;
  const std::string root = folder / "watched";
  const std::string outside = folder.Write("outside", "1");
  // Two links from each folder to the next: 256 paths lead to the last.
  const std::string file = folder.Write("chain/8/file", "1");
  for (int i = 0; i < 8; ++i)
  {
    // Step 0 lies in the watched root and the others beside it, so the chain is reached through
    // links only.
    const std::string from = i == 0 ? root + "/mod" : folder / ("chain/" + std::to_string(i));
    fs::create_directories(from);
    for (const char* name : {"/a", "/b"})
      fs::create_directory_symlink(folder / ("chain/" + std::to_string(i + 1)), from + name);
  }
  fs::create_directory_symlink(folder.Path(), root + "/up");
  Recorder recorder;
  recorder.Watch(root);
  fs::create_directory_symlink(folder.Path(), root + "/up-later");
  recorder.TakeUntilNow(root);

  std::ofstream(outside) << "2";
  // Both links lead to the folder that holds the watched root. Neither is followed, whether it was
  // there at the start or came later.
  EXPECT_THAT(recorder.TakeUntilNow(root), IsEmpty());
  std::ofstream(file) << "2";
  // The number of paths told for one file is bounded, here to 16 of the 256, so links that
  // multiply can't flood the watcher.
  EXPECT_EQ(recorder.TakeUntilNow(root).size(), 16u);

  fs::rename(root + "/mod", root + "/moved");
  recorder.TakeUntilNow(root);
  std::ofstream(file) << "3";
  // The move must neither lose paths nor add the old ones to the new.
  EXPECT_EQ(recorder.TakeUntilNow(root).size(), 16u);
}
