/*
 * Runs ExtractDisc, and once RunExtractCommand, on images made in memory, and checks both the
 * result and what is left on the disk. Desk gives a test its image and user directory; the helpers
 * below it change single words of an image to bring in a fault. Steps that limit, refuse or
 * interrupt the process run inside EXPECT_EXIT, in a child process, because their effect would
 * stay with the test program. The parent then looks at the folder that the child worked in.
 */
#include "launcher/game/ExtractDisc.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <functional>

#include "Common/Files/FileLock.h"
#include "Common/Swap.h"
#include "FileTree.h"
#include "RefuseCall.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "Source/Core/DiscIO/TestRVZ.h"
#include "TemporaryFolder.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/ExtractCommand.h"

namespace
{
namespace fs = std::filesystem;
using namespace Launcher;

/// An image in a folder of its own, and a user directory beside it.
struct Desk
{
  explicit Desk(const Bytes& image_bytes = MakeSampleDisc().Build())
  {
    fs::create_directories(images);
    fs::create_directories(user);
    WriteWholeFile(image, image_bytes);
  }

  ExtractedGameCheck Extract() { return ExtractDisc(image, user, &progress); }

  /// The names in the image's folder, but for the image.
  std::string List() const
  {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(images))
      names.push_back(entry.path().filename());
    // A directory is listed in no fixed order. Each name is followed by a blank, so `GXQE01 `
    // means one entry and an empty string means that the image is alone.
    std::ranges::sort(names);
    std::string list;
    for (const std::string& name : names)
      list += name == "disc.iso" ? "" : name + " ";
    return list;
  }

  // Has to come first: the paths below are initialised from it, in the order of declaration.
  TemporaryFolder folder;
  fs::path images = folder / "images";
  fs::path image = images / "disc.iso";
  fs::path user = folder / "user";
  ExtractionProgress progress;
};

/// Lets no file of this process grow beyond `size`: the system then refuses the write as a full
/// disk would, or ends the process in the middle of it.
void LimitFileSize(u64 size, bool kill)
{
  // Ignored, the signal leaves the write to fail with EFBIG; with the default action it kills the
  // process. Signal action and limit last as long as the process, so call this in a child.
  std::signal(SIGXFSZ, kill ? SIG_DFL : SIG_IGN);
  const rlimit limit{size, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &limit);
}

using Changes = std::initializer_list<std::pair<u32, u32>>;

Bytes Change(Bytes bytes, Changes changes)
{
  // Each pair is a byte offset and the 32-bit big-endian word to put there. `bytes` is a copy, so
  // the caller's image stays as it was.
  for (const auto& [offset, value] : changes)
    Common::WriteBigEndian<u32>(&bytes[offset], value);
  return bytes;
}

/// A word of the sample disc's file table. The entries are: the root, _Main.rel, course, empty.dat,
/// night, deep, track.bin, wall.tex, movie.thp, nothing, xqe.customize.rel.
constexpr u32 Entry(u32 index, u32 word)
{
  // An entry is three words of four bytes: type and name offset, then a file's offset or a
  // folder's parent, then a file's size or the index where a folder ends. Entry(4, 2) is the end
  // of night, at FILE_TABLE + 48 + 8.
  return TestDisc::FILE_TABLE + index * 12 + word * 4;
}

Bytes DiscWith(Changes changes)
{
  static const Bytes sample = MakeSampleDisc().Build();
  return Change(sample, changes);
}

/// `name` takes the place of one as long.
Bytes DiscWithName(std::string_view name)
{
  // The name is written over tildes after the build, so the offsets that the builder worked out
  // stay right whatever the name holds.
  TestDisc disc = MakeSampleDisc();
  const std::string stand_in(name.size(), '~');
  disc.files[stand_in] = {1, 2, 3};
  Bytes bytes = disc.Build();
  std::ranges::copy(name, std::search(bytes.begin() + TestDisc::FILE_TABLE, bytes.end(),
                                      stand_in.begin(), stand_in.end()));
  return bytes;
}

Bytes RVZWith(Changes changes, bool compressed = true)
{
  static const TestRVZ samples[] = {{DiscWith({}), false, 0x8000}, {DiscWith({}), true, 0x8000}};
  TestRVZ rvz = samples[compressed];
  rvz.image = Change(rvz.image, changes);
  // Has to follow the change, so that the reader gets past the checksums to the changed value. The
  // word at 0x24 gives `impossible disc size` this way, but `head is damaged` when it is changed
  // in a sealed image.
  rvz.Seal();
  return rvz.image;
}

/// A record in an RVZ image's head that counts from the disc record's start.
constexpr u32 Record(u32 offset)
{
  return TestRVZ::DISC_RECORD + offset;
}

Bytes WBFSWith(u32 sector_sizes, u8 slot, u32 first_sectors)
{
  Bytes image(0x100000);
  std::ranges::copy(std::string_view("WBFS"), image.begin());
  image[12] = slot;
  // The sizes belong in the upper half of their word: 0x0915 << 16 puts the bytes 09 15 at offset
  // 8.
  return Change(image, {{8, sector_sizes << 16}, {0x300, first_sectors}, {12, u32(slot) << 24}});
}

Bytes CutTo(std::size_t size, Bytes bytes)
{
  bytes.resize(size);
  return bytes;
}

}  // namespace

TEST(ExtractDisc, PublishesACheckedGameAndTakesItAgain)
{
  TestDisc disc = MakeSampleDisc();
  // One flag of this module is switched on the way.
  Bytes& module = disc.files["xqe.customize.rel"];
  module.resize(0x2E7F4 + 180);
  Common::WriteBigEndian<u32>(&module[0x2E7F4], 0x0100000F);
  Desk desk(disc.Build());
  // `module` refers into `disc.files` and the image is built by now, so this changes the
  // expectation alone: the disc holds 0x0100000F, the extracted file must hold 0x01000001.
  Common::WriteBigEndian<u32>(&module[0x2E7F4], 0x01000001);

  const ExtractedGameCheck check = desk.Extract();
  ASSERT_TRUE(check.IsValid()) << check.error;
  const fs::path game = fs::canonical(desk.images) / "GXQE01";
  EXPECT_EQ(check.game->root, game);
  EXPECT_EQ(LoadDefaultGame(desk.user), game);
  EXPECT_EQ(desk.List(), "GXQE01 ");
  const FileTree tree = ReadFileTree(game);
  for (const auto& [path, contents] : disc.files)
  {
    const std::string& extracted = tree.at("files/" + path);
    // A plain char may be signed; without the cast a byte of 0x80 or more would differ from its
    // u8.
    EXPECT_TRUE(std::ranges::equal(extracted, contents, {}, [](char c) { return u8(c); }));
  }

  const ExtractedGameCheck again = desk.Extract();
  ASSERT_TRUE(again.IsValid()) << again.error;
  EXPECT_EQ(desk.progress.Get().text,
            "Using existing extraction: " + (desk.images / "GXQE01").string());
  EXPECT_EQ(desk.progress.Get().total, 0u) << "the game was read again";
  EXPECT_EQ(ReadFileTree(game), tree);

  // Without a folder in its path, the image says nothing of where the game belongs.
  const fs::path before = fs::current_path();
  fs::current_path(desk.images);
  const ExtractedGameCheck bare = ExtractDisc("disc.iso", desk.user, &desk.progress);
  // Put back before the assertion, which leaves the test at once when it fails; later tests would
  // then start in a deleted folder.
  fs::current_path(before);
  ASSERT_TRUE(bare.IsValid()) << bare.error;
  EXPECT_EQ(bare.game->root, fs::canonical(desk.user) / "games/GXQE01");
}

TEST(ExtractDisc, KeepsWhatStandsInItsWay)
{
  Desk desk;
  fs::create_directories(desk.images / "GXQE01.extracting/holiday");
  // `holiday` is nothing that an extraction makes, so the folder may be somebody's own and must
  // stay.
  EXPECT_EQ(desk.Extract().error,
            (desk.images / "GXQE01.extracting").string() + " is in the way: move it elsewhere");
  EXPECT_EQ(desk.List(), "GXQE01.extracting ");

  // A running extraction looks like this, and so does what a killed one left.
  fs::rename(desk.images / "GXQE01.extracting/holiday", desk.images / "GXQE01.extracting/files");
  {
    // The held lock tells a running extraction from a dead one. Once the block ends, the same
    // folder counts as a leftover, and the next extraction clears it away.
    const FileUtil::FileLock running(desk.images / "GXQE01.extracting");
    EXPECT_EQ(desk.Extract().error, "another launcher is extracting this game to " +
                                        (desk.images / "GXQE01.extracting").string());
  }
  // A GXQE01 that is no valid game is moved aside: first to `.old`, then, as that name is taken,
  // to `.old (2)`. The note holds the name that its folder should get, so a mix-up shows.
  for (const char* old_name : {"GXQE01.old", "GXQE01.old (2)"})
  {
    fs::create_directories(desk.images / "GXQE01");
    WriteWholeFile(desk.images / "GXQE01/notes", std::string(old_name));
    const ExtractedGameCheck check = desk.Extract();
    ASSERT_TRUE(check.IsValid()) << check.error;
    EXPECT_EQ(ReadWholeFile(desk.images / old_name / "notes"), old_name);
    fs::remove_all(desk.images / "GXQE01");
  }
  EXPECT_EQ(desk.List(), "GXQE01.old GXQE01.old (2) ");
}

TEST(ExtractDisc, NeverMovesTheSettings)
{
  Desk desk;
  fs::create_directory_symlink(desk.images / "GXQE01", desk.folder / "link");
  // The user directory is the target itself, lies deeper in it, or is reached through a link, so
  // comparing the texts of the paths wouldn't be enough. The link comes last because the folder it
  // points to is created by the rounds before.
  for (const fs::path& user : {desk.images / "GXQE01", desk.images / "GXQE01/my/settings",
                               fs::path(desk.folder / "link/settings")})
  {
    fs::create_directories(user);
    WriteWholeFile(user / "config.ini", Bytes{});
    desk.user = user;
    EXPECT_EQ(desk.Extract().error,
              "your settings and saves are in " + (desk.images / "GXQE01").string() +
                  ", where the game belongs: move the disc image to another folder");
    EXPECT_TRUE(fs::exists(user / "config.ini"));
    EXPECT_EQ(desk.List(), "GXQE01 ");
  }

  // A new folder has none yet.
  fs::remove_all(desk.images / "GXQE01");
  fs::create_directories(desk.images / "GXQE01");
  desk.user = desk.images / "GXQE01";
  EXPECT_EQ(desk.Extract().error, "");
}

TEST(ExtractDisc, FallsBackWhereNothingCanBeWritten)
{
  Desk desk;
  const auto extract = [&]
  {
    // For root every folder is writable.
    if (geteuid() == 0)
    {
      // Root passes the permission checks, so the child becomes another user, who needs a way into
      // the test's folder and a user directory open to writing.
      chmod(desk.folder.Path().c_str(), 0755);
      chmod(desk.user.c_str(), 0777);
      if (seteuid(65534) != 0)
        _exit(2);
    }
    const ExtractedGameCheck check = desk.Extract();
    std::fputs(check.error.c_str(), stderr);
    // Ends the child without destructors, so its copy of `desk` can't delete the folder that the
    // parent still inspects.
    _exit(check.IsValid() ? 0 : 1);
  };
  chmod(desk.images.c_str(), 0555);
  EXPECT_EXIT(extract(), testing::ExitedWithCode(0), "");
  chmod(desk.images.c_str(), 0755);  // or the test's folder couldn't be removed
  EXPECT_EQ(desk.List(), "");
  EXPECT_TRUE(fs::exists(desk.user / "games/GXQE01/sys/boot.bin"));
}

TEST(ExtractDisc, AnInterruptedExtractionPublishesNothing)
{
  Desk desk;
  desk.progress.Cancel();
  EXPECT_EQ(desk.Extract().error, "cancelled");
  EXPECT_EQ(desk.List(), "");

  const auto extract = [&](const std::function<void()>& interrupt)
  {
    interrupt();
    // A fresh one, since `desk.progress` has been cancelled above.
    ExtractionProgress progress;
    std::fputs(ExtractDisc(desk.image, desk.user, &progress).error.c_str(), stderr);
    _exit(1);
  };
  // The limit is 1.5 MiB: smaller files get written, movie.thp doesn't, and the failure must take
  // back the ones already there.
  EXPECT_EXIT(extract([] { LimitFileSize(0x180000, false); }), testing::ExitedWithCode(1),
              "can't write .*movie.thp: File too large");
  EXPECT_EQ(desk.List(), "");
  // Only what outlasts a power cut gets its name.
  EXPECT_EXIT(extract([] { RefuseCall(SYS_syncfs, EIO); }), testing::ExitedWithCode(1),
              "can't write .*GXQE01.extracting: Input/output error");
  EXPECT_EQ(desk.List(), "");
  const auto cancel_while_waiting = [&]
  {
    // The sync is held up and the callback cancels as soon as the wait is announced, so the
    // extraction has to give up without an answer from the disk.
    HoldCall(SYS_syncfs);
    ExtractionProgress progress(
        [&](const ExtractionProgress::State& state)
        {
          if (state.text == "Waiting for the disk")
            progress.Cancel();
        });
    std::fputs(ExtractDisc(desk.image, desk.user, &progress).error.c_str(), stderr);
    _exit(1);
  };
  EXPECT_EXIT(cancel_while_waiting(), testing::ExitedWithCode(1), "cancelled");
  EXPECT_EQ(desk.List(), "");
  // A killed process can't clean up. What it leaves still has the `.extracting` name, so it
  // doesn't pass for a game, and the next run replaces it.
  EXPECT_EXIT(extract([] { LimitFileSize(0x180000, true); }), testing::KilledBySignal(SIGXFSZ), "");
  EXPECT_EQ(desk.List(), "GXQE01.extracting ");

  ExtractionProgress progress;
  const ExtractedGameCheck check = ExtractDisc(desk.image, desk.user, &progress);
  EXPECT_TRUE(check.IsValid()) << check.error;
  EXPECT_EQ(desk.List(), "GXQE01 ");
}

TEST(ExtractDisc, TakesBackWhatItWroteWhenThePlayerInterruptsIt)
{
  const Desk desk;
  const auto extract = [&]
  {
    // Ctrl+C is pressed as soon as the extraction shows that it runs.
    const auto press = [](void*, const char* text, std::size_t size)
    {
      // raise() returns only after the handler has run, so the interrupt falls into the middle of
      // this write. Without a handler the child would die of the signal and not exit with 1.
      if (std::string_view(text, size).starts_with("Extracting Sample race\n"))
        std::raise(SIGINT);
      return ssize_t(size);
    };
    // Whatever the command prints now goes to `press`, which must report the full size as written
    // or stdio would see an error.
    stdout = fopencookie(nullptr, "w", {nullptr, press, nullptr, nullptr});
    _exit(RunExtractCommand(desk.image, desk.user));
  };
  EXPECT_EXIT(extract(), testing::ExitedWithCode(1), "disc.iso: cancelled");
  EXPECT_EQ(desk.List(), "");
}

TEST(ExtractDisc, RefusesDamagedImagesAndLeavesNothing)
{
  // How the words do their damage: 0x47585141 is `GXQA` in ASCII, which turns GXQE01 into GXQA01.
  // Entry(2, 2) = 2 lets course end at its own index, and Entry(4, 1) = 4 makes night its own
  // parent. Entry(8, 0) = 1 gives movie.thp the name offset of _Main.rel, while offset 0 leads to
  // an empty name.
  const struct
  {
    const char* fault;
    // For RVZ the uncompressed sample lets a changed record reach the reader as it stands. The
    // length 0x8001 is one more than the chunk size of 0x8000.
    Bytes image;
    const char* error;
  } cases[] = {
      {"nothing in it", {}, "the file is too short"},
      {"no disc", MakeNoise(0x10000, 7), "no GameCube disc image"},
      {"another game", DiscWith({{0, 0x47585141}}), "expected disc ID GXQE01,GXQP01, found GXQA01"},
      {"ends in the header", CutTo(0x400, DiscWith({})), "no GameCube disc image"},
      {"ends in the loader", CutTo(0x2500, DiscWith({})), "cut short"},
      {"ends in the file table", CutTo(0x4010, DiscWith({})), "cut short: fst.bin"},
      {"ends in a file", CutTo(0x100000, DiscWith({})), "cut short: movie.thp"},
      {"huge executable", DiscWith({{TestDisc::EXECUTABLE + 0x90, ~0u}}), "main.dol"},
      {"no entry point", DiscWith({{TestDisc::EXECUTABLE + 0xE0, 0}}),
       "extracted game validation failed: DOL entry point is outside its text sections"},
      {"huge file table", DiscWith({{0x428, ~0u}}), "fst.bin"},
      {"huge entry count", DiscWith({{Entry(0, 2), ~0u}}), "file table is cut short"},
      {"no root", DiscWith({{Entry(0, 0), 0}}), "no root folder"},
      {"folder in itself", DiscWith({{Entry(2, 2), 2}}), "don't lie inside each other"},
      {"folder beyond its parent", DiscWith({{Entry(4, 2), 9}}), "don't lie inside each other"},
      {"folder with a false parent", DiscWith({{Entry(4, 1), 4}}), "don't lie inside each other"},
      {"name outside the table", DiscWith({{Entry(1, 0), 0xFFFFFF}}),
       "names a file outside itself"},
      {"empty name", DiscWith({{Entry(1, 0), 0}}), "name is not allowed"},
      {"name of the folder above", DiscWithName(".."), "name is not allowed"},
      {"name of the folder itself", DiscWithName("."), "name is not allowed"},
      {"path as a name", DiscWithName("../../evil"), "name is not allowed"},
      {"absolute path as a name", DiscWithName("/tmp/evil"), "name is not allowed"},
      {"backslash in a name", DiscWithName("..\\evil"), "name is not allowed"},
      {"control byte in a name", DiscWithName("a\nb"), "name is not allowed"},
      {"two equal names", DiscWith({{Entry(8, 0), 1}}), "two files named _Main.rel"},
      {"file behind the end", DiscWith({{Entry(1, 1), 0xFFFFFFF0}}),
       "_Main.rel lies behind its end"},

      {"RVZ cut short", CutTo(0x10000, RVZWith({})), "cut short"},
      {"RVZ head damaged", Change(RVZWith({}), {{0x24, 1}}), "head is damaged"},
      {"RVZ disc record damaged", Change(RVZWith({}), {{Record(4), 1}}), "record is damaged"},
      {"RVZ record size", RVZWith({{0x0C, ~0u}}), "record is damaged"},
      {"RVZ newer version", RVZWith({{0x08, 0x02000000}}), "newer program"},
      {"RVZ disc size", RVZWith({{0x24, 0xFFFF}}), "impossible disc size"},
      {"RVZ of another console", RVZWith({{Record(0), 2}}), "no GameCube disc"},
      {"RVZ unknown compression", RVZWith({{Record(4), 99}}), "compression is unknown"},
      {"RVZ with a dictionary of 4 GiB",
       RVZWith({{Record(4), 3}, {Record(0xD4), 0x055DFFFF}, {Record(0xD8), 0xFFFF0000}}),
       "compression is unknown"},
      {"RVZ without chunk size", RVZWith({{Record(0x0C), 0}}), "impossible chunk size"},
      {"RVZ with huge chunks", RVZWith({{Record(0x0C), 0xFFFF8000}}), "impossible chunk size"},
      {"RVZ area count", RVZWith({{Record(0xB4), ~0u}}), "larger than its disc"},
      {"RVZ group count", RVZWith({{Record(0xC4), ~0u}}), "larger than its disc"},
      {"RVZ area table elsewhere", RVZWith({{Record(0xB8), ~0u}}), "area table is damaged"},
      {"RVZ group table shorter", RVZWith({{Record(0xD0), 9}}), "group table is damaged"},
      // The first chunk begins behind the head; it is a row of records.
      {"RVZ chunk damaged", RVZWith({{0x124, 0}}), "no GameCube disc image"},
      {"RVZ record without end", RVZWith({{0x124, 0}}, false), "no GameCube disc image"},
      {"RVZ record longer than its chunk", RVZWith({{0x124, 0x8001}}, false),
       "no GameCube disc image"},

      {"WBFS sector sizes", WBFSWith(0xFFFF, 1, 0x00010000), "impossible sector sizes"},
      {"WBFS without disc", WBFSWith(0x0915, 0, 0x00010000), "holds no disc"},
      {"WBFS sector outside", WBFSWith(0x0915, 1, 0x0001FFFF), "cut short"},
      {"WBFS table outside", CutTo(0x1000, WBFSWith(0x0915, 1, 0x00010000)), "cut short"},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.fault);
    Desk desk(c.image);
    const ExtractedGameCheck check = desk.Extract();
    EXPECT_FALSE(check.IsValid());
    EXPECT_NE(check.error.find(c.error), std::string::npos) << check.error;
    const FileTree left = ReadFileTree(desk.folder.Path());
    // The three are the images folder, the image and the user directory: no partial game is left,
    // and nothing was saved for the user.
    EXPECT_EQ(left.size(), 3u) << left.begin()->first;
  }
}

TEST(ExtractDisc, RefusesFilesThatMultiplyTheDisc)
{
  // Three files that are the whole disc each.
  constexpr u32 SIZE = 1459978240;
  // Each file fits the disc; only the sum gives them away. 3 * 1459978240 is 4379934720, more than
  // 2^32. Cut to 32 bits it would be 84967424, less than the disc, so the sum needs a wider type.
  Desk desk(DiscWith({{Entry(1, 1), 0},
                      {Entry(1, 2), SIZE},
                      {Entry(3, 1), 0},
                      {Entry(3, 2), SIZE},
                      {Entry(6, 1), 0},
                      {Entry(6, 2), SIZE}}));
  // Gives the image its full length. Otherwise the files would lie behind its end and be refused
  // for that, before their sum matters.
  fs::resize_file(desk.image, SIZE);
  EXPECT_EQ(desk.Extract().error, "the disc's files are larger than the disc");
  EXPECT_EQ(desk.List(), "");
}
