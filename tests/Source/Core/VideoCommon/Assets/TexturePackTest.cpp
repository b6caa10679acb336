// A pack's whole road: textures are dumped, edited, added in the launcher and drawn.
#include <sys/stat.h>

#include <filesystem>
#include <set>

#include "Common/Text.h"
#include "Core/Config/GraphicsSettings.h"
#include "CountOf.h"
#include "Eventually.h"
#include "FileTree.h"
#include "ImageMagick.h"
#include "Source/Core/VideoCommon/Assets/PatchedFiles.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Textures/HiresTextures.h"
#include "VideoCommon/VideoSettings.h"
#include "launcher/mods/ModChoices.h"
#include "video/RecordingBackend.h"

namespace
{
namespace fs = std::filesystem;
using enum TextureFormat;
using testing::ElementsAre;

constexpr char GAME_ID[] = "GXQE01";
// 32x32 texels of RGBA8 take 4096 bytes and a second level 1024 more, so textures 0x2000 apart
// don't overlap.
constexpr u32 HERE = 0x100000, APART = 0x2000;

/// The game's textures: noise, 32 x 32.
constexpr GuestTexture Nth(u32 index, TextureFormat format = RGBA8, u32 levels = 1)
{
  return {.address = HERE + index * APART, .format = format, .levels = levels};
}

/// A texture, drawn as large as the picture that it is to show.
struct View
{
  GuestTexture texture;
  Picture picture;
};

// Each test dumps textures from the running video, edits the dumps into a mod folder, adds that
// folder through the launcher's functions and starts the video again. Replacements may arrive some
// frames later, so the tests wait for them by drawing.
class TexturePack : public testing::TestWithParam<Renderer>
{
protected:
  TexturePack()
  {
    Config::SetGameId(GAME_ID);
    video.Set(GraphicsSettings::DumpTextures, true);
    video.Set(GraphicsSettings::ArbitraryMipmapDetection, true);
    fs::create_directories(dumps);
    // Noise gives each texture its own contents, and so its own name when dumped. It has to be
    // there before Start, which copies its first bytes into texture memory.
    FillWithNoise(RAM().subspan(HERE, 16 * APART), 1);
    Start();
  }

  void Start()
  {
    video.Set(GraphicsSettings::HiresTextures, settings.custom_textures);
    EXPECT_TRUE(video.Start(GetParam()));
    // The C4 textures take their colours from texture memory, so it is filled again after each
    // start.
    WriteTextureMemory(0, RAM().subspan(HERE, 512));
  }

  void ApplyAndStart()
  {
    std::string error;
    // Writes to the settings, from which Start then takes whether custom textures are on.
    EXPECT_TRUE(Launcher::ApplyMods(user, GAME_ID, mods, &settings, &error)) << error;
    Start();
  }

  void AddAndStart(const TemporaryFolder& folder)
  {
    std::string error;
    // The list of mods grows with each call, so a second folder is added to the first, not put in
    // its place.
    EXPECT_TRUE(Launcher::AddModFolder(user, folder.Path(), &mods, &error)) << error;
    ApplyAndStart();
  }

  /// The base name of the file that its first level is dumped to.
  std::string Dump(const GuestTexture& texture)
  {
    Load(texture);
    std::string first;
    // The set sorts the paths, as a directory has no order of its own. "name.png" comes before
    // "name_mip1.png", so the first new file is the first level.
    for (const fs::path& file : std::set<fs::path>(fs::directory_iterator(dumps), {}))
    {
      // The insertion stands first so that it happens for each file. Otherwise the mip files of
      // this texture would look new at the next call. If nothing new was dumped, the result is
      // empty.
      if (dumped.insert(file).second && first.empty())
        first = file.stem();
    }
    return first;
  }
  std::string DumpPath(const std::string& name) const { return dumps / (name + ".png"); }

  /// Returns the path of the new file.
  std::string Edit(const std::string& dump, const std::string& operations, const std::string& file)
  {
    fs::create_directories(fs::path(pack / file).parent_path());
    // The quotes keep the "$" of a wildcard name from being taken for a variable.
    RunImageMagick(fmt::format("'{}' {} '{}'", DumpPath(dump), operations, pack / file));
    return pack / file;
  }

  /// Of one frame: the index of the first view that is wrong, or -1.
  static int FindWrongView(const std::vector<View>& views)
  {
    const auto cell = [&](int i) {
      // Cells start 64 apart, so a picture may be up to 64 wide before it runs into its neighbour.
      return Cell{i * 64, 0, i * 64 + views[i].picture.width, views[i].picture.height};
    };
    Scene scene;
    scene.Texture(Picture(32, 32));
    for (int i = 0; i < int(views.size()); ++i)
    {
      SetUnit(views[i].texture);
      scene.Quad(cell(i));
    }
    OutputXFB(16, 16);

    for (int i = 0; i < int(views.size()); ++i)
    {
      // Decoders of blocks may round differently.
      if (!std::ranges::equal(scene.Read(cell(i)).pixels, views[i].picture.pixels,
                              [](Colour a, Colour b) { return b.a = a.a, a.DistanceTo(b) <= 1; }))
        return i;
    }
    // The comparison above gives the expected colour the alpha of the drawn one, so alpha is not
    // checked, and colours may be off by a distance of 1.
    return -1;
  }

  static testing::AssertionResult ComeToShow(const std::vector<View>& views)
  {
    return Eventually(
        [&]
        {
          const int wrong = FindWrongView(views);
          return testing::AssertionResult(wrong < 0) << "view " << wrong;
        });
  }

  /// Runs frames, in which the views must hold, until the log has it. Returns that log.
  std::string AwaitLog(const std::vector<View>& views, const std::vector<std::string>& parts)
  {
    std::string log;
    EXPECT_TRUE(Eventually(
        [&]
        {
          // The views are checked in each frame on the way, not just in the last one, so a passing
          // flicker fails the test too.
          EXPECT_EQ(FindWrongView(views), -1);
          // Taking the log empties it, so the pieces are collected here; the parts may appear in
          // different frames.
          log += video.TakeLog();
          return std::ranges::all_of(parts,
                                     [&](const auto& part) { return CountOf(log, part) > 0; });
        }));
    return log;
  }

  TestVideo video;
  // Order matters in these members: the dump folder and the settings are made from this path, and
  // the path from the video's own folder.
  const fs::path user = video.user_directory.Path();
  const fs::path dumps = user / "Dump/Textures" / GAME_ID;
  std::set<fs::path> dumped;
  const TemporaryFolder pack;
  std::vector<Launcher::ModEntry> mods;
  Launcher::FrontendSettings settings = Launcher::LoadFrontendSettings(user, true);
};

INSTANTIATE_TEST_SUITE_P(, TexturePack, testing::Values(VULKAN, OPENGL),
                         testing::PrintToStringParamName());
}  // namespace

TEST_P(TexturePack, ShowsEveryKindOfReplacementUntilItIsSwitchedOff)
{
  const GuestTexture doubled = Nth(0, RGBA8, 2), arbitrary = Nth(1, RGBA8, 2), plain = Nth(2),
                     dxt1 = Nth(3), dxt5 = Nth(4), any_palette = Nth(5, C4),
                     any_texels = Nth(6, C4), untouched = Nth(7);
  // These run in parallel: the same textures, once with the game's pictures and once with those of
  // the pack.
  std::vector<View> own, replaced;
  const auto replace = [&](const GuestTexture& texture, const std::string& dump,
                           const std::string& operations, const std::string& file)
  {
    own.push_back({texture, Convert(DumpPath(dump))});
    // Negating makes each replacement differ from the original, so that a missing one can't go
    // unnoticed.
    replaced.push_back({texture, Convert(Edit(dump, "-negate " + operations, file))});
  };

  // Levels of noise count as drawn by hand, so the dump's names say "_arb".
  std::string name = Dump(doubled);
  const std::string bare_name = Common::ReplaceAll(name, "_arb", "");
  replace(doubled, name, "-alpha off -resize 200%", bare_name + ".png");
  // A second view of the same texture. Its picture is 16x16 in the dump and 32x32 in the pack,
  // half the size of the first level in both, so drawing it at that size shows level 1.
  replace(doubled, name + "_mip1", "-alpha off -resize 200%", bare_name + "_mip1.png");
  name = Dump(arbitrary);
  replace(arbitrary, name, "", "deep/down/" + name + ".PNG");
  name = Dump(plain);
  replace(plain, name, "-define dds:compression=none", name + ".dds");
  // This one isn't negated, so the view would be wrong if it won over the DDS file of the same
  // name.
  Edit(name, "", name + ".png");  // comes later in the order
  const auto copy_into_dxt1 = [&]
  {
    Scene().Clear({30, 60, 90});
    // A row of 4x4 blocks takes 32 / 4 * 64 = 0x200 bytes in RGBA8. The copy therefore starts at
    // the second row of blocks and covers only part of the texture.
    Copy({0, 0, 8, 8}, {dxt1.address + 0x200, EFBCopyFormat::RGBA8}, 0x200);
  };
  // Copied before the dump, so that the dumped name and picture belong to the texture with the
  // copy in it.
  copy_into_dxt1();
  name = Dump(dxt1);
  replace(dxt1, name, "-alpha off -define dds:compression=dxt1", name + ".dds");
  name = Dump(dxt5);
  replace(dxt5, name, "-define dds:compression=dxt5", name + ".dds");

  // tex1_SIZE_TEXELS_PALETTE_FORMAT. Both have one palette, so the second name fits the first too.
  for (const auto& [texture, wild_part] : {std::pair{any_palette, 3}, {any_texels, 2}})
  {
    name = Dump(texture);
    // Split at "_", part 2 is the hash of the texels and part 3 that of the palette. Each texture
    // gets a "$" in place of the one that may vary.
    const std::string hash = Common::SplitString(name, '_').at(wild_part);
    replace(texture, name, "", Common::ReplaceAll(name, hash, "$") + ".png");
  }
  name = Dump(untouched);
  own.push_back({untouched, Convert(DumpPath(name))});
  replaced.push_back(own.back());

  // Emptied so that the check further down sees new dumps only. Replaced textures must not be
  // dumped again, which leaves the file of the untouched one, still held in name.
  fs::remove_all(dumps);
  AddAndStart(pack);
  EXPECT_TRUE(ComeToShow(replaced));
  // Both dumps were marked "_arb", but the pack's files for this texture had that removed, and the
  // replacement's name decides.
  EXPECT_FALSE(Load(doubled)->arbitrary_mipmaps);
  EXPECT_TRUE(Load(arbitrary)->arbitrary_mipmaps);
  EXPECT_EQ(Load(dxt5)->texture->GetFormat(), AbstractTextureFormat::DXT5);
  EXPECT_THAT(ReadFileTree(dumps), ElementsAre(testing::Key(name + ".png")));

  // The same copy again can't be pasted into a compressed replacement.
  copy_into_dxt1();
  EXPECT_TRUE(Load(dxt1)->custom_texture);
  EXPECT_TRUE(Load(dxt1)->references.empty());

  std::string error;
  ASSERT_TRUE(Launcher::SwitchMod(user, &mods[0], false, &error)) << error;
  ApplyAndStart();
  // No waiting here: with the mod off, the first frame must already show the game's own textures.
  EXPECT_EQ(FindWrongView(own), -1);
  EXPECT_FALSE(Load(plain)->custom_handle);
}

TEST_P(TexturePack, FollowsItsFilesWhileTheVideoRuns)
{
  const std::string name = Dump(Nth(0)), file = name + ".png";
  const std::string other_name = Dump(Nth(1)), other_file = other_name + ".png";
  // Edits start from the dump each time, not from the previous edit, and go to the same file in
  // the pack.
  const auto save = [&](const char* operations) {
    return std::vector<View>{{Nth(0), Convert(Edit(name, operations, file))}};
  };

  std::vector<View> views = save("-negate");
  Edit(other_name, "", other_file);
  AddAndStart(pack);
  ASSERT_TRUE(ComeToShow(views));
  ASSERT_TRUE(ComeToShow(save("-flip -scale 200%")));

  views = {{Nth(0), Convert(Edit(name, "-flop", "draft.png"))}};
  // The finished file takes the old one's place in a single step, as many editors save, so a
  // change must be noticed without any write to that name.
  fs::rename(pack / "draft.png", pack / file);
  ASSERT_TRUE(ComeToShow(views));

  // Drops the earlier messages, so that the count below starts with the broken file.
  video.TakeLog();
  pack.Write(file, "broken");
  // The views still hold the last good picture, which must stay while the file can't be read.
  std::string log = AwaitLog(views, {"could not load png texture"});
  // Other files come and go meanwhile.
  for (const char* operations : {"-flip", "-flop", "-negate", "-transpose"})
  {
    const View other{Nth(1), Convert(Edit(other_name, operations, other_file))};
    ASSERT_TRUE(ComeToShow({views[0], other}));
  }
  // The other file is saved four times. Trying the broken one again at each of these would give
  // more than three lines.
  EXPECT_LE(CountOf(log + video.TakeLog(), "loaded: " + name), 3u);
  // With the cache emptied, the texture is made anew, and the last good picture must still be at
  // hand although its file is gone.
  g_texture_cache->InvalidateAll();
  EXPECT_EQ(FindWrongView(views), -1);

  EXPECT_TRUE(ComeToShow(save("-rotate 90")));
}

TEST_P(TexturePack, AHostileOneCostsLogLinesAndNothingElse)
{
  std::vector<std::string> names;
  std::vector<View> views;
  for (u32 i = 0; i < 7; ++i)
  {
    names.push_back(Dump(Nth(i)));
    views.push_back({Nth(i), Convert(DumpPath(names[i]))});
  }
  const View sound{Nth(6), Convert(Edit(names[6], "-negate", names[6] + ".png"))};
  // Texture 6 gets a sound replacement, so its original picture goes. The other six must keep
  // looking as the game made them.
  views.pop_back();

  const TemporaryFolder hostile;
  const std::string png = ReadWholeFile(pack / (names[6] + ".png"));
  const std::string dds = ReadWholeFile(Edit(names[0], "-define dds:compression=none", "a.dds"));
  mkfifo((hostile / (names[0] + ".png")).c_str(), 0600);
  fs::create_symlink("/dev/zero", hostile / (names[1] + ".dds"));
  hostile.Write(names[2] + ".png", png);
  // The first level is a good picture here, but a mip file that can't be read refuses the whole
  // replacement.
  mkfifo((hostile / (names[2] + "_mip1.png")).c_str(), 0600);
  hostile.Write(names[3] + ".dds", Patched(dds, {{DDS_WIDTH, 32769}, {DDS_HEIGHT, 32768}}));
  // The DDS file itself is readable; six slices are refused only when it is checked against the
  // game's texture.
  hostile.Write(names[4] + ".dds", AsCubeMap(dds));
  // 3200% of 32 is 1024, just above the limit of 1000 set below.
  hostile.Write(names[5] + ".png", ReadWholeFile(Edit(names[5], "-scale 3200%", "large.png")));
  // Following these links would lead a search through the whole file system, or round in circles.
  fs::create_symlink("/", hostile / "root");
  fs::create_symlink(".", hostile / "itself");

  AddAndStart(pack);
  AddAndStart(hostile);
  g_backend_info.max_texture_size = 1000;
  const std::vector<std::string> lines = {"_mip1' failed to load",
                                          "could not load dds texture",
                                          "more slices than expected",
                                          "1024x1024 is too large",
                                          names[0] + ".png: it is not a regular file",
                                          names[1] + ".dds: it is not a regular file"};
  std::string log = AwaitLog(views, lines);
  // Added only now, because AwaitLog demands the right picture in each frame and this replacement
  // may still have been loading.
  views.push_back(sound);
  EXPECT_TRUE(ComeToShow(views));
  // More frames give a message that repeats with each draw the chance to exceed the limit of
  // three.
  for (int frame = 0; frame < 10; ++frame)
    FindWrongView(views);
  log += video.TakeLog();
  for (const std::string& line : lines)
    EXPECT_LE(CountOf(log, line), 3u) << line;
}

TEST(TexturePackOnAFullGPU, IsSwitchedOnLateAndLeavesTheGameItsTexture)
{
  RecordingBackend backend;
  TestVideo video;
  Config::SetGameId(GAME_ID);
  RunImageMagick(
      fmt::format("-size 64x64 xc:red '{}'",
                  video.user_directory.Write("Load/Textures/GXQ/tex1_32x32_$_6.png", "")));
  ASSERT_TRUE(video.Start(backend));
  EXPECT_FALSE(Load(Nth(0))->custom_handle);

  g_video_settings.hires_textures = true;
  // Ends a frame, so that the setting changed while running can take effect.
  OutputXFB(16, 16);
  ASSERT_TRUE(Eventually([] { return OutputXFB(16, 16), Load(Nth(0))->custom_texture; }));

  g_texture_cache->InvalidateAll();
  backend.Forget();
  // Makes the first texture creation after Forget fail and lets later ones succeed, as when memory
  // is too short for the larger replacement.
  backend.on_call = [&](const std::string&)
  { backend.failing_call = backend.Count("CreateTexture") == 0 ? "CreateTexture" : ""; };
  for (int draw = 0; draw < 3; ++draw)
    EXPECT_EQ(Load(Nth(0))->texture->GetWidth(), 32u);
  // One failed call for the replacement and one for the game's 32x32 texture. Three draws make no
  // further call, so the failure isn't tried again each time.
  EXPECT_EQ(backend.Count("CreateTexture"), 2u);
}
