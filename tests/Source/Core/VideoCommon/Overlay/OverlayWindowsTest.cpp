// What the windows say, and what their buttons do.

#include <limits>
#include <sstream>

#include <enet/enet.h>

#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Core/Movie.h"
#include "Core/NetPlayClient.h"
#include "OverlayRig.h"
#include "VideoCommon/Overlay/NetplayChatWindow.h"
#include "VideoCommon/Overlay/NetplayGolfWindow.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/XFMemory.h"

using testing::HasSubstr;
using testing::Not;

// Reads the windows as text through the recording backend, so the expectations are about words and
// not pixels.
class OverlayWindows : public RecordedOverlay
{
protected:
  void TearDown() override
  {
    // Done here, while `video` still exists; the fixture's members go later.
    g_netplay_chat_window.reset();
    g_netplay_golf_window.reset();
  }

  /// With one space between words, whatever cells and lines they stand in.
  static std::string ReadWords()
  {
    // A changed setting or a new window needs these frames before its text is complete; ReadText
    // then presents one more.
    Settle();
    std::istringstream text(ReadText());
    std::string words;
    // Only a "|" that stands alone is dropped. Each word is followed by a space, the last one too,
    // which matters to expectations about the end of the text.
    for (std::string word; text >> word;)
      words += word == "|" ? "" : word + " ";
    return words;
  }
};

TEST_F(OverlayWindows, CountersAndProjections)
{
  video.Set(GraphicsSettings::OverlayStats, true);
  video.Set(GraphicsSettings::OverlayProjStats, true);
  ASSERT_TRUE(video.Start(backend));
  Statistics& stats = g_video_statistics;
  // Whole kB of 1024 bytes are shown: 1023 gives 0, and 5000 gives 4.
  stats.vertex_bytes_streamed = 1023;
  stats.index_bytes_streamed = 5000;
  stats.tokens = 3;
  stats.perspective_projection[10] = 1.5f;
  stats.orthographic_projection[10] = -2;
  stats.raw_projection[4] = 7;

  const std::string words = ReadWords();
  EXPECT_THAT(words, HasSubstr("Vertex streamed 0 kB Index streamed 4 kB"));
  EXPECT_THAT(words, HasSubstr("Tokens: 3/0"));
  // The perspective value comes first and the orthographic one follows in parentheses; entry 9 was
  // left at zero.
  EXPECT_THAT(words, HasSubstr("Projection 9: 0.000000 (0.000000) "
                               "Projection 10: 1.500000 (-2.000000) Raw 4: 7.000000"));
  EXPECT_THAT(words, Not(HasSubstr("TEV Pix Out")));
  // The row for TEV Pix Out depends on the API type, which is read anew as the window is drawn.
  g_backend_info.api_type = APIType::NoHostAPI;
  EXPECT_THAT(ReadWords(), HasSubstr("TEV Pix Out 0 Textures created"));
}

TEST_F(OverlayWindows, TheScissorWindowStepsThroughTheCaptures)
{
  video.Set(GraphicsSettings::OverlayScissorStats, true);
  ASSERT_TRUE(video.Start(backend));
  Statistics& stats = g_video_statistics;
  // The last braces hold what the registers amount to: 350 - 2 * 171 = 8 and 360 - 2 * 172 = 16
  // for the first corner, 500 - 342 + 1 = 159 and 600 - 344 + 1 = 257 for the second.
  ScissorRectSet capture{{350 << 12 | 360},
                         {1 << 23 | 500 << 12 | 600},
                         {172 << 10 | 171},
                         340,
                         980,
                         320,
                         848,
                         {{8, 16, 159, 257, 342, 344}}};
  stats.scissor_captures = {capture, capture};
  // Neither this nor the next value fits into an int, and the window still has to be drawn with
  // them.
  stats.scissor_captures[1].viewport_left = std::numeric_limits<float>::quiet_NaN();
  stats.scissor_captures[1].viewport_top = -1e30f;
  stats.expected_scissor_count = 3;
  stats.show_viewports = true;

  const std::string words = ReadWords();
  EXPECT_THAT(words, HasSubstr("Displaying all 2 rectangle(s)"));
  // The edges are shown relative to the viewport's left 340 and top 320: 350 - 340 = 10, 360 - 320
  // = 40, 160 and 280. The offsets are 342 - 340 = 2 and 344 - 320 = 24, followed by one resulting
  // rectangle. The raw 2548 is 500 with bit 23 still in it, which is 2048 more.
  EXPECT_THAT(words, HasSubstr(" 1 10 40 160 280 2 24 1 Raw 350 360 2548 600 171 172 2 "));
  // Three were expected and two captured, so the third row has a number and no values.
  EXPECT_THAT(words, HasSubstr(" 3 Raw "));
  EXPECT_THAT(words, HasSubstr(" 1 340.0 320.0 980.0 848.0 2 "));

  // One press more than there are captures, to see that the selection stops at the last.
  for (int press = 0; press < 3; ++press)
    Press("Scissor Rectangles", "##right");
  EXPECT_THAT(ReadWords(), HasSubstr("Displaying rectangle 2 / 2 #"));
  // The selection stays at 2 though only one capture is left, and the window has to say so.
  stats.scissor_captures.pop_back();
  EXPECT_THAT(ReadWords(),
              HasSubstr("2 / 1 (OoB) Scissor 2: Does not exist Viewport 2: Does not exist"));
  // More presses than steps, since the unsigned selection must stop at 0 and not wrap around.
  for (int press = 0; press < 3; ++press)
    Press("Scissor Rectangles", "##left");
  EXPECT_EQ(stats.selected_capture, 0u);
}

TEST_F(OverlayWindows, TheScissorWindowCapturesOnlyWhatItWouldShowDifferently)
{
  ASSERT_TRUE(video.Start(backend));
  Statistics& stats = g_video_statistics;
  // The four calls below differ only in the viewport. Not shown, it makes them one capture. Shown,
  // 320 and 160 make two, and the last 320 is recognised although 160 came between. With
  // duplicates allowed only the repeated 160 is left out, which makes three.
  const struct
  {
    bool show_viewports, allow_duplicates;
    std::size_t captures;
  } cases[] = {{false, false, 1}, {true, false, 2}, {true, true, 3}};
  for (const auto& c : cases)
  {
    // Drops the captures of the previous case, as the counts are absolute.
    stats.ResetFrame();
    stats.show_viewports = c.show_viewports;
    stats.allow_duplicates = c.allow_duplicates;
    for (const float half_width : {320.f, 160.f, 160.f, 320.f})
    {
      xfmem.viewport.half_width = half_width;
      stats.AddScissorRect();
    }
    EXPECT_EQ(stats.scissor_captures.size(), c.captures);
  }
}

TEST_F(OverlayWindows, TheMovieWindowCountsByWhatTheMovieDoes)
{
  video.Set(MainSettings::ShowMovieWindow, true);
  video.Set(MainSettings::ShowFrameCount, true);
  video.Set(MainSettings::ShowLag, true);
  ASSERT_TRUE(video.Start(backend));
  // Playing shows each position with its total, recording has no totals, and without a movie the
  // input count is gone.
  const std::pair<Movie::PlayMode, const char*> cases[] = {
      {Movie::PlayMode::Playing, "Frame: 0 / 0 Input: 0 / 0 Lag: 0"},
      {Movie::PlayMode::Recording, "Frame: 0 Input: 0 Lag: 0"},
      {Movie::PlayMode::None, "Frame: 0 Lag: 0"},
  };
  for (const auto& [mode, words] : cases)
  {
    video.system.GetMovie().Begin(mode, 0);
    EXPECT_THAT(ReadWords(), HasSubstr(words));
  }
}

TEST_F(OverlayWindows, TheChatSendsWhatIsTypedAndFollowsNewLines)
{
  video.Set(GraphicsSettings::ShowNetPlayMessages, true);
  ASSERT_TRUE(video.Start(backend));
  std::vector<std::string> sent;
  g_netplay_chat_window = std::make_unique<NetplayChatWindow>(
      [&](const std::string& text)
      {
        sent.push_back(text);
        // The line is added from inside the window's own sending, so AddLine has to bear that.
        g_netplay_chat_window->AddLine({"me: " + text});
      });
  Settle();
  // The input is still empty, and `sent` shows in the end that nothing went out.
  Press("Chat", "Send");

  // The focus needs frames to arrive; characters queued before that would miss the input.
  g_netplay_chat_window->FocusInput();
  Settle();
  ImGui::GetIO().AddInputCharactersUTF8("hello");
  ImGui::GetIO().AddKeyEvent(ImGuiKey_Enter, true);
  ImGui::GetIO().AddKeyEvent(ImGuiKey_Enter, false);
  EXPECT_THAT(ReadWords(), HasSubstr("me: hello"));
  // Enter has emptied the input, so this must not send "hello" a second time.
  Press("Chat", "Send");
  EXPECT_THAT(sent, testing::ElementsAre("hello"));

  // A line in every frame, so that none finds the scrolling at rest.
  const ImGuiWindow* const history = ImGui::FindWindowByName("Chat")->DC.ChildWindows.front();
  for (int line = 0; line < 60; ++line)
  {
    g_netplay_chat_window->AddLine({"more"});
    g_presenter->Present();
  }
  Settle();
  // Without this the next line would also hold for a history too short to scroll.
  EXPECT_GT(history->Scroll.y, 0);
  EXPECT_EQ(history->Scroll.y, history->ScrollMax.y);

  // Away from the end, a new line must leave the position alone.
  ImGui::SetScrollY(const_cast<ImGuiWindow*>(history), 0);
  Settle();
  g_netplay_chat_window->AddLine({"while the player reads the old ones"});
  Settle();
  EXPECT_EQ(history->Scroll.y, 0);
}

TEST_F(OverlayWindows, TheGolfWindowOffersControlToThoseWithAController)
{
  ASSERT_TRUE(video.Start(backend));
  const ENetAddress any{ENET_HOST_ANY, ENET_PORT_ANY};
  // The pad map gives controllers to players 1 and 2. The client itself is player 1, and player 3
  // has none.
  auto client = std::make_shared<NetPlay::NetPlayClient>(
      std::shared_ptr<ENetHost>(enet_host_create(&any, 1, 1, 0, 0), enet_host_destroy), 1,
      NetPlay::GameSettings{.golf_mode = true, .relay_mode = true, .pad_map = {1, 2}});
  for (const NetPlay::Player& player : {NetPlay::Player{1, "Ann"}, {2, "Bo"}, {3, "Watcher"}})
    client->SetPlayer(player);
  client->SetCurrentGolfer(2);
  g_netplay_golf_window = std::make_unique<NetplayGolfWindow>(client);

  // The end of the text is compared, so a button for Watcher after these two would fail the test.
  EXPECT_THAT(ReadWords(),
              testing::EndsWith("Current Golfer: Bo [ Take Control ] [ Give Control to Bo ] "));
  Press("Golf Mode", "Take Control");
  NetPlay::NetPlayClient::QueuedPacket request;
  EXPECT_TRUE(client->TakeQueuedPacket(&request));

  // The window does not keep the client alive, and with no other window open nothing is left to
  // read.
  client.reset();
  EXPECT_EQ(ReadWords(), "");
}
