/*
 * Checks that the fingerprint of a folder is kept in a hidden file beside it and is used again
 * while the listing stays the same. WriteFiles makes a fixed set of files whose contents and times
 * lead to the two hashes in CACHE_LINE. The progress callback shows whether files were read, and
 * its result decides whether the work goes on.
 */
#include "launcher/game/HashCache.h"

#include <chrono>

#include <gtest/gtest.h>

#include "FileTree.h"
#include "TemporaryFolder.h"

using namespace Launcher;
namespace fs = std::filesystem;

namespace
{
// By `fingerprint-folder`, which makes the same files.
constexpr char CACHE_LINE[] =
    "v1 6d3fee8326f23cf8a44e9b4206046c6f156bcb191556d5a03d22fa8c54aaab55 "
    "7184ab0eae1096da05c4a58e419b2ebeec587124590305ab16daa027125ddbb0\n";
// The second hash of CACHE_LINE; the first is the key that stands for the listing.
constexpr char FINGERPRINT[] = "7184ab0eae1096da05c4a58e419b2ebeec587124590305ab16daa027125ddbb0";

// The file clock may count from another epoch than the system clock, so the time is converted
// before it is set.
void SetTime(const fs::path& file, s64 nanoseconds)
{
  const std::chrono::sys_time<std::chrono::nanoseconds> time{std::chrono::nanoseconds(nanoseconds)};
  fs::last_write_time(file, std::chrono::file_clock::from_sys(time));
}

// Changing a name, size, content or time here makes the constants above wrong. The set holds
// awkward cases: "a-b" sorts before "a/b" as text but after it by path parts, one time lies before
// 1970, one file is empty and one name is not ASCII.
void WriteFiles(const TemporaryFolder& folder)
{
  std::string large;
  for (int i = 0; i < 256 * 8192; ++i)
    large += char(i);
  SetTime(folder.Write("files/a-b", "dash"), 1'600'000'000'123'456'789);
  SetTime(folder.Write("files/a/b", "folder"), 1'600'000'000'000'000'000);
  SetTime(folder.Write("files/a/empty", ""), -5'000'000'000);
  SetTime(folder.Write("files/\u00e4.bin", large), 1'700'000'000'999'999'999);
}
}  // namespace

TEST(HashCache, HoldsTheFingerprintOfTheListing)
{
  const TemporaryFolder folder;
  WriteFiles(folder);
  const fs::path cache = folder / ".files.sha256-cache";
  EXPECT_EQ(UpdateHashCache(folder / "files"), FINGERPRINT);
  EXPECT_EQ(ReadWholeFile(cache), CACHE_LINE);

  // Now no file is read, so one that changed in secret doesn't matter.
  folder.Write("files/a-b", "DASH");
  // "DASH" is as long as "dash", so with the old time put back the listing is the same as before.
  SetTime(folder / "files/a-b", 1'600'000'000'123'456'789);
  bool read = false;
  const auto progress = [&](u64, u64) { return read = true; };
  EXPECT_EQ(UpdateHashCache(folder / "files", progress), FINGERPRINT);
  EXPECT_FALSE(read);

  // Another time makes another key.
  SetTime(folder / "files/a-b", 1);
  EXPECT_NE(UpdateHashCache(folder / "files", progress), FINGERPRINT);
  EXPECT_TRUE(read);

  // The folder may move as a whole.
  fs::rename(folder / "files", folder / "moved");
  fs::rename(cache, folder / ".moved.sha256-cache");
  read = false;
  UpdateHashCache(folder / "moved", progress);
  EXPECT_FALSE(read);
}

TEST(HashCache, IsRewrittenUnlessItIsSound)
{
  const std::string line = CACHE_LINE;
  // A hit needs the exact "v1", the right key and 64 characters after any such blanks; these are
  // returned as they stand, even 64 times "x". The third case loses the newline and the last
  // digit, which leaves 63.
  const struct
  {
    std::string cache;
    bool hit;
  } cases[] = {
      {"v1\n" + line.substr(3, 64) + "  \t" + std::string(64, 'x'), true},
      {"V1" + line.substr(2), false},
      {line.substr(0, line.size() - 2), false},
      {"", false},
  };
  for (const auto& c : cases)
  {
    const TemporaryFolder folder;
    WriteFiles(folder);
    folder.Write(".files.sha256-cache", c.cache);
    EXPECT_EQ(UpdateHashCache(folder / "files"), c.hit ? std::string(64, 'x') : FINGERPRINT);
    EXPECT_EQ(ReadWholeFile(folder / ".files.sha256-cache"), c.hit ? c.cache : line);
  }
}

TEST(HashCache, TellsHowFarItIsAndStops)
{
  const TemporaryFolder folder;
  WriteFiles(folder);
  u64 last = 0;
  const auto watch = [&](u64 done, u64 total)
  {
    EXPECT_GE(done, last);
    // The large file, "dash" and "folder" make 2,097,152 + 4 + 6 = 2,097,162 bytes; the empty file
    // adds nothing.
    EXPECT_EQ(total, 256u * 8192 + 4 + 6);
    last = done;
    return true;
  };
  EXPECT_TRUE(UpdateHashCache(folder / "files", watch));
  EXPECT_EQ(last, 256u * 8192 + 4 + 6);

  fs::remove(folder / ".files.sha256-cache");
  // Once the callback returns false there is no fingerprint, and no cache file may be left.
  EXPECT_FALSE(UpdateHashCache(folder / "files", [](u64 done, u64) { return done < 1'000'000; }));
  EXPECT_FALSE(fs::exists(folder / ".files.sha256-cache"));
}
