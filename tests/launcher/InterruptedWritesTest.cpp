/*
 * Puts the launcher's file writers through a full disk and through sudden kills. A table pairs
 * each file with a function that writes one of two contents. The test first records both contents
 * as references, then disturbs the writes and compares what is on disk with them. All writers
 * share one temporary user folder.
 */
#include <gtest/gtest.h>

#include "Common/Files/FileUtil.h"
#include "FileTree.h"
#include "TemporaryFolder.h"
#include "launcher/Interruptions.h"
#include "launcher/controllers/ControllerProfile.h"
#include "launcher/controllers/ProfileEdits.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/PatchCustomizeModule.h"
#include "launcher/mods/GraphicsModConfig.h"
#include "launcher/mods/ModLibrary.h"
#include "launcher/session/CheatSettings.h"
#include "launcher/settings/FrontendSettings.h"

using namespace Launcher;

// A kill at any moment or a full disk leaves the old file or the new one, never a part.
TEST(InterruptedWrites, LoseNoFile)
{
  const TemporaryFolder user;
  std::string customize_module(190452 + 180, '\x0F');
  customize_module[190452] = 1;

  // Each writes one of two contents.
  const struct
  {
    const char* file;
    std::function<bool(bool changed)> write;
  } writers[] = {
      {"config.ini",
       [&](bool changed)
       {
         FrontendSettings settings;
         settings.resolution = changed ? "1280x720" : "640x480";
         return SaveFrontendSettings(user.Path(), settings);
       }},
      {"GameSettings/GXQE01.ini",
       [&](bool changed) {
         return WriteCheatSettings(user.Path(), false, {changed ? "mute_bgm" : "track_restore"});
       }},
      {"Config/GCPadNew.ini",
       [&](bool changed)
       {
         const std::string devices[] = {std::string(KEYBOARD_DEVICE)};
         // The profile is created only once. Later calls just switch the boost in the existing
         // file.
         return (FileUtil::Exists(GetProfilePath(user.Path())) ||
                 WriteControllerProfile(user.Path(), devices)) &&
                ApplyBoostOnX(user.Path(), changed);
       }},
      {"Config/morvin-mods.txt",
       [&](bool changed) {
         return SaveModList(user.Path(), {{"/a/mod/in/a/folder", ModKind::TexturePack, changed}});
       }},
      {"Config/GraphicMods/GXQE01.json",
       [&](bool changed) {
         return WriteGraphicsModConfig(user.Path(), "GXQE01", {{"", "", "", false, "a", changed}});
       }},
      {"default-game.txt",
       [&](bool changed) { return SaveDefaultGame(user.Path(), changed ? "/new/game" : "/game"); }},
      {"game/files/xqe.customize.rel",
       [&](bool changed)
       {
         // Patching needs a module to work on, so the first call lays one down and later calls
         // patch the result of the one before.
         if (!FileUtil::Exists(user / "game/files/xqe.customize.rel"))
           user.Write("game/files/xqe.customize.rel", customize_module);
         return PatchCustomizeModule(user / "game", changed);
       }},
  };
  for (const auto& writer : writers)
  {
    ASSERT_TRUE(writer.write(true)) << writer.file;
    const std::string changed = ReadWholeFile(user / writer.file);
    // Written second, so the file holds the unchanged contents when the disk fills up.
    ASSERT_TRUE(writer.write(false));
    const std::string unchanged = ReadWholeFile(user / writer.file);
    // With equal contents the checks below couldn't tell an old file from a new one.
    ASSERT_NE(changed, unchanged) << writer.file;

    {
      // No file can grow past 8 bytes inside this block. Its end restores the limit, which the
      // later writes need.
      const FullDisk full_disk(8);
      EXPECT_FALSE(writer.write(true)) << writer.file;
    }
    EXPECT_TRUE(ReadWholeFile(user / writer.file) == unchanged) << writer.file;

    for (int i = 1; i <= 10; ++i)
    {
      // Delays run from 777 to 7770 microseconds, so the kill can fall at different points of a
      // write. The loop never ends by itself; it runs in a child process, whose file changes
      // remain after its death.
      RunAndKill(std::chrono::microseconds(777 * i),
                 [&]
                 {
                   for (bool change = true;; change = !change)
                     writer.write(change);
                 });
      const std::string text = ReadWholeFile(user / writer.file);
      EXPECT_TRUE(text == changed || text == unchanged) << writer.file;
      // Whatever the killed process left behind must not block the next write. Odd rounds leave
      // the changed contents and even rounds the unchanged ones.
      EXPECT_TRUE(writer.write(i % 2)) << writer.file;
    }
  }
}
