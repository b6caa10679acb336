/*
 * Exercises layered settings: reading them, writing them to a layer, callbacks on changes, and
 * loading and saving the ini files below the user directory. The layers and the user directory are
 * global and shared by the tests, so the fixture resets both after each test. A static object also
 * uses settings before main and after it, and a test checks what it noted.
 */
#include <cstdlib>
#include <vector>

#include <gmock/gmock.h>

#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Log.h"
#include "SettingTest.h"
#include "TemporaryFolder.h"

using namespace Config;
using testing::ElementsAre;

namespace
{
/// Reads and writes settings of another file before `main` and after it.
struct EarlyAndLate
{
  // Runs during static initialisation, perhaps ahead of the initialisers in the file that defines
  // the settings, so the settings must work without any run-time construction.
  EarlyAndLate()
  {
    Common::Log::LogDispatcher::Create();
    SetOnLayer(LayerKind::CurrentRun, WRITTEN_EARLY, 5);
    text = DEFAULT_TEXT.Get();
    number = WRITTEN_EARLY.Get();
    Common::Log::LogDispatcher::Destroy();
  }
  ~EarlyAndLate()
  {
    SetOnLayer(LayerKind::CurrentRun, WRITTEN_EARLY, 6);
    // After main no test can report a failure any more, so the process is aborted instead.
    if (DEFAULT_TEXT.Get() != text || WRITTEN_EARLY.Get() != 6)
      std::abort();
  }
  std::string text;
  int number;
} s_early_and_late;

const SettingLocation NUMBER_LOCATION{SettingSystem::Main, "Test", "Number"};

class SettingTest : public testing::Test
{
protected:
  // Without this, values written by one test would show up in the next, and later saves would
  // still go to the folder that this test chose.
  ~SettingTest() override
  {
    ClearLayers();
    FileUtil::SetUserDirectory("");
  }
};
}  // namespace

TEST_F(SettingTest, CanBeReadBeforeMain)
{
  // These are copies taken in the constructor, so it doesn't matter whether other tests have
  // cleared the layers since.
  EXPECT_EQ(s_early_and_late.text, "a default that is too long for a short string");
  EXPECT_EQ(s_early_and_late.number, 5);
}

TEST_F(SettingTest, TheHighestLayerWins)
{
  const Setting<int> number{NUMBER_LOCATION, 1};
  // Section and key are compared without regard to case, so this is the same place as above. Its
  // own default of 2 would show if it were not.
  const Setting<int> same_place{{SettingSystem::Main, "TEST", "number"}, 2};
  const Setting<int> other_system{{SettingSystem::Graphics, "Test", "Number"}, 3};
  EXPECT_EQ(number.Get(), 1);
  SetOnLayer(LayerKind::CurrentRun, number, 10);
  // Written later but to a lower layer, so it stays hidden behind the 10: the layer decides, not
  // the order of writing.
  SetOnLayer(LayerKind::Base, number, 11);
  EXPECT_EQ(number.Get(), 10);
  EXPECT_EQ(same_place.Get(), 10);
  EXPECT_EQ(other_system.Get(), 3);
}

TEST_F(SettingTest, EveryTypeComesBackAsItWasSet)
{
  // Needs a key that has no value yet, as the default is expected first. Each value is then
  // written and read back in turn, over the one before.
  const auto check = [](const auto& setting, auto default_value, auto... values)
  {
    EXPECT_EQ(setting.Get(), default_value);
    const auto set = [&](auto value)
    {
      SetOnLayer(LayerKind::Base, setting, value);
      EXPECT_EQ(setting.Get(), value);
    };
    (set(values), ...);
  };
  const auto at = [](const char* key) { return SettingLocation{SettingSystem::Main, "Test", key}; };
  check(Setting<bool>{at("bool"), true}, true, false, true);
  // The lowest int is written as a difference because 2147483648 doesn't fit an int, so its
  // negation would have a wider type.
  check(Setting<int>{at("int"), -1}, -1, -2147483647 - 1, 2147483647, 0);
  check(Setting<u16>{at("u16"), 65535}, 65535, u16(0), u16(65535));
  check(Setting<float>{at("float"), -0.5f}, -0.5f, 0.1f, 1e-30f, -3e38f);
  // The last value set for this key was true, and this is the text it is stored as.
  EXPECT_EQ(FindRawValue(at("bool")), "True");

  // What can't be read counts as absent.
  SetOnLayer(LayerKind::Base, Setting<std::string>{at("int"), ""}, "many");
  EXPECT_EQ((Setting<int>{at("int"), 7}.Get()), 7);
}

TEST_F(SettingTest, AChangeDuringAReadIsNotLost)
{
  // The default is worked out between looking into the layers and filling the cache.
  static constinit const Setting<int> number{NUMBER_LOCATION, +[]
                                                              {
                                                                // The lambda captures nothing, so that it can become
                                                                // a plain function pointer. It can name the setting
                                                                // only because that is static.
                                                                SetOnLayer(LayerKind::Base, number,
                                                                           2);
                                                                return 1;
                                                              }};
  // This read finds no value, calls the default function, which writes 2, and still returns the 1
  // it was given. If it also cached that 1 as current, the next read would miss the 2.
  EXPECT_EQ(number.Get(), 1);
  EXPECT_EQ(number.Get(), 2);
}

TEST_F(SettingTest, CallbacksMayChangeSettingsAndCallbacks)
{
  const Setting<int> number{NUMBER_LOCATION, 0};
  std::vector<int> seen;
  u64 second = 0;
  const u64 first = AddChangeCallback(
      [&]
      {
        seen.push_back(number.Get());
        if (number.Get() < 3)
          SetOnLayer(LayerKind::Base, number, number.Get() + 1);
        // The innermost call gets here first. Setting 1 notes 1 and sets 2, which notes 2 and sets
        // 3, which notes 3 and goes on to this line. The outer calls then remove an id that is
        // already gone.
        RemoveChangeCallback(first);
        // Zero stands for "not added yet", so that the outer calls don't add a second copy.
        if (!second)
          second = AddChangeCallback([&] { seen.push_back(100 + number.Get()); });
      });
  SetOnLayer(LayerKind::Base, number, 1);
  // The callback added during the change was not run for it, or a 103 would follow.
  EXPECT_THAT(seen, ElementsAre(1, 2, 3));
  SetOnLayer(LayerKind::Base, number, 3);  // no change
  SetOnLayer(LayerKind::Base, number, 4);
  EXPECT_THAT(seen, ElementsAre(1, 2, 3, 104));
  RemoveChangeCallback(second);
  RemoveChangeCallback(12345);
  SetOnLayer(LayerKind::Base, number, 5);
  EXPECT_EQ(seen.size(), 4u);
}

TEST_F(SettingTest, CpuThreadCallbacksRunOnceForAllChanges)
{
  const Setting<int> number{NUMBER_LOCATION, 0};
  int runs = 0;
  // Uses up whatever earlier changes may have left waiting, so that it isn't counted below.
  RunCpuThreadCallbacks();
  const u64 id = AddCpuThreadCallback([&] { ++runs; });
  SetOnLayer(LayerKind::Base, number, 1);
  SetOnLayer(LayerKind::Base, number, 2);
  EXPECT_EQ(runs, 0);
  RunCpuThreadCallbacks();
  RunCpuThreadCallbacks();
  EXPECT_EQ(runs, 1);
  RemoveCpuThreadCallback(id);
}

TEST_F(SettingTest, SavingKeepsWhatOthersWroteInTheFile)
{
  const Setting<int> speed{{SettingSystem::Main, "Core", "Speed"}, 0};
  const Setting<int> size{{SettingSystem::Main, "Core", "Size"}, 0};
  const Setting<bool> fps{{SettingSystem::Graphics, "Settings", "ShowFPS"}, false};
  const TemporaryFolder folder;
  SaveAllLayers();  // nowhere to go: nothing happens
  ASSERT_TRUE(FileUtil::SetUserDirectory(folder.Path()));
  folder.Write("Config/Pelorin.ini", "[Core]\nSpeed = 1\nSize = 1\n");
  LoadLayers();
  EXPECT_EQ(speed.Get(), 1);

  SetOnLayer(LayerKind::Base, speed, 2);
  SetOnLayer(LayerKind::CurrentRun, size, 9);
  SetOnLayer(LayerKind::Base, fps, true);
  // Another program rewrites the file between loading and saving. Speed was changed in Base, so
  // its 2 replaces the 1. Size was changed for the current run only, which is not saved, so the
  // other program's 5 stays, as do its comment and its spelling of the section.
  folder.Write("Config/Pelorin.ini", "# the launcher was here\n[core]\nspeed = 1\nSize = 5\n");
  SaveAllLayers();

  std::string contents;
  EXPECT_TRUE(FileUtil::LoadFileContents(folder / "Config/Pelorin.ini", &contents));
  EXPECT_EQ(contents, "# the launcher was here\n[core]\nSpeed = 2\nSize = 5\n");
  EXPECT_TRUE(FileUtil::LoadFileContents(folder / "Config/Graphics.ini", &contents));
  EXPECT_EQ(contents, "[Settings]\nShowFPS = True\n");
}

TEST_F(SettingTest, WhatCouldNotBeSavedWaitsForTheNextTime)
{
  const Setting<int> speed{{SettingSystem::Main, "Core", "Speed"}, 0};
  const TemporaryFolder folder;
  ASSERT_TRUE(FileUtil::SetUserDirectory(folder.Path()));
  SetOnLayer(LayerKind::Base, speed, 2);
  const std::string file = folder / "Config/Pelorin.ini";
  // A folder in the place of the file makes the first save fail. The change has to stay marked as
  // unsaved, or the second save would write nothing and loading would not bring back the 2.
  ASSERT_TRUE(FileUtil::CreateDir(file));
  SaveAllLayers();
  ASSERT_TRUE(FileUtil::DeleteDirRecursively(file));
  SaveAllLayers();
  LoadLayers();
  EXPECT_EQ(speed.Get(), 2);
}
