/*
 * Checks ValidateExtractedGame on small game folders in a temporary directory. SmallGame supplies
 * a good disc header and executable; a test alters them, or builds the folder step by step, and
 * compares the exact error, which also fixes the order of the checks. CheckExtractedDiscId then
 * decides separately whether a valid game is one that the launcher accepts.
 */
#include "launcher/game/ExtractedGame.h"

#include <functional>

#include <gtest/gtest.h>

#include "launcher/game/SmallGame.h"

using namespace Launcher;

TEST(ExtractedGame, IsDescribed)
{
  const TemporaryFolder folder;
  const std::filesystem::path path = SmallGame().Write(folder, "game");
  folder.Write("game/files/_Main.rel", "abc");

  // The empty part adds a slash at the end, which must not show in the canonical root.
  const ExtractedGameCheck check = ValidateExtractedGame(path / "");
  ASSERT_TRUE(check.IsValid()) << check.error;
  EXPECT_EQ(check.game->root, std::filesystem::canonical(path));
  EXPECT_EQ(check.game->disc_id, "GXQE01");
  EXPECT_EQ(check.game->game_name, "Small game");
  EXPECT_EQ(check.game->is_wii, 0u);
  EXPECT_EQ(check.game->entry_point, 0x80003100u);
  EXPECT_EQ(check.game->main_rel_path.filename(), "_Main.rel");
  // The SHA-256 of the three bytes `abc` written above.
  EXPECT_EQ(check.game->main_rel_sha256,
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(check.game->files_sha256.size(), 64u);
  EXPECT_EQ(CheckExtractedDiscId(check), "");
}

TEST(ExtractedGame, HasASoundExecutable)
{
  constexpr char MALFORMED[] = "malformed DOL section table";
  constexpr char OUTSIDE[] = "DOL entry point is outside its text sections";
  // A DOL header has 18 sections, seven for text and then eleven for data: offsets from 0x00,
  // addresses from 0x48, sizes from 0x90, and the entry point at 0xE0. So 0x44, 0x8C and 0xD4
  // belong to the last section, and 0x1C, 0x64 and 0xAC to the first for data. 0xFFFFFFE0 + 0x20
  // is exactly 2^32 and still allowed. The text is 0x20 bytes long from 0x80003100, so 0x8000311F
  // is its last byte.
  const struct
  {
    const char* change;
    std::vector<std::pair<std::size_t, u32>> words;
    const char* error;
  } cases[] = {
      {"nothing", {}, ""},
      {"an unused section needs no place", {{0x04, 0xFFFFFFFF}, {0x4C, 0}}, ""},
      {"a section at the very end of memory",
       {{0x8C, 0xFFFFFFE0}, {0x44, 0x100}, {0xD4, 0x20}},
       ""},
      {"a section beyond memory", {{0x8C, 0xFFFFFFE1}, {0x44, 0x100}, {0xD4, 0x20}}, MALFORMED},
      {"a section beyond the file", {{0x90, 0x21}}, MALFORMED},
      {"a sum that wraps round", {{0x00, 0xFFFFFFF0}}, MALFORMED},
      {"no offset", {{0x00, 0}}, MALFORMED},
      {"no address", {{0x48, 0}}, MALFORMED},
      {"a fault in the last section", {{0xD4, 1}}, MALFORMED},
      {"a fault and a bad entry point", {{0xD4, 1}, {0xE0, 0}}, MALFORMED},
      {"the last byte of the text", {{0xE0, 0x8000311F}}, ""},
      {"an entry point behind the text", {{0xE0, 0x80003120}}, OUTSIDE},
      {"no section at all", {{0x90, 0}}, OUTSIDE},
      {"an entry point in data",
       {{0x90, 0}, {0x1C, 0x100}, {0x64, 0x80003100}, {0xAC, 4}},
       OUTSIDE},
  };
  for (const auto& c : cases)
  {
    SmallGame game;
    for (const auto& [at, value] : c.words)
      game.SetDolWord(at, value);
    const TemporaryFolder folder;
    EXPECT_EQ(ValidateExtractedGame(game.Write(folder, "game")).error, c.error) << c.change;
  }
}

TEST(ExtractedGame, HasASoundDiscHeader)
{
  // The header needs 96 bytes. Letters of either case pass in the ID, a blank doesn't.
  const struct
  {
    const char* fault;
    std::function<void(std::string* boot)> damage;
    const char* error;
  } cases[] = {
      {"short", [](auto* boot) { boot->resize(95); }, "missing or malformed sys/boot.bin"},
      {"just long enough", [](auto* boot) { boot->resize(96); }, ""},
      {"lower case in the ID", [](auto* boot) { (*boot)[0] = 'g'; }, ""},
      {"blank in the ID", [](auto* boot) { (*boot)[5] = ' '; },
       "invalid six-character disc ID in boot.bin"},
      {"no magic", [](auto* boot) { (*boot)[0x1C] = 0; },
       "boot.bin has neither Wii nor GameCube disc magic"},
  };
  for (const auto& c : cases)
  {
    SmallGame game;
    c.damage(&game.boot);
    const TemporaryFolder folder;
    EXPECT_EQ(ValidateExtractedGame(game.Write(folder, "game")).error, c.error) << c.fault;
  }
}

TEST(ExtractedGame, TellsWhatIsMissing)
{
  const TemporaryFolder folder;
  const std::filesystem::path path = folder / "game";
  const auto error = [&] { return ValidateExtractedGame(path).error; };
  EXPECT_EQ(error(), "game root is not a readable directory");
  // Creates `sys` as well. The false boot.bin isn't reported until main.dol and the files
  // directory exist, as those are looked for first.
  std::filesystem::create_directories(path / "sys/boot.bin");  // a folder of that name
  EXPECT_EQ(error(), "missing sys/main.dol");
  // Enough to count as present; its contents are judged only after the header is sound.
  folder.Write("game/sys/main.dol", "short");
  EXPECT_EQ(error(), "missing files directory");
  std::filesystem::create_directory(path / "files");
  EXPECT_EQ(error(), "missing or malformed sys/boot.bin");
  std::filesystem::remove(path / "sys/boot.bin");
  folder.Write("game/sys/boot.bin", SmallGame().boot);
  EXPECT_EQ(error(), "malformed sys/main.dol");
}

TEST(ExtractedGame, OfAnotherDiscIsValidButNotOurs)
{
  const TemporaryFolder folder;
  SmallGame game("ABCD01");
  // Blanks out the ten characters of `Small game`, so that the disc ID has to serve as the name.
  game.boot.replace(0x20, 10, std::string(10, ' '));
  // The magic word of a Wii disc. The GameCube's at 0x1C is still there, and the Wii's takes
  // precedence.
  Common::WriteBigEndian<u32>(&game.boot[0x18], 0x5D1C9EA3);
  const ExtractedGameCheck check = ValidateExtractedGame(game.Write(folder, "game"));
  ASSERT_TRUE(check.IsValid());
  EXPECT_EQ(check.game->game_name, "ABCD01");
  EXPECT_EQ(check.game->is_wii, 1u);
  EXPECT_EQ(CheckExtractedDiscId(check), "expected disc ID GXQE01,GXQP01, found ABCD01");
}
