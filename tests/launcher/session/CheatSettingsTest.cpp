/*
 * Checks how chosen cheats get into the emulator's settings and the game's own settings file, and
 * that they leave again without harm to the player's lines. The first test writes three times into
 * the same two files, so each step starts from the result of the last. The second test holds the
 * built-in codes against a table of known lengths and first lines, since one wrong digit or lost
 * line would be hard to see.
 */
#include "launcher/session/CheatSettings.h"

#include <set>

#include <gmock/gmock.h>

#include "Common/Text.h"
#include "FileTree.h"
#include "TemporaryFolder.h"
#include "launcher/settings/BuiltinCheats.h"

using namespace Launcher;

TEST(CheatSettings, AreAddedToWhatThePlayerWrote)
{
  const TemporaryFolder user;
  // Section and key are found in spite of their case, so the line is replaced and no second one is
  // added.
  const std::string emulator =
      user.Write("Config/Pelorin.ini", "[core]\nA = 1\nenablecheats=False\n");
  const std::string game = user.Write("GameSettings/GXQP01.ini",
                                      "# mine\n"
                                      "[Gecko]\n"
                                      "$My code\n"
                                      "01234567 89ABCDEF\n"
                                      "$Super Top Speed (All Machines) [Brenlo]\n"
                                      "02345678 00000000\n"
                                      "\n"
                                      "[Gecko_Enabled]\n"
                                      "$My code\n"
                                      "$Super Top Speed (All Machines) [Brenlo]\n"
                                      "[Video]\n"
                                      "X = 1\n");
  // The launcher offers the second code, but has no text for it.
  const std::string untouched = ReadWholeFile(game);
  // The last one has no code for this disc, and the set that unlocks all has none yet.
  ASSERT_TRUE(WriteCheatSettings(user.Path(), true, {"mute_bgm", "keep_stage_music_final_lap"}));
  EXPECT_EQ(ReadWholeFile(emulator), "[core]\nA = 1\nEnableCheats = True\n");
  // The new code goes to the top of its section, before the player's codes, and its name to the
  // top of the enabled ones. The file is for GXQP01, so the European text of "mute_bgm" is used.
  // Missing sections are added at the end.
  const std::string with_cheat =
      "# mine\n"
      "[Gecko]\n"
      "$Mute In-Game Background Music (SFX Only) [Brenlo]\n"
      "0217BEFC 0000FE70\n"
      "$My code\n"
      "01234567 89ABCDEF\n"
      "$Super Top Speed (All Machines) [Brenlo]\n"
      "02345678 00000000\n"
      "\n"
      "[Gecko_Enabled]\n"
      "$Mute In-Game Background Music (SFX Only) [Brenlo]\n"
      "$My code\n"
      "$Super Top Speed (All Machines) [Brenlo]\n"
      "[Video]\n"
      "X = 1\n"
      "[Core]\n"
      "PAL60 = True\n"
      "[ActionReplay_Enabled]\n";
  EXPECT_EQ(ReadWholeFile(game), with_cheat);
  // Writing the same cheat again must not double its lines.
  ASSERT_TRUE(WriteCheatSettings(user.Path(), false, {"mute_bgm"}));
  EXPECT_EQ(ReadWholeFile(game), with_cheat);

  // Without cheats the launcher's own lines leave both Gecko sections. The player's code of the
  // same name as an offered one stays, and so do the two sections added at the end.
  ASSERT_TRUE(WriteCheatSettings(user.Path(), false, {}));
  EXPECT_EQ(ReadWholeFile(emulator), "[core]\nA = 1\nEnableCheats = False\n");
  EXPECT_EQ(ReadWholeFile(game), untouched + "[Core]\nPAL60 = True\n[ActionReplay_Enabled]\n");
}

// Whoever adds a missing code finds out here whether it is the right one.
TEST(BuiltinCheats, HaveCodesOfTheKnownLengthAndStart)
{
  // The rows must stand in the order of the built-in cheats, as both are walked with one index.
  // Zero lines and an empty start mean that no code is known for that disc.
  const struct
  {
    const char* id;
    std::size_t american_lines;
    const char* american_start;
    std::size_t european_lines;
    const char* european_start;
  } known[] = {
      {"ax_arcade_mode", 83, "06003F30 00000284", 83, "06003F30 00000288"},
      {"story_mode_cup", 13, "48000000 800030C8", 13, "48000000 800030C8"},
      {"hidden_ac_modes", 27, "04004D24 806D8374", 11, "48000000 801AA33C"},
      {"beta_vs_battle", 6, "48000000 800030C8", 6, "48000000 800030C8"},
      {"gachinko_difficulty", 6, "48000000 800030C8", 0, ""},
      {"infinite_energy", 15, "C201AFA4 0000000A", 15, "C201B904 0000000A"},
      {"boost_from_lap_1", 4, "48000000 800030C8", 4, "48000000 801A9B84"},
      {"track_restore", 4, "48000000 800030C8", 4, "48000000 801A9B84"},
      {"infinite_story_time", 6, "48000000 800030C8", 6, "48000000 800030C8"},
      {"super_top_speed", 5, "48000000 800030C8", 5, "48000000 800030C8"},
      {"widescreen_camera_fix", 5, "48000000 800030C8", 4, "48000000 800030C8"},
      {"ultrawide_21_9_pal", 6, "48000000 800030C8", 5, "48000000 800030C8"},
      {"disable_low_energy_alerts", 7, "48000000 800030C8", 0, ""},
      {"keep_stage_music_final_lap", 4, "48000000 800030C8", 0, ""},
      {"mute_bgm", 1, "02178CFC 0000FE70", 1, "0217BEFC 0000FE70"},
      {"hud_toggle_shortcut", 8, "48000000 800030C8", 0, ""},
  };
  const auto cheats = GetBuiltinCheats();
  ASSERT_EQ(cheats.size(), std::size(known));
  for (std::size_t i = 0; i < cheats.size(); ++i)
  {
    EXPECT_EQ(cheats[i].id, known[i].id);
    for (const auto& [code, lines, start] :
         {std::tuple(cheats[i].code_gxqe01, known[i].american_lines, known[i].american_start),
          std::tuple(cheats[i].code_gxqp01, known[i].european_lines, known[i].european_start)})
    {
      // A code that is still empty passes even if the table knows its length. One that is filled
      // in where the table says 0 fails on its size.
      if (code.empty())
        continue;
      // A line takes 8 + 1 + 8 characters and its newline, so 18; the last line needs its newline
      // too. The 13 lines of "story_mode_cup" make 234.
      EXPECT_EQ(code.size(), lines * 18) << known[i].id;
      EXPECT_TRUE(code.starts_with(start)) << known[i].id;
      for (const std::string& line : Common::SplitString(code, '\n'))
        EXPECT_THAT(line, testing::MatchesRegex("[0-9A-F]{8} [0-9A-F]{8}")) << known[i].id;
    }
  }
}
