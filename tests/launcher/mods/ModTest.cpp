/*
 * Checks the life of a mod: it is added to a list, linked into the emulator's Load folder,
 * switched off, saved and loaded again. The fixture holds a user directory, the list of entries,
 * the settings and the last error, and Add and Apply work on these shared members. Tests therefore
 * add first, then apply, then look at the links, the settings and the JSON file that enables
 * graphics mods. Several tests also make sure that the mods' own folders and entries written by
 * others survive.
 */
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "FileTree.h"
#include "RefuseCall.h"
#include "TemporaryFolder.h"
#include "launcher/mods/GraphicsModConfig.h"
#include "launcher/mods/ModActivation.h"
#include "launcher/mods/ModChoices.h"

using namespace Launcher;
namespace fs = std::filesystem;

namespace
{
constexpr char ID[] = "GXQE01";

// A directory iterator gives no fixed order, so the names are sorted to be comparable.
std::vector<std::string> ListNames(const fs::path& folder)
{
  std::vector<std::string> names;
  for (const auto& entry : fs::directory_iterator(folder))
    names.push_back(entry.path().filename());
  std::ranges::sort(names);
  return names;
}

/// A user directory, and mods that lie elsewhere.
struct Mods : testing::Test
{
  TemporaryFolder folder;
  // The members are initialized in the order of their declaration: this needs the folder above it,
  // and the two Load folders and the settings need this.
  fs::path user = folder / "user";
  fs::path textures = GetTexturesLoadFolder(user, ID);
  fs::path graphics = GetGraphicModsLoadFolder(user, ID);
  std::vector<ModEntry> entries;
  FrontendSettings settings = LoadFrontendSettings(user, true);
  std::string error;

  // The path is relative to the temporary folder; an empty one means that folder itself.
  bool Add(const std::string& path) { return AddModFolder(user, folder / path, &entries, &error); }
  bool Apply() { return ApplyMods(user, ID, entries, &settings, &error); }
};
}  // namespace

TEST_F(Mods, AreLinkedWhileTheirFoldersStay)
{
  folder.Write("mods/a/Pack/sub/tex1_8x8.png", "a");
  folder.Write("mods/b/Pack/tex1_8x8.dds", "b");
  folder.Write("mods/Glow/metadata.json", R"({"meta": {"title": "Glow"}})");
  folder.Write("mods/Off/tex1_8x8.dds", "off");
  const auto before = ReadFileTree(folder / "mods");

  ASSERT_TRUE(Add("mods/a/Pack/")) << error;
  // The detour must be gone from the stored path: the link is expected to point to "mods/b/Pack".
  ASSERT_TRUE(Add("mods/b/../b/Pack")) << error;
  ASSERT_TRUE(Add("mods/Glow")) << error;
  ASSERT_TRUE(Add("mods/Off")) << error;
  entries[3].enabled = false;
  // An entry that is switched on but whose folder is missing must neither get a link nor make
  // Apply fail.
  entries.push_back({folder / "mods/Gone", ModKind::TexturePack, true, false});
  fs::create_directories(textures / "By hand");

  // The second round must recognize the links of the first, or the packs would pile up under new
  // numbers.
  for (int i = 0; i < 2; ++i)
  {
    ASSERT_TRUE(Apply()) << error;
    EXPECT_THAT(ListNames(textures), testing::ElementsAre("By hand", "Pack", "Pack (2)"));
    // Both packs are called "Pack", so the second gets a number in its link's name.
    EXPECT_EQ(fs::read_symlink(textures / "Pack (2)"), folder / "mods/b/Pack");
    EXPECT_THAT(ListNames(graphics), testing::ElementsAre("Glow"));
    EXPECT_EQ(ReadFileTree(folder / "mods"), before);
  }
  EXPECT_TRUE(settings.custom_textures && settings.graphics_mods);
  EXPECT_TRUE(LoadFrontendSettings(user, false) == settings);
  // The path leads through the link, not to where it points.
  EXPECT_EQ(ReadWholeFile(GetGraphicsModConfigPath(user, ID)), R"({
  "mods": [
    {
      "enabled": true,
      "path": "GXQE01\/Glow\/metadata.json",
      "source": "user"
    }
  ]
}
)");

  entries.clear();
  // With an empty list the links go, but the folder that was made by hand stays.
  ASSERT_TRUE(Apply()) << error;
  EXPECT_THAT(ListNames(textures), testing::ElementsAre("By hand"));
  EXPECT_FALSE(settings.graphics_mods);
  EXPECT_EQ(ReadFileTree(folder / "mods"), before);
}

TEST_F(Mods, AreAddedOnlyWhenTheyCanBeUsed)
{
  folder.Write("Pack/tex1_8x8.png", "");
  // Neither file of this folder counts: the ending must be in lower case, and "tex1.png" lacks the
  // underscore.
  folder.Write("None/tex1_8x8.PNG", "");
  folder.Write("None/tex1.png", "");
  folder.Write("user/Load/Textures/GXQE01/Inside/tex1_8x8.png", "");
  fs::create_directory_symlink(folder / "Pack", folder / "Same");

  EXPECT_TRUE(Add("Pack"));
  // A folder counts as listed when it leads to the same place, be it by a trailing slash or a
  // link. A folder around the Load folder is refused too, since its link would lie inside the
  // folder it points to.
  const std::pair<const char*, const char*> cases[] = {
      {"Pack/", "Pack is already in the list."},
      {"Same", "Same is already in the list."},
      {"None", "No mod found in None: expected tex1_*.dds/.png files or a metadata.json."},
      {"user/Load/Textures/GXQE01/Inside",
       "That folder is already installed in Pelorin's Load folder."},
      {"user/Load", "That folder contains Pelorin's Load folder."},
      {"user", "That folder contains Pelorin's Load folder."},
      {"", "That folder contains Pelorin's Load folder."},
  };
  for (const auto& [path, expected] : cases)
  {
    EXPECT_FALSE(Add(path)) << path;
    EXPECT_EQ(error, expected);
  }
  EXPECT_EQ(entries.size(), 1u);
}

// A prefix of the Windows compatibility layer has a link to "/" in it.
TEST_F(Mods, WithLinksInCirclesAreSearchedOnce)
{
  // The first file belongs to the mod, the second can be reached only through the links "root" and
  // "above".
  folder.Write("mod/inner/metadata.json", "{}");
  folder.Write("elsewhere/metadata.json", "{}");
  fs::create_directory_symlink("/", folder / "mod/root");
  fs::create_directory_symlink(folder.Path(), folder / "mod/above");
  fs::create_directory_symlink(folder / "mod/inner", folder / "mod/twin");
  // Apply links the mod into the user directory, so this link closes a circle from inside the mod.
  fs::create_directory_symlink(user, folder / "mod/inner/user");
  ASSERT_TRUE(Add("mod")) << error;
  ASSERT_TRUE(Apply()) << error;
  const std::vector<GraphicsModEntry> mods = CollectGraphicsModEntries(user, {}, ID);
  // "twin" must not make a second entry, and "elsewhere" must not appear at all.
  ASSERT_EQ(mods.size(), 1u);
  EXPECT_EQ(mods[0].path, "GXQE01/mod/inner/metadata.json");
  // The metadata has no title, so the name of its folder takes its place.
  EXPECT_EQ(mods[0].title, "inner");
}

TEST_F(Mods, GoByTheirOwnFoldersAndNotByLinksInThem)
{
  folder.Write("mod/v2/metadata.json", "{}");
  // The link sorts before "v2" and leads to the same file, so taking the first path found would
  // give the wrong one.
  fs::create_directory_symlink("v2", folder / "mod/current");
  ASSERT_TRUE(Add("mod")) << error;
  ASSERT_TRUE(Apply()) << error;
  const std::vector<GraphicsModEntry> mods = CollectGraphicsModEntries(user, {}, ID);
  ASSERT_EQ(mods.size(), 1u);
  EXPECT_EQ(mods[0].path, "GXQE01/mod/v2/metadata.json");
}

TEST_F(Mods, ThatCannotBeReadAreNamedWhileTheOthersAct)
{
  folder.Write("Typo/metadata.json", "{\n  \"meta\": {,}\n}");
  ASSERT_TRUE(Add("Typo")) << error;
  // A mod that can't be read doesn't make Apply fail; the message in error is the only sign. With
  // no usable graphics mod, that setting stays off.
  EXPECT_TRUE(Apply());
  EXPECT_EQ(error, folder / "Typo/metadata.json can't be used: syntax error at line 2");
  EXPECT_FALSE(settings.graphics_mods);

  folder.Write("Sound/metadata.json", "{}");
  folder.Write("List/metadata.json", "[]");
  ASSERT_TRUE(Add("Sound")) << error;
  ASSERT_TRUE(Add("List")) << error;
  // Messages are added below what error already holds. They come in the order of the paths, so
  // "List" is named before "Typo" although it was added later.
  error = "Before.";
  EXPECT_TRUE(Apply());
  // The slash binds before the plus, so the text of each message is simply joined on behind the
  // folder's path.
  EXPECT_EQ(error, "Before.\n" + folder / "List/metadata.json can't be used: it holds no object\n" +
                       folder / "Typo/metadata.json can't be used: syntax error at line 2");
  EXPECT_TRUE(settings.graphics_mods);
}

TEST_F(Mods, KeepTheirListBetweenStarts)
{
  // Only the first two tabs separate fields, so the first path keeps its own tab. Case matters:
  // "ON" reads as off and "Graphics" as a texture pack. The line with two fields and the empty
  // line are skipped.
  folder.Write("user/Config/morvin-mods.txt",
               "on\tgraphics\t/a\tb\nON\tGraphics\t/c\nbad\tline\n\n");
  fs::create_directories(textures / "By hand");
  fs::create_directories(graphics);
  // Links in the Load folder are not listed as mods, unlike the real folder "By hand".
  fs::create_directory_symlink("/nowhere", graphics / "Link");

  const std::vector<ModEntry> expected{
      {"/a\tb", ModKind::GraphicsModFolder, true, false},
      {"/c", ModKind::TexturePack, false, false},
      {textures / "By hand", ModKind::TexturePack, true, true},
  };
  EXPECT_EQ(LoadModList(user, ID), expected);
  ASSERT_TRUE(SaveModList(user, expected));
  // "By hand" is not written, as it is found in the Load folder again on the next start.
  EXPECT_EQ(ReadWholeFile(GetModListPath(user)), "on\tgraphics\t/a\tb\noff\ttextures\t/c\n");
  EXPECT_EQ(LoadModList(user, ID), expected);
}

TEST_F(Mods, MoveOutOfTheLoadFolderToBeSwitchedOff)
{
  folder.Write("user/Mods/Pack/other", "");
  // The link leads nowhere but still takes the name, so a check that follows links would wrongly
  // find "Pack (2)" free. The first free name is "Pack (3)".
  fs::create_directory_symlink("/nowhere", user / "Mods/Pack (2)");
  folder.Write("user/Mods/.morvin-tmp/half a mod", "");

  // The second time the game's Load folder lies on another disk, where there is one. What a killed
  // launcher left of such a move goes then.
  const TemporaryFolder memory_disk;
  // Only the unique name of memory_disk is used, for a folder on the file system in memory.
  const fs::path other_disk = fs::path("/dev/shm") / memory_disk.Path().filename();
  for (const char* name : {"Pack (3)", "Pack (4)"})
  {
    folder.Write("user/Load/Textures/GXQE01/Pack/sub/tex1_8x8.png", "texture");
    entries = LoadModList(user, ID);
    ASSERT_EQ(entries.size(), 1u);
    ASSERT_TRUE(SwitchMod(user, &entries[0], false, &error)) << error;
    EXPECT_EQ(entries[0], (ModEntry{user / "Mods" / name, ModKind::TexturePack, false, false}));
    EXPECT_EQ(ReadWholeFile(user / "Mods" / name / "sub/tex1_8x8.png"), "texture");
    EXPECT_TRUE(fs::is_empty(textures));

    std::error_code no_such_disk;
    fs::remove(textures);
    // After the first round this replaces the Load folder by a link to the other disk. After the
    // second the folder exists already, so no link is made here; without such a disk both rounds
    // run on the same one.
    if (fs::create_directory(other_disk, no_such_disk))
      fs::create_directory_symlink(other_disk, textures);
  }
  if (fs::exists(other_disk))
  {
    // The original goes only once its copy outlasts a power cut.
    fs::create_directory_symlink(other_disk, textures);
    folder.Write("user/Load/Textures/GXQE01/Pack/tex1_8x8.png", "texture");
    ModEntry mod{textures / "Pack", ModKind::TexturePack, true, true};
    // This runs in the child process of EXPECT_EXIT, so the refused call and changes to mod don't
    // reach the rest of the test.
    const auto move = [&]
    {
      RefuseCall(SYS_syncfs, EIO);
      // The result becomes the exit code: false gives 0. ExitedWithCode(0) below therefore demands
      // that the switch failed.
      _exit(SwitchMod(user, &mod, false, &error));
    };
    EXPECT_EXIT(move(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ReadWholeFile(mod.path / "tex1_8x8.png"), "texture");
    fs::remove_all(other_disk);
  }
  // These are "Pack" and its numbers 2 to 4, so the temporary folder with half a mod must be gone.
  EXPECT_EQ(ListNames(user / "Mods").size(), 4u);

  ModEntry gone{textures / "Gone", ModKind::TexturePack, true, true};
  EXPECT_FALSE(SwitchMod(user, &gone, false, &error));
  EXPECT_TRUE(error.starts_with("can't move " + gone.path.string() + ": ")) << error;
  // An entry whose move failed must stay as it was, or the list would no longer match the disk.
  EXPECT_TRUE(gone.enabled);
}

TEST_F(Mods, ShareTheEnableListWithOtherTools)
{
  // Two mods fit the game: "Old", because its folder has the first three letters of the ID, and
  // "Marked", because an all.txt lies somewhere below it. "Other" has neither, and the broken file
  // is passed over.
  folder.Write("user/Load/GraphicMods/GXQ/Old/metadata.json", R"({"meta": {"title": "B"}})");
  folder.Write("user/Load/GraphicMods/Marked/deep/all.txt", "");
  folder.Write("user/Load/GraphicMods/Marked/metadata.json", R"({"meta": {"title": "A"}})");
  folder.Write("user/Load/GraphicMods/Marked/broken/metadata.json", "{");
  folder.Write("user/Load/GraphicMods/Other/metadata.json", "{}");
  // The list holds things to be kept: a number, an unknown key, an entry of another source and one
  // whose mod is gone. The first "Marked" entry names no source and is taken as the user's.
  folder.Write("user/Config/GraphicMods/GXQE01.json",
               R"({"mods": [7, {"path": "Marked/metadata.json", "enabled": false, "weight": 5},
                   {"source": "system", "path": "Marked/metadata.json", "enabled": false},
                   {"source": "user", "path": "gone", "enabled": true}], "z": [], "a": {}})");

  std::vector<GraphicsModEntry> mods = CollectGraphicsModEntries(user, {}, ID);
  ASSERT_EQ(mods.size(), 2u);
  EXPECT_EQ(mods[0].title, "A");
  for (GraphicsModEntry& mod : mods)
    mod.enabled = true;
  ASSERT_TRUE(WriteGraphicsModConfig(user, ID, mods));
  // Only the user's "Marked" entry is changed and "Old" is added at the end; the rest keeps its
  // place in the list, while the keys of objects come out sorted.
  EXPECT_EQ(ReadWholeFile(GetGraphicsModConfigPath(user, ID)), R"({
  "a": {},
  "mods": [
    7,
    {
      "enabled": true,
      "path": "Marked\/metadata.json",
      "weight": 5
    },
    {
      "enabled": false,
      "path": "Marked\/metadata.json",
      "source": "system"
    },
    {
      "enabled": true,
      "path": "gone",
      "source": "user"
    },
    {
      "enabled": true,
      "path": "GXQ\/Old\/metadata.json",
      "source": "user"
    }
  ],
  "z": []
}
)");
  EXPECT_TRUE(CollectGraphicsModEntries(user, {}, ID)[1].enabled);

  // A hand has left a comma too many.
  const std::string damaged = R"({"mods": [{"path": "gone", "enabled": true},]})";
  folder.Write("user/Config/GraphicMods/GXQE01.json", damaged);
  ASSERT_TRUE(WriteGraphicsModConfig(user, ID, mods));
  EXPECT_TRUE(CollectGraphicsModEntries(user, {}, ID)[1].enabled);
  // The damaged text can't be merged, so a new list replaces it and the old one is kept beside it.
  EXPECT_EQ(ReadWholeFile(user / "Config/GraphicMods/GXQE01.json.bak"), damaged);
}
