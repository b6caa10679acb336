/*
 * Writes mod files and the settings of a game as JSON, loads them and checks which mods, targets
 * and actions come out and what is logged. LoadGroup turns the settings into a GraphicsModGroup,
 * and GraphicsModManager turns that group into actions looked up by texture name, projection or
 * framebuffer. Mod files have to be written before LoadGroup, which reads them at once. Messages
 * gather in the log of the fixture's video, so a test that counts lines first takes what earlier
 * steps left there.
 */
#include <filesystem>

#include <fmt/core.h>

#include "Common/Math/Matrix.h"
#include "RandomDamage.h"
#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsModGroup.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModActionFactory.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"

namespace
{
using testing::ElementsAre;
using testing::HasSubstr;

picojson::value Json(const std::string& text)
{
  picojson::value value;
  EXPECT_EQ(picojson::parse(value, text), "") << text;
  return value;
}

class ModFiles : public testing::Test
{
protected:
  std::string WriteMod(const std::string& path, std::string_view text)
  {
    return video.user_directory.Write("Load/GraphicMods/" + path, text);
  }

  // Overwrites the settings of GAME_ID and reads them through a new group, so a test can call it
  // again with other text. Mods in the game's folders join the result even when the text lists
  // none.
  GraphicsModGroup LoadGroup(std::string_view group_file)
  {
    video.user_directory.Write(fmt::format("Config/GraphicMods/{}.json", GAME_ID), group_file);
    GraphicsModGroup group(GAME_ID);
    group.Load();
    return group;
  }

  // Takes the log, so the next call sees only later messages. Counting the line ends makes a
  // second message a failure, even if the expected one is there.
  void ExpectOneLineWith(std::string_view text)
  {
    const std::string log = video.TakeLog();
    EXPECT_THAT(log, HasSubstr(std::string(text)));
    EXPECT_EQ(CountOf(log, "\n"), 1u) << log;
  }

  TestVideo video;
};

TEST_F(ModFiles, ReadsTargets)
{
  constexpr FramebufferKey KEY{528, 640, TextureFormat::RGBA8};
  // Keys hold the height before the width, so 640x528 becomes {528, 640}. A counter such as _n3 is
  // dropped, while a plain texture name stays as it is. A leading zero means octal: 0200 gives a
  // width of 128. What follows the format, as in _14_rest, is ignored.
  const std::pair<std::string, GraphicsTarget> cases[] = {
      {Target("draw_started", "tex1_8x8_$_5"), DrawStartedTarget{"tex1_8x8_$_5"}},
      {Target("draw_started", "efb1_n7"), DrawStartedTarget{"efb1"}},
      {Target("load_texture", "xfb1_n3_640x480_6"), LoadTextureTarget{"xfb1_640x480_6"}},
      {Target("create_texture", ""), CreateTextureTarget{""}},
      {Target("efb", "efb1_n000042_640x528_6"), EFBTarget{KEY}},
      {Target("efb", "efb1_0200x2_14_rest"), EFBTarget{{2, 128, TextureFormat::CMPR}}},
      {Target("xfb", "tex1_640x528_6"), XFBTarget{KEY}},
      {R"({"type": "projection", "value": "2d"})",
       ProjectionTarget{{}, ProjectionType::Orthographic}},
      {R"({"type": "projection", "value": "3d", "texture_filename": "efb1_n1_8x8_6"})",
       ProjectionTarget{"efb1_8x8_6", ProjectionType::Perspective}},
  };
  for (const auto& [text, target] : cases)
    EXPECT_TRUE(ReadGraphicsTarget(Json(text).get<picojson::object>()) == target) << text;
  EXPECT_EQ(FramebufferKeyHash()({1, 2, TextureFormat::IA8}), 0x00340007u);
}

TEST_F(ModFiles, OneFaultCostsTheModAndOneLine)
{
  const auto target = [](const std::string& text)
  { return R"({"groups": [{"targets": [)" + text + "]}]}"; };
  const auto copy = [&](const char* name) { return target(Target("efb", name)); };
  // An expected text that ends in a line break allows no further reason after it. Some inputs lie
  // just past a limit: 1 MiB of spaces after {} is two bytes too many, 4294967296 is one more than
  // 32 bits hold, and 0280 fails as octal because of its 8. 0x280x528 has two separators, so it is
  // not read as hexadecimal.
  const std::pair<std::string, const char*> cases[] = {
      {"{", "metadata.json' due to parse error: syntax error"},
      {"[]", "due to root not being an object!"},
      {"{}" + std::string(1 << 20, ' '), "due to parse error: larger than 1 MiB"},
      {R"({"groups": [1]})", "file, specified group is not a json object"},
      {R"({"features": [[]]})", "specified feature is not a json object"},
      {R"({"assets": [""]})", "specified asset is not a json object"},
      {R"({"groups": [{"name": 1}]})", "specified group's name is not a string"},
      {R"({"groups": [{"targets": {}}]})", "specified group's targets is not an array"},
      {R"({"features": [{"group": 1}]})", "specified feature's group is not a string"},
      {R"({"features": [{"action": null}]})", "specified feature's action is not a string"},
      {R"({"assets": [{}]})", "specified asset has no name"},
      {R"({"assets": [{"name": 1}]})", "specified asset has a name that is not a string"},
      {R"({"assets": [{"name": "a"}]})", "specified asset 'a' has no data"},
      {R"({"assets": [{"name": "a", "data": []}]})", "'a' has data that is not an object"},
      {R"({"assets": [{"name": "a", "data": {"k": 1}}]})",
       "'a' has data with a value for key 'k' that is not a string"},
      {target("1"), "shader configuration file, specified target is not a json object"},
      {target("{}"), "option 'type' not found"},
      {target(R"({"type": 1})"), "option 'type' is not a string type"},
      {target(R"({"type": "Projection"})"), "option 'type' is not a valid value"},
      {target(R"({"type": "xfb"})"), "option 'texture_filename' not found"},
      {target(R"({"type": "projection", "texture_filename": 1})"),
       "option 'texture_filename' is not a string type"},
      {target(R"({"type": "projection"})"), "option 'value' not found"},
      {target(R"({"type": "projection", "value": 2})"), "option 'value' is not a string type"},
      {target(R"({"type": "projection", "value": "2D"})"), "valid values are: 2d, 3d"},
      {target(Target("draw_started", "efb1_8x8_6")), "is an efb without a count"},
      {target(Target("load_texture", "xfb1")), "is a xfb without a count"},
      {copy("efb"), "value in 'texture_filename' is not valid\n"},
      {copy("efb1_640x528"), "is not valid\n"},
      {copy("efb1_n1_0x280x528_6"), "not valid, width and height separator found more matches"},
      {copy("efb1_n1_0280x528_6"), "not valid, width not a number"},
      {copy("efb1_n1_640x528_"), "not valid, underscore after height is missing or incomplete"},
      {copy("efb1_640x4294967296_6"), "not valid, height not a number"},
      {copy("efb1_640x528_six"), "not valid, texture format is not a number"},
      {copy("efb1_640x528_15"), "not valid, texture format is not valid"},
  };
  video.TakeLog();
  for (const auto& [text, message] : cases)
  {
    SCOPED_TRACE(text);
    EXPECT_FALSE(GraphicsMod::LoadFromFile(WriteMod("metadata.json", text), ModSource::User));
    ExpectOneLineWith(message);
  }

  EXPECT_FALSE(GraphicsMod::LoadFromFile(video.user_directory.Write("m", "{}"), ModSource::User));
  ExpectOneLineWith("due to it not matching the base path: " + GetModBaseFolder(ModSource::User));
}

TEST_F(ModFiles, AppliesTheSettingsOfAnEntryThatFits)
{
  // Values of the wrong type for title, features and assets do not cost the mod. It counts as
  // having one group and no features.
  WriteMod("m/metadata.json",
           R"({"meta": {"title": 1}, "groups": [{}], "features": {}, "assets": 1})");
  // An entry's settings count only if its lists are as long as the mod's own: [0] fits the one
  // group, while an empty list of groups or one feature too many leaves the mod disabled with
  // weight 0. Weights lose their fraction and wrap at 16 bits, so 3.9 gives 3, -1 gives 65535 and
  // 70000 gives 70000 - 65536 = 4464. 4294967297 gives 0, not the 1 of wrapping alone.
  const struct
  {
    const char* settings;
    bool enabled;
    u16 weight;
  } cases[] = {
      {R"("enabled": true, "weight": 3.9, "groups": [0], "features": [])", true, 3},
      {R"("enabled": 1, "weight": "5")", false, 0},
      {R"("weight": -1)", false, 65535},
      {R"("weight": 70000)", false, 4464},
      {R"("weight": 4294967297)", false, 0},
      {R"("enabled": true, "weight": 1, "groups": [])", false, 0},
      {R"("enabled": true, "features": [{}])", false, 0},
  };
  for (const auto& c : cases)
  {
    // The source is matched by case: "System" does not name the system's folder, so the file is
    // found among the user's mods.
    const GraphicsModGroup group = LoadGroup(fmt::format(
        R"({{"mods": [{{"source": "System", "path": "m/metadata.json", {}}}]}})", c.settings));
    ASSERT_EQ(group.GetModList().size(), 1u) << c.settings;
    EXPECT_EQ(group.GetModList()[0].enabled, c.enabled) << c.settings;
    EXPECT_EQ(group.GetModList()[0].weight, c.weight) << c.settings;
  }
}

TEST_F(ModFiles, AGroupHoldsTheListedModsAndThoseInTheGamesFolders)
{
  // The extension may be in capitals but the name may not: metadata.JSON counts and Metadata.json
  // does not. A folder with another name joins in if it holds an all.txt, which "any game" gets
  // below and "other game" does not. x/m.json can only come in by being listed.
  for (const std::string path :
       {"GTVE01/a/metadata.json", "GTVE01/b/metadata.json", "GTVE01/c/deep/metadata.JSON",
        "GTVE01/d/Metadata.json", "any game/metadata.json", "other game/metadata.json", "x/m.json"})
  {
    WriteMod(path, "{}");
  }
  WriteMod("any game/all.txt", "");
  video.TakeLog();

  // The number and the entry without a source are passed over in silence. The one line logged is
  // for the system's x/m.json, which was never written.
  const GraphicsModGroup group = LoadGroup(R"({"mods": [1, {"path": "x/m.json"},
      {"source": "user", "path": "x/m.json", "weight": 5},
      {"source": "system", "path": "x/m.json"},
      {"source": "user", "path": "GTVE01/b/metadata.json", "weight": 1},
      {"source": "user", "path": "GTVE01/a/metadata.json", "weight": 5}]})");
  ExpectOneLineWith(GetModBaseFolder(ModSource::System) + "x/m.json' due to parse error");
  std::vector<std::string> paths;
  for (const GraphicsMod& mod : group.GetModList())
    paths.push_back(mod.relative_path);
  // By rising weight: the two that were only found have 0 and come first, then 1, then the two of
  // weight 5 in the order of their entries.
  EXPECT_THAT(paths, ElementsAre("GTVE01/c/deep/metadata.JSON", "any game/metadata.json",
                                 "GTVE01/b/metadata.json", "x/m.json", "GTVE01/a/metadata.json"));
  EXPECT_EQ(group.FindMod(GetModBaseFolder(ModSource::User) + "x/m.json"), &group.GetModList()[3]);
  EXPECT_EQ(group.GetChangeCount(), 1u);

  // Settings that cannot be read give an empty group, without even the mods in the game's folders,
  // and the change count stays at 0.
  for (const auto& [text, message] : {std::pair{"{", "due to parse error: syntax error"},
                                      std::pair{"[]", "due to root not being an object!"}})
  {
    const GraphicsModGroup broken = LoadGroup(text);
    EXPECT_TRUE(broken.GetModList().empty());
    EXPECT_EQ(broken.GetChangeCount(), 0u);
    ExpectOneLineWith(message);
  }
}

TEST_F(ModFiles, AFileActsOnceUnderAnyOfItsPaths)
{
  const std::string file = WriteMod("GTVE01/mod/v2/metadata.json", "{}");
  // The link gives one file two paths, through current and through v2. Whether the folders, an
  // entry or two entries lead to it, the list must hold it once, or its actions would run twice.
  std::filesystem::create_directory_symlink(
      "v2", std::filesystem::path(file).parent_path().parent_path() / "current");
  const std::string listed = R"({"source": "user", "path": "GTVE01/mod/current/metadata.json"})";
  const std::string own = R"({"source": "user", "path": "GTVE01/mod/v2/metadata.json"})";
  for (const std::string& entries : {std::string(), listed, own, listed + "," + own})
    EXPECT_EQ(LoadGroup(R"({"mods": [)" + entries + "]}").GetModList().size(), 1u) << entries;
}

TEST_F(ModFiles, AFeatureFindsItsOwnGroupFirstAndThenThoseOfAllMods)
{
  const auto write = [&](const char* title, const std::string& rest)
  {
    WriteMod(fmt::format("GTVE01/{}/metadata.json", title),
             fmt::format(R"({{"meta": {{"title": "{}"}}, {}}})", title, rest));
  };
  const auto group_of = [](const char* texture)
  {
    return fmt::format(R"("groups": [{{"name": "hud", "targets": [{}]}}])",
                       Target("draw_started", texture));
  };
  // A's skip stays with A's own hud. C has no groups, so its plain "hud" gathers those of A and B,
  // while "A.hud" picks one by the mod's title. Texture a therefore gets skip, move and print, and
  // b only move. Action names are matched by case, so Print fails.
  write("A", group_of("a") + R"(, "features": [{"group": "hud", "action": "skip"}])");
  write("B", group_of("b") + R"(, "assets": [{"name": "t", "data": {"texture": "C:\\t.png"}}])");
  write("C",
        R"("features": [{"group": "hud", "action": "move"}, {"group": "A.hud", "action": "print"},
                {"group": "sky", "action": "skip"}, {"group": "hud", "action": "Print"},
                {"group": "hud", "action": "custom_pipeline", "action_data": 1}])");

  GraphicsModManager manager;
  manager.Load(LoadGroup("{}"));
  EXPECT_EQ(manager.GetDrawStartedActions("a").size(), 3u);
  EXPECT_EQ(manager.GetDrawStartedActions("b").size(), 1u);
  const std::string log = video.TakeLog();
  for (const char* const line :
       {"group 'hud' for mod 'B' is already specified by another mod.",
        "asset 't' for mod 'B' has an absolute path", "group 'sky' was not found for mod 'C'",
        "Failed to create action 'Print' for group 'hud'.",
        "'material_asset' does not have a value"})
  {
    EXPECT_EQ(CountOf(log, line), 1u) << line;
  }

  // They were only found in the folder, so they are disabled.
  bool skip = false;
  DrawStartedArguments draw{.texture_units = {}, .skip = &skip};
  manager.GetDrawStartedActions("a")[0]->OnDrawStarted(&draw);
  EXPECT_FALSE(skip);
}

TEST_F(ModFiles, ASmallFileCannotMultiplyItselfIntoAllOfTheMemory)
{
  // Each feature acts on each target of the one group, so a file with `count` of both asks for
  // count * count actions.
  const auto write = [&](const std::string& name, std::size_t title_size, int count)
  {
    std::string targets = Target("draw_started", name), features;
    const std::string feature = fmt::format(R"({{"group": "{}", "action": "skip"}})", name);
    for (int i = 1; i < count; ++i)
    {
      targets += "," + Target("draw_started", name);
      features += "," + feature;
    }
    WriteMod(
        fmt::format("GTVE01/{}/metadata.json", name),
        fmt::format(R"({{"meta": {{"title": "{}"}}, "groups": [{{"name": "{}", "targets": [{}]}}],
                              "features": [{}]}})",
                    std::string(title_size, 't'), name, targets, feature + features));
  };
  // This asks for 2000 * 2000 = 4,000,000 actions from a file well under 1 MiB.
  write("greedy", 100'000, 2000);
  write("sound", 1, 2);
  const GraphicsModGroup group = LoadGroup("{}");
  EXPECT_EQ(group.GetModList()[0].title.size(), 256u);

  GraphicsModManager manager;
  video.TakeLog();
  manager.Load(group);
  ExpectOneLineWith("have too many targets");
  // The limit is for each mod: the greedy one is cut off at a million, and the next still gets its
  // 2 * 2 = 4.
  EXPECT_EQ(manager.GetDrawStartedActions("greedy").size(), 1'000'000u);
  EXPECT_EQ(manager.GetDrawStartedActions("sound").size(), 4u);
}

// Valid throughout. Move has to stay the first feature, because the next test runs the first
// action, and the EFB target has to keep the size and format that SurviveRandomDamage looks up.
const std::string SOUND_MOD = R"({"meta": {"title": "T", "author": "A", "description": "D"},
  "groups": [{"name": "g", "targets": [{"type": "efb", "texture_filename": "efb1_n1_640x528_6"},
      {"type": "draw_started", "texture_filename": "xfb1_n1_8x8_6"},
      {"type": "projection", "value": "2d", "texture_filename": "hud"}]}],
  "features": [{"group": "g", "action": "move", "action_data": {"X": 2, "Y": 3, "Z": 4}},
      {"group": "g", "action": "scale", "action_data": {"X": 2, "Y": 3, "Z": 4}},
      {"group": "g", "action": "custom_pipeline", "action_data": {"material_asset": "m"}}],
  "assets": [{"name": "m", "data": {"metadata": "m.json"}}]})";
const std::string SOUND_GROUP =
    R"({"mods": [{"source": "user", "path": "m/metadata.json", "enabled": true, "weight": 3}]})";

TEST_F(ModFiles, AMoveActsOnAProjectionWithItsTexture)
{
  WriteMod("m/metadata.json", SOUND_MOD);
  GraphicsModManager manager;
  manager.Load(LoadGroup(SOUND_GROUP));
  const auto actions = manager.GetProjectionTextureActions(ProjectionType::Orthographic, "hud");
  ASSERT_EQ(actions.size(), 3u);

  Common::Matrix44 matrix = Common::Matrix44::Identity();
  ProjectionArguments projection{&matrix};
  actions[0]->OnProjectionAndTexture(&projection);
  // The last column of the first three rows holds the translation, so the identity has been moved
  // by exactly X, Y and Z.
  EXPECT_THAT((std::array{matrix.data[3], matrix.data[7], matrix.data[11]}), ElementsAre(2, 3, 4));
}

TEST_F(ModFiles, SurviveRandomDamage)
{
  std::mt19937 random(17);
  int accepted = 0;
  for (int round = 0; round < 1000; ++round)
  {
    // One round in four damages the settings and leaves the mod sound, and the others do the
    // reverse, so a fault in one file cannot hide how the other is handled.
    const bool in_the_group = round % 4 == 0;
    WriteMod("m/metadata.json", in_the_group ? SOUND_MOD : WithRandomJsonDamage(SOUND_MOD, random));
    GraphicsModManager manager;
    manager.Load(LoadGroup(in_the_group ? WithRandomJsonDamage(SOUND_GROUP, random) : SOUND_GROUP));
    accepted += !manager.GetEFBActions({528, 640, TextureFormat::RGBA8}).empty();
  }
  // If nearly all rounds were refused, or nearly all accepted, the loop would try little more than
  // one of the two paths.
  EXPECT_GT(accepted, 100);
  EXPECT_LT(accepted, 900);
}
}  // namespace
