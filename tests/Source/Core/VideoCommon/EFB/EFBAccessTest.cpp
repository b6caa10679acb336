/*
 * Checks pokes, peeks, draws, clears and format changes of the EFB, first against a plain array
 * and then against known values or a recording backend. In the main test each random step goes
 * both to the video code and to PlainEFB, and peeks compare the two at intervals. The later tests
 * cover 16-bit formats, pending batches, the cache of fetched tiles and an EFB that cannot be
 * created. The video has to be started before a Scene or the EFB interface is used.
 */
#include <random>

#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Feed/ClearEFB.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/Scene.h"
#include "video/TestVideo.h"

namespace
{
/// The EFB as the console has it: 24 bits of colour and 24 of depth for each pixel.
class PlainEFB
{
public:
  /// To what a pixel can hold in the present format.
  Colour Quantize(Colour colour) const { return Decode(Encode(colour)); }

  // An empty colour or depth leaves that part of the pixels as it is. The right and bottom edges
  // are exclusive, and the cell must already lie within 640 by 528.
  void Fill(const Cell& cell, std::optional<Colour> colour, std::optional<u32> depth)
  {
    for (int y = cell.top; y < cell.bottom; y++)
    {
      for (int x = cell.left; x < cell.right; x++)
      {
        Stored& pixel = m_pixels[y * 640 + x];
        pixel = {colour ? Encode(*colour) : pixel.colour, depth.value_or(pixel.depth)};
      }
    }
  }
  Colour ColourAt(Pixel at) const { return Decode(m_pixels[at.y * 640 + at.x].colour); }
  u32 DepthAt(Pixel at) const { return m_pixels[at.y * 640 + at.x].depth; }

  // Changing this leaves the stored bits alone and only reads them differently, which is what a
  // change of format does to the EFB.
  bool has_alpha = false;

private:
  struct Stored
  {
    u32 colour, depth;
  };

  u32 Encode(Colour c) const
  {
    return has_alpha ? c.r / 4 << 18 | c.g / 4 << 12 | c.b / 4 << 6 | c.a / 4
                     : c.ToARGB() & 0xFFFFFF;
  }
  Colour Decode(u32 bits) const
  {
    // Widens six bits to eight by repeating the top two below: 63 becomes 255 and 32 becomes 130.
    // A red of 9 is stored as 2 and comes back as 8, so colours are quantized before they are
    // drawn.
    const auto six = [bits](int at) { return u8((bits >> at & 63) * 65 / 16); };
    return has_alpha ? Colour{six(18), six(12), six(6), six(0)}
                     : Colour::FromARGB(0xFF000000 | bits);
  }

  // An integer does not convert to Stored, so the braces give the number of pixels, all zero at
  // first.
  std::vector<Stored> m_pixels{640 * 528};
};

struct Configuration
{
  const char* name;
  int scale;
  u32 samples;
  int tile_size;
  bool stereo = false;  // which also turns pokes from points into quads
  bool stencil = false;
};

class EFBAccess : public testing::TestWithParam<std::tuple<Renderer, Configuration>>
{
protected:
  // The forced entry is not part of the fixture and would otherwise carry over into later tests.
  ~EFBAccess() override { DriverBugTable::Force(DriverBugTable::Bug::BrokenD32FClear, {}); }

  int Below(int limit) { return int(random() % limit); }
  /// Near a few places, so that the operations meet: corners and the borders of tiles.
  Pixel AnyPixel()
  {
    // With up to 7 added, the second place crosses the tile border at x = 64 and the third the one
    // at x = 128, while the last reaches the corner pixel (639, 527).
    constexpr Pixel places[] = {{0, 0}, {60, 12}, {125, 460}, {632, 520}};
    const Pixel place = places[Below(4)];
    return {place.x + Below(8), place.y + Below(8)};
  }
  Cell AnyCell()
  {
    const Pixel at = AnyPixel();
    return {at.x, at.y, std::min(at.x + 1 + Below(9), 640), std::min(at.y + 1 + Below(9), 528)};
  }

  TestVideo video;
  std::mt19937 random{1};
};
}  // namespace

TEST_P(EFBAccess, AgreesWithAPlainArray)
{
  const auto& [renderer, configuration] = GetParam();
  video.Set(GraphicsSettings::InternalResolution, configuration.scale);
  video.Set(GraphicsSettings::MSAA, configuration.samples);
  video.Set(GraphicsSettings::StereoMode, configuration.stereo);
  g_video_settings.efb_access_tile_size = configuration.tile_size;
  DriverBugTable::Force(DriverBugTable::Bug::BrokenD32FClear, configuration.stencil);
  ASSERT_TRUE(video.Start(renderer));

  Scene scene;
  PlainEFB plain;
  // The depth test must let everything pass, because the plain array overwrites pixels whatever
  // their depth.
  scene.DepthTest(CompareMode::Always).Clear({9, 8, 7}, 0x123456);
  plain.Fill(Scene::WHOLE, Colour{9, 8, 7}, 0x123456);

  std::string history;
  for (int step = 0; step < 120; step++)
  {
    const Colour colour = plain.Quantize(Colour::FromARGB(random()));
    const u32 depth = Below(0x1000000);
    const Cell cell = AnyCell();
    const Cell dot{cell.left, cell.top, cell.left + 1, cell.top + 1};
    // The format changes at steps 25, 65 and 105. Quads come up twice as often as each of the
    // other operations, having two of the five numbers.
    const int operation = step % 40 == 25 ? 5 : Below(5);
    history += fmt::format("{} at {},{}; ", operation, cell.left, cell.top);
    switch (operation)
    {
      case 0:
        g_efb_interface->PokeColor(dot.left, dot.top, colour.ToARGB());
        plain.Fill(dot, colour, {});
        break;
      case 1:
        g_efb_interface->PokeDepth(dot.left, dot.top, depth);
        plain.Fill(dot, {}, depth);
        break;
      case 2:
      case 3:
        scene.Quad(cell, colour, float(depth) / Scene::FARTHEST);
        plain.Fill(cell, colour, depth);
        break;
      case 4:
        SetCopySource(cell);
        scene.BP(BP_CLEAR_ALPHA_RED, colour.ToARGB() >> 16).BP(BP_CLEAR_DEPTH, depth);
        scene.BP(BP_CLEAR_GREEN_BLUE, colour.ToARGB() & 0xFFFF);
        ClearEFB();
        plain.Fill(cell, colour, depth);
        break;
      case 5:
        plain.has_alpha = !plain.has_alpha;
        // The way there leads through a format that holds no colours.
        scene.Format(PixelFormat::Z24);
        scene.Format(plain.has_alpha ? PixelFormat::RGBA6_Z24 : PixelFormat::RGB8_Z24);
        break;
    }

    // Not after every step, so that pokes and batches also wait behind each other.
    for (int peek = 0; step % 3 == 2 && peek < 4; peek++)
    {
      const Pixel at = peek == 0 ? Pixel{dot.left, dot.top} : AnyPixel();
      const Colour peeked_colour = scene.ColourAt(at);
      const u32 peeked_depth = scene.DepthAt(at);
      // The peeks are still made for a renderer without pixels, so that their code runs; just the
      // comparison is left out.
      if (!renderer.draws_pixels)
        continue;
      ASSERT_EQ(peeked_colour, plain.ColourAt(at)) << at.x << "," << at.y << " after " << history;
      ASSERT_NEAR(peeked_depth, plain.DepthAt(at), 4)
          << at.x << "," << at.y << " after " << history;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(
    , EFBAccess,
    testing::Combine(testing::Values(VULKAN, OPENGL),
                     testing::Values(Configuration{"Native", 1, 1, 64},
                                     Configuration{"Scaled", 3, 1, 64},
                                     Configuration{"Multisampled", 1, 4, 0},
                                     Configuration{"Stereo", 1, 4, 64, true},
                                     Configuration{"Stencil", 1, 1, 0, false, true})),
    [](const auto& info)
    { return std::string(std::get<0>(info.param).label) + std::get<1>(info.param).name; });

TEST(HardwareEFBInterface, GivesWhatASixteenBitFormatKeeps)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  Scene scene;
  scene.Format(PixelFormat::RGB565_Z16);
  g_efb_interface->PokeColor(3, 4, 0x12A7FC4D);
  EXPECT_EQ(scene.ColourAt({3, 4}), (Colour{0xA5, 0xFF, 0x4A}));

  // Compressed depths hold the number of leading ones above the bits that follow. With compression
  // 2, 0xE55555 starts with three ones and a zero, so 3 << 13 is joined with the next 13 bits,
  // 0xAAA, to 0x6AAA. The count is capped: 0xF12345 has four ones, but compression 1 counts 3 and
  // keeps the fourth among the bits below.
  struct
  {
    u32 compression, depth, expected;
  } const cases[] = {
      {0, 0xABCDEF, 0xABCD}, {1, 0x800000, 0x4000}, {1, 0x7FFFFF, 0x3FFF}, {1, 0xF12345, 0xE246},
      {2, 0xE55555, 0x6AAA}, {2, 0xFFFFFF, 0xFFFF}, {3, 0xFFF123, 0xC123}, {3, 0xFFE7FF, 0xB7FF},
  };
  for (const auto& c : cases)
  {
    // The mask confines the write to the three compression bits, so the pixel format in the same
    // register survives.
    scene.BP(BP_PE_CONTROL, c.compression << 3, 0x38);
    g_efb_interface->PokeDepth(3, 4, c.depth);
    EXPECT_EQ(scene.DepthAt({3, 4}), c.expected) << std::hex << c.depth;
  }
}

TEST(HardwareEFBInterface, DrawsThePendingBatchBeforeAPeek)
{
  TestVideo video;
  for (const Renderer& renderer : {SOFTWARE, OPENGL})
  {
    ASSERT_TRUE(video.Start(renderer));
    Scene scene;
    for (const u8 red : {10, 20})
    {
      scene.Quad({0, 0, 4, 4}, {red, 2, 3});
      // Nothing flushes the quad before this peek. In the second round the tile read in the first
      // is out of date as well, so red would still be 10 if it were reused.
      EXPECT_EQ(g_efb_interface->PeekColor(1, 1) & 0xFFFFFF, u32(red) << 16 | 0x0203) << renderer;
    }
  }
}

TEST(FramebufferManager, FetchesATileOnceAndKeepsTheDepthOverAReinterpretation)
{
  RecordingBackend backend;
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  Scene scene;
  backend.Forget();
  // The first two pixels share a tile, and so do the next two in the opposite corner. The last
  // lies outside the EFB and fetches nothing, which leaves 2.
  for (const Pixel at : {Pixel{0, 0}, {63, 63}, {639, 527}, {576, 512}, {640, 0}})
    g_efb_interface->PeekColor(at.x, at.y);
  EXPECT_EQ(backend.Count("CopyFromTexture"), 2u);

  scene.Format(PixelFormat::RGBA6_Z24);
  EXPECT_EQ(backend.draws.size(), 1u);
  // The reinterpretation draws colours alone, so discarding the old contents would lose the depth.
  EXPECT_EQ(backend.Count("SetAndDiscardFramebuffer"), 0u);

  g_video_settings.efb_access_enabled = false;
  VideoSettings::UpdateActive();
  backend.Forget();
  g_efb_interface->PokeColor(1, 1, 0);
  g_efb_interface->PeekDepth(1, 1);
  g_framebuffer_manager->FlushEFBPokes();
  EXPECT_THAT(backend.Calls(), testing::IsEmpty());
}

TEST(FramebufferManager, DefersAnInvalidationToTheEndOfTheFrame)
{
  RecordingBackend backend;
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  g_video_settings.efb_access_defer_invalidation = true;
  VideoSettings::UpdateActive();
  const auto fetches_of_a_peek = [&]
  {
    backend.Forget();
    g_efb_interface->PeekColor(0, 0);
    return backend.Count("CopyFromTexture");
  };
  EXPECT_EQ(fetches_of_a_peek(), 1u);
  // The tile fetched by the first peek stays in use after this, until the frame is output.
  g_framebuffer_manager->InvalidatePeekCachesAfterDraw();
  EXPECT_EQ(fetches_of_a_peek(), 0u);
  OutputFrame(0, 2, 4, 2, 0, {});
  EXPECT_EQ(fetches_of_a_peek(), 1u);
}

TEST(FramebufferManager, GoesOnWithoutAnEFB)
{
  RecordingBackend backend;
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  Scene scene;
  const auto change_scale = [&](int scale)
  {
    backend.Forget();
    video.Set(GraphicsSettings::InternalResolution, scale);
    OutputFrame(0, 2, 4, 2);
    // The old one's memory is free only when the GPU has done its draws.
    const auto calls = backend.Calls();
    // If the wait is absent, its search yields the end of the list, which is not less than any
    // position, so that fails too.
    EXPECT_LT(std::ranges::find(calls, "WaitForGPUIdle"),
              std::ranges::find(calls, "CreateTexture EFB color texture"));
  };

  // The two failures strike at different stages, with the colour texture missing or with the
  // textures made but no framebuffer.
  for (const char* const failing : {"CreateTexture EFB color", "CreateFramebuffer"})
  {
    scene.Quad({0, 0, 4, 4}, {1, 2, 3});
    backend.failing_call = failing;
    change_scale(3);
    EXPECT_EQ(video.TakeAlerts(), "Failed to recreate EFB framebuffer\n");

    backend.Forget();
    // Each way of using the EFB is tried while there is none: draws, a reinterpretation, a copy,
    // pokes and peeks. Peeks give 0, and nothing may reach the backend as a draw.
    scene.Clear({4, 5, 6}).Quad({0, 0, 4, 4}, {1, 2, 3}).Format(PixelFormat::RGBA6_Z24);
    CopyEFB({.address = 0x300000, .format = EFBCopyFormat::XFB});
    g_efb_interface->PokeColor(1, 1, 5);
    g_efb_interface->PokeDepth(1, 1, 5);
    EXPECT_EQ(g_efb_interface->PeekColor(1, 1), 0u);
    EXPECT_EQ(g_efb_interface->PeekDepth(1, 1), 0u);
    OutputFrame(0, 2, 4, 2);
    EXPECT_THAT(backend.draws, testing::IsEmpty());

    backend.failing_call = "";
    // Another change of scale creates the EFB anew, after which a quad is drawn as usual when a
    // peek asks for it.
    change_scale(1);
    scene.Quad({0, 0, 4, 4}, {1, 2, 3});
    g_efb_interface->PeekColor(1, 1);
    EXPECT_EQ(backend.Count("DrawIndexed"), 1u);
  }
  backend.failing_call = "CreateTexture EFB";
  change_scale(2);
  EXPECT_NE(video.TakeAlerts(), "");
  // Shutting down has to work without an EFB too.
  video.Stop();
}
