// The overlay as it is read back from a window.

#include <functional>

#include <fmt/format.h>

#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Core/NetPlayClient.h"
#include "OverlayRig.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Overlay/CompileProgress.h"
#include "VideoCommon/Overlay/NetplayChatWindow.h"
#include "VideoCommon/Overlay/NetplayGolfWindow.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
// Compared with the pixels read back, where a difference of 1 is allowed.
constexpr Colour WHITE{255, 255, 255};
constexpr Colour CYAN{0, 255, 255};

class OverlayPicture : public testing::TestWithParam<Renderer>
{
protected:
  void SetUp() override
  {
    // The speed windows are looked for by one fixed text colour, so colouring by speed is switched
    // off.
    video.Set(GraphicsSettings::ShowSpeedColors, false);
    ASSERT_TRUE(video.StartInWindow(GetParam(), 800, 600));
  }
  void TearDown() override
  {
    // These windows are globals and would otherwise still be there in the next test.
    g_netplay_chat_window.reset();
    g_netplay_golf_window.reset();
  }

  /// Over an XFB of zeroes, which is green.
  void ShowFrame()
  {
    OutputFrame(0x1000, 64, 128, 48, m_ticks += 8'100'000, std::chrono::steady_clock::now());
  }

  // Runs `frame` until the window shows it and returns what was read. `frame` has to present by
  // itself and to bear repetition: it runs FRAMES_TO_SETTLE times, then at least once more with
  // the mark. If the mark has not come after 500 tries, the last picture is returned as it is.
  Picture Show(const std::function<void()>& frame)
  {
    for (int i = 0; i < FRAMES_TO_SETTLE; ++i)
      frame();

    // The window may lag behind, so the frames that count carry a mark in their last row.
    const Colour mark{++m_marks, 1, 2};
    Picture picture;
    // The test for `i == 0` comes first because `picture` is still empty then and has no pixel to
    // look at.
    for (int i = 0; i == 0 || (i < 500 && picture.At(0, 599) != mark); ++i)
    {
      // A draw list lasts for one frame, so the mark is added again before each.
      ImGui::GetForegroundDrawList()->AddRectFilled({0, 599}, {1, 600},
                                                    IM_COL32(mark.r, mark.g, mark.b, 255));
      frame();
      picture = video.window->Read();
    }
    return picture;
  }
  Picture Show()
  {
    return Show([this] { ShowFrame(); });
  }

  // Only the far edges are clamped to the picture, so `rect` must not begin at negative
  // coordinates.
  static int CountPixels(const Picture& picture, const ImRect& rect, Colour colour)
  {
    int count = 0;
    for (int y = int(rect.Min.y); y < std::min(int(rect.Max.y), picture.height); ++y)
    {
      for (int x = int(rect.Min.x); x < std::min(int(rect.Max.x), picture.width); ++x)
        count += picture.At(x, y).DistanceTo(colour) <= 1;
    }
    return count;
  }

  /// It has text of that colour, and its background covers the picture.
  static void ExpectWindow(const Picture& picture, const char* name, Colour text)
  {
    const ImGuiWindow* const window = FindShownWindow(name);
    ASSERT_NE(window, nullptr) << name;
    ImRect inside = window->Rect();
    // Keeps the window's border out of both counts.
    inside.Expand(-5);
    EXPECT_GT(CountPixels(picture, inside, text), 50) << name;
    // The pixel at (790, 590) stands for the bare picture, so no window under test may reach into
    // that corner.
    EXPECT_EQ(CountPixels(picture, inside, picture.At(790, 590)), 0) << name;
  }

  OverlayVideo video;

private:
  u64 m_ticks = 0;
  // Raised before use, so two calls in a row wait for different marks and a stale picture is not
  // taken for the new one.
  u8 m_marks = 0;
};
}  // namespace

TEST_P(OverlayPicture, ShowsEveryWindow)
{
  // Held here until the test ends, because the golf window shows nothing once its client is gone.
  const auto client = std::make_shared<NetPlay::NetPlayClient>(
      nullptr, 1, NetPlay::GameSettings{.pad_map = {1, 2}});
  client->SetPlayer({2, "Bo"});
  client->SetCurrentGolfer(2);
  g_netplay_golf_window = std::make_unique<NetplayGolfWindow>(client);
  g_netplay_chat_window = std::make_unique<NetplayChatWindow>(nullptr);
  // The colour 1, 0, 1 is the {255, 0, 255} that is expected of the "Chat" window below.
  g_netplay_chat_window->AddLine({"Bo: a line that is too long for the window to hold", 1, 0, 1});
  const Viewport viewport{320, -264, 0, 662, 606, 0};
  g_video_statistics.show_viewports = true;
  // The x of a corner stands above bit 12 and its y below; an offset has its y above bit 10 and
  // counts in twos, so 171 means 342. The first rectangle thus starts at 342 - 342 = 0. The third
  // has its first corner beyond its second.
  g_video_statistics.scissor_captures = {
      CollectScissorRects({342 << 12 | 342}, {700 << 12 | 600}, {171 << 10 | 171}, viewport),
      CollectScissorRects({100 << 12 | 50}, {1500 << 12 | 400}, {20 << 10 | 300}, viewport),
      CollectScissorRects({1800 << 12 | 1900}, {1500 << 12 | 1400}, {}, viewport)};

  using namespace GraphicsSettings;
  using namespace MainSettings;
  // Some settings only add content to a window that another one opens, so a group may name fewer
  // windows than settings.
  const struct
  {
    std::vector<const Config::Setting<bool>*> settings;
    std::vector<std::pair<const char*, Colour>> windows;
  } cases[] = {
      {{&ShowNetPlayMessages, &GolfModeOverlay, &ShowMovieWindow, &ShowFrameCount, &ShowLag,
        &ShowInputDisplay, &ShowRTC, &ShowRerecord},
       {{"Chat", {255, 0, 255}}, {"Golf Mode", WHITE}, {"Movie", WHITE}}},
      {{&OverlayStats, &ShowGraphs, &ShowSpeed, &ShowFPS, &ShowFTimes, &ShowVPS, &ShowVTimes,
        &ShowInternalResolution},
       {{"Statistics", WHITE},
        {"PerformanceGraphs", WHITE},
        {"SpeedStats", CYAN},
        {"FPSStats", CYAN},
        {"ResolutionStats", CYAN},
        {"VPSStats", CYAN}}},
      {{&OverlayProjStats}, {{"Projection Statistics", WHITE}}},
      {{&OverlayScissorStats}, {{"Scissor Rectangles", WHITE}}},
  };
  for (const auto& c : cases)
  {
    for (const auto* const setting : c.settings)
      video.Set(*setting, true);
    const Picture picture = Show();
    for (const auto& [name, text] : c.windows)
      ExpectWindow(picture, name, text);
    for (const auto* const setting : c.settings)
      video.Set(*setting, false);
  }
  // Lets the last settings go out of effect. After that the progress display is itself the frame,
  // with no OutputFrame beside it.
  ShowFrame();
  ExpectWindow(Show([] { DrawCompileProgress(120, 300); }), "Compiling Shaders", WHITE);
}

TEST_P(OverlayPicture, MessagesStackAndKeepTheirIconsAcrossARestart)
{
  // Red in its top left quarter, and blue elsewhere.
  static OnScreenMessages::Icon icon{24, 16, {}};
  // The icon is static and this test runs once for each renderer. Starting at the pixels already
  // there keeps a second run from appending them again.
  for (u32 i = u32(icon.pixels.size()) / 4; i < 24 * 16; ++i)
  {
    // Pixel 200, for example, is in column 200 % 24 = 8 and row 200 / 24 = 8, just below the red
    // quarter, so it is blue.
    const u8 red = i % 24 < 12 && i / 24 < 8 ? 255 : 0;
    icon.pixels.insert(icon.pixels.end(), {red, 0, u8(~red), 255});
  }
  video.Set(MainSettings::OnScreenDisplayMessages, true);
  OnScreenMessages::AddMessage("The first of two", 600'000, 0xFFFFFF30);
  OnScreenMessages::AddMessage("The second", 600'000, 0xFF40C0FF, &icon);

  // The second pass looks at the same messages after the video has been started anew, without
  // adding them again.
  for (int start = 0; start < 2; ++start)
  {
    // The renderer has messages of its own, so ours are known by their colours.
    const Picture picture = Show();
    const ImGuiWindow *above = nullptr, *window = nullptr;
    // `above` trails `window` by one: if the second message is in osd_2, the loop ends with osd_1
    // in `above`. Running out of windows ends the test.
    for (int n = 0; !window || !CountPixels(picture, window->Rect(), {0x40, 0xC0, 0xFF}); ++n)
    {
      above = std::exchange(window, FindShownWindow(fmt::format("osd_{}", n)));
      ASSERT_NE(window, nullptr);
    }
    ASSERT_NE(above, nullptr);
    ExpectWindow(picture, above->Name, {255, 255, 0x30});
    EXPECT_EQ(window->Pos.x, 10);
    EXPECT_EQ(window->Pos.y, above->Rect().Max.y + 4);
    const ImVec2 corner = window->DC.CursorStartPos;
    // One texel has to cover one pixel, so the red quarter is exactly 12 * 8 = 96 pixels and the
    // other three are 288 of blue.
    EXPECT_EQ(CountPixels(picture, {corner, {corner.x + 12, corner.y + 8}}, {255, 0, 0}), 12 * 8);
    EXPECT_EQ(CountPixels(picture, window->Rect(), {0, 0, 255}), 3 * 12 * 8);
    if (start == 0)
    {
      ASSERT_TRUE(video.StartInWindow(GetParam(), 800, 600));
    }
  }
}

TEST_P(OverlayPicture, TheAtlasOnTheGPUFollowsNewGlyphs)
{
  // The second fits into the atlas that the first has made; the third needs a larger one.
  const std::pair<const char*, float> texts[] = {
      {"abc", 13}, {"Quiz 42 ±%", 13}, {"WM@#BQGHKR&%8", 130}};
  std::vector<int> atlases;
  for (const auto& [text, size] : texts)
  {
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    const Picture picture = Show(
        [&]
        {
          ImDrawList& list = *ImGui::GetForegroundDrawList();
          // The text goes first, since its new glyphs may replace the atlas whose reference and
          // size the next call reads.
          list.AddText(nullptr, size, {10, 590}, IM_COL32_WHITE, text);
          list.AddImage(fonts.TexRef, {0, 0},
                        {float(fonts.TexData->Width), float(fonts.TexData->Height)});
          g_presenter->Present();
        });

    ImTextureData& atlas = *fonts.TexData;
    atlases.push_back(atlas.UniqueID);
    int wrong = 0;
    // Rows from 590 on hold the text and the mark, so they are not compared.
    for (int y = 0; y < std::min(atlas.Height, 590); ++y)
    {
      for (int x = 0; x < std::min(atlas.Width, 800); ++x)
      {
        const Colour texel = *static_cast<const Colour*>(atlas.GetPixelsAt(x, y));
        // Only the overlay is presented, so the atlas is blended over black: a texel of 255 with
        // alpha 128 should be read as 128.
        wrong += std::abs(picture.At(x, y).r - texel.r * texel.a / 255) > 1;
      }
    }
    EXPECT_EQ(wrong, 0) << text;
    EXPECT_EQ(fonts.TexList.Size, 1) << "the old one is given back";
  }
  EXPECT_EQ(atlases[1], atlases[0]);
  EXPECT_NE(atlases[2], atlases[0]);
}

TEST_P(OverlayPicture, AListMayBeLongerThanAnIndexCountsAndABufferHolds)
{
  // That makes 200,000 vertices, where a 16-bit index can tell 65,536 apart. Both sizes stay below
  // 256 because x and y also serve as colour channels and as u8 counters.
  constexpr int WIDTH = 250, HEIGHT = 200;  // for each pixel four vertices and six indices
  const Picture picture = Show(
      []
      {
        for (int y = 0; y < HEIGHT; ++y)
        {
          for (int x = 0; x < WIDTH; ++x)
          {
            // The colour tells the position, so a rectangle drawn with the wrong vertices is
            // noticed.
            ImGui::GetForegroundDrawList()->AddRectFilled(ImVec2(x, y), ImVec2(x + 1, y + 1),
                                                          IM_COL32(x, y, 200, 255));
          }
        }
        g_presenter->Present();
      });
  int wrong = 0;
  for (u8 y = 0; y < HEIGHT; ++y)
  {
    for (u8 x = 0; x < WIDTH; ++x)
      wrong += picture.At(x, y) != Colour{x, y, 200};
  }
  EXPECT_EQ(wrong, 0);
}

// Each test above runs once with either renderer.
INSTANTIATE_TEST_SUITE_P(, OverlayPicture, testing::Values(VULKAN, OPENGL),
                         testing::PrintToStringParamName());
