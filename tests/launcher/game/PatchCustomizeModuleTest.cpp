/*
 * Checks that switching a setting on or off changes a few flag bytes in a module file and leaves
 * its other bytes alone. MakeModule builds a module of filler with a table at its end, and the
 * tests compare the whole file afterwards. The table's offset goes with the file name: the
 * American one with "xqe", the European one with "xqp".
 */
#include "launcher/game/PatchCustomizeModule.h"

#include <gtest/gtest.h>

#include "FileTree.h"
#include "TemporaryFolder.h"

using namespace Launcher;

namespace
{
constexpr std::size_t AMERICAN_TABLE = 190452;
constexpr std::size_t EUROPEAN_TABLE = 198440;

/// Five rows of nine records, all with this first and last byte.
std::string MakeModule(std::size_t table_at, char first, char flag)
{
  std::string module(table_at, '\x0F');
  for (int i = 0; i < 5 * 9; ++i)
    module += {first, '\x0F', '\x0F', flag};
  return module;
}
}  // namespace

TEST(PatchCustomizeModule, SwitchesFlagsAndNothingElse)
{
  // A flag changes when the record's first byte is 1 and the flag's low half is F (switching on)
  // or 1 (switching off). The high half stays: 0x2F becomes 0x21 and back, while 0x23, 0x20 and
  // 0x22 are kept.
  const struct
  {
    bool enable;
    char first, before, after;
  } cases[] = {
      {true, 1, '\x2F', '\x21'},  {true, 1, '\x23', '\x23'},  {true, 1, '\x20', '\x20'},
      {true, 0, '\x2F', '\x2F'},  {true, 2, '\x2F', '\x2F'},  {false, 1, '\x21', '\x2F'},
      {false, 1, '\x2F', '\x2F'}, {false, 1, '\x22', '\x22'},
  };
  for (const auto& c : cases)
  {
    const TemporaryFolder game;
    const std::string path =
        game.Write("files/xqp.customize.rel", MakeModule(EUROPEAN_TABLE, c.first, c.before));
    ASSERT_TRUE(PatchCustomizeModule(game.Path(), c.enable));

    std::string expected = MakeModule(EUROPEAN_TABLE, c.first, c.after);
    // A row has 9 * 4 = 36 bytes, so its ninth record ends at 8 * 4 + 3 = 35. That flag must keep
    // its old value.
    for (int row = 0; row < 5; ++row)
      expected[EUROPEAN_TABLE + row * 36 + 35] = c.before;  // the ninth record
    EXPECT_TRUE(ReadWholeFile(path) == expected) << int(c.before);
    EXPECT_EQ(ReadFileTree(game.Path()).size(), 2u);  // the folder and the module
  }
}

TEST(PatchCustomizeModule, LeavesAPatchedModuleUntouched)
{
  const TemporaryFolder game;
  // There is no module yet, and that counts as success.
  EXPECT_TRUE(PatchCustomizeModule(game.Path(), true));
  const std::string path =
      game.Write("files/xqe.customize.rel", MakeModule(AMERICAN_TABLE, 1, '\x0F'));
  ASSERT_TRUE(PatchCustomizeModule(game.Path(), true));
  const auto time = std::filesystem::last_write_time(path);
  // With nothing left to switch the file must not be written again, which its time would show.
  ASSERT_TRUE(PatchCustomizeModule(game.Path(), true));
  EXPECT_EQ(std::filesystem::last_write_time(path), time);
}

TEST(PatchCustomizeModule, RefusesAShortModule)
{
  const TemporaryFolder game;
  std::string module = MakeModule(AMERICAN_TABLE, 1, '\x0F');
  // The table needs 5 * 9 * 4 = 180 bytes, so the module now ends one byte before it does.
  module.pop_back();
  const std::string path = game.Write("files/xqe.customize.rel", module);
  std::string error;
  EXPECT_FALSE(PatchCustomizeModule(game.Path(), true, &error));
  EXPECT_EQ(error, path + " is too small");
}
