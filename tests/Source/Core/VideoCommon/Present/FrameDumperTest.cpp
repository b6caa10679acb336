/*
 * Dumps frames and screenshots into the user directory and reads the images back. In most of the
 * picture checks a frame has a flat colour of its own, so an image that belongs to another frame
 * is found out. Settings and screenshot requests come before the OutputXFB they are meant for. The
 * images may be finished later than that call, so the tests stop the video or the dumping, or wait
 * for the screenshot, before they look.
 */
#include "VideoCommon/Present/FrameDumper.h"

#include <filesystem>

#include <fmt/core.h>

#include "Common/Alert.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"

using namespace std::chrono_literals;
using std::filesystem::exists;

namespace
{
std::string ImageFile(const TestVideo& video, int number)
{
  return video.user_directory / fmt::format("Dump/Frames/framedump_{}.png", number);
}

Colour ColourOf(int frame)
{
  // Good for frames 0 to 12, which gives 240 and 10; 13 would no longer fit into a byte.
  // Neighbours are 20 apart, well over the tolerance of 3.
  return {u8(frame * 20), u8(250 - frame * 20), 99};
}

class FrameDump : public testing::TestWithParam<Renderer>
{
protected:
  TestVideo video;
};
INSTANTIATE_TEST_SUITE_P(, FrameDump, testing::Values(SOFTWARE, VULKAN, OPENGL),
                         testing::PrintToStringParamName());
}  // namespace

TEST_P(FrameDump, HoldsEachFrameWhole)
{
  constexpr int FRAMES = 12;
  // Sizes grow with even frames and leap at 5 and 10: 30, 33, 33, 36, 126, 39. They are multiples
  // of 3, so 4 / 3 of them is exact, and stay below the 160 rows of the quad.
  const auto height_of = [](int frame) { return 30 + frame / 2 * 3 + (frame % 5 == 0) * 90; };

  video.Set(MainSettings::DumpFrames, true);
  ASSERT_TRUE(video.Start(GetParam()));
  Scene scene;
  for (int frame = 1; frame <= FRAMES; ++frame)
  {
    scene.Quad({0, 0, 80, 160}, ColourOf(frame));
    CopyToXFB(64, height_of(frame));
    OutputXFB(64, height_of(frame));
  }
  video.Stop();

  EXPECT_FALSE(exists(ImageFile(video, FRAMES + 1)));
  EXPECT_EQ(std::system(("pngcheck -q " + video.user_directory / "Dump/Frames/*.png").c_str()), 0);
  for (int frame = 1; frame <= FRAMES; ++frame)
  {
    const Picture picture = Convert(ImageFile(video, frame));
    EXPECT_EQ(picture.height, height_of(frame));
    EXPECT_EQ(picture.width, height_of(frame) * 4 / 3);
    EXPECT_THAT(picture.pixels, testing::Each(IsWithin(3, ColourOf(frame)))) << frame;
  }
}

TEST_P(FrameDump, EachImageIsOfTheFrameThatItWasAskedOf)
{
  constexpr int FRAMES = 12;
  const auto screenshot_of = [&](int frame)
  { return video.user_directory / fmt::format("shot{}.png", frame); };

  ASSERT_TRUE(video.Start(GetParam()));
  Scene scene;
  for (int frame = 1; frame <= FRAMES; ++frame)
  {
    scene.Quad({0, 0, 80, 160}, ColourOf(frame));
    CopyToXFB(64, 48);
    // Dumping goes on and off from frame to frame while the numbers run on: frame 1 is image 1, 3
    // is 2 and 11 is 6.
    video.Set(MainSettings::DumpFrames, frame % 2 == 1);
    RequestScreenshot(screenshot_of(frame));
    OutputXFB(64, 48);
  }
  EXPECT_TRUE(g_frame_dumper->WaitForScreenshot(120s));
  EXPECT_TRUE(exists(screenshot_of(FRAMES)));
  video.Stop();

  for (int frame = 1; frame <= FRAMES; ++frame)
  {
    std::vector<std::string> files = {screenshot_of(frame)};
    if (frame % 2 == 1)
      files.push_back(ImageFile(video, frame / 2 + 1));
    for (const std::string& file : files)
    {
      ASSERT_TRUE(exists(file)) << file;
      EXPECT_THAT(Convert(file).pixels, testing::Each(IsWithin(3, ColourOf(frame)))) << file;
    }
  }
  EXPECT_FALSE(exists(ImageFile(video, FRAMES / 2 + 1)));
}

TEST_P(FrameDump, AScreenshotShowsTheCroppedPictureInItsShape)
{
  video.Set(GraphicsSettings::AspectRatio, int(AspectMode::ForceWide));
  g_video_settings.custom_crop = true;
  // Leaves columns 160 to 640 and rows 99 to 495, which is 480 x 396. In the wide shape that
  // height asks for 396 * 16 / 9 = 704 columns.
  g_video_settings.custom_crop_left = 160;
  g_video_settings.custom_crop_top = 99;
  g_video_settings.custom_crop_bottom = 33;
  ASSERT_TRUE(video.Start(GetParam()));

  const std::string file = video.user_directory / "shot.png";
  bool done = false;
  RequestScreenshot(file);
  // The wait blocks until a frame is out, so it needs its own thread. The join comes before done
  // is read and before an ASSERT can leave the test, since destroying a joinable std::thread ends
  // the process.
  std::thread waiter([&] { done = g_frame_dumper->WaitForScreenshot(120s); });
  Scene scene;
  const Card card;
  card.Output(scene);
  waiter.join();
  ASSERT_TRUE(done);

  const Picture picture = Convert(file);
  EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(704, 396));
  EXPECT_TRUE(card.IsShown(picture, {0, 0, 704, 396}, {160, 99, 640, 495}));
  EXPECT_FALSE(exists(ImageFile(video, 1)));
}

TEST(FrameDumper, AsksBeforeItOverwritesASequence)
{
  struct
  {
    bool silent, answer, overwrites;
  } const cases[] = {{false, false, false}, {false, true, true}, {true, false, true}};
  RecordingBackend backend;
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  for (const auto& c : cases)
  {
    // Three bytes, by which the old file is recognised later. Each case writes it anew.
    const std::string first = video.user_directory.Write("Dump/Frames/framedump_1.png", "old");
    std::string questions;
    Common::SetAlertHandler(
        [&](std::string_view text, bool, Common::AlertStyle)
        {
          questions += text;
          return c.answer;
        });
    video.Set(MainSettings::DumpFramesSilent, c.silent);
    video.Set(MainSettings::DumpFrames, true);
    OutputXFB(64, 48);
    // A second frame must not ask again.
    OutputXFB(64, 48);
    // Ends the sequence, so the next case begins at image 1 again.
    g_frame_dumper->StopDumping();

    EXPECT_EQ(questions,
              c.silent ? "" : "Frame dump image(s) '" + first + "' already exists. Overwrite?");
    EXPECT_EQ(std::filesystem::file_size(first) != 3, c.overwrites);
    EXPECT_EQ(MainSettings::DumpFrames.Get(), c.overwrites);
    // The handler refers to variables of this round, so it must not outlive it.
    Common::SetAlertHandler({});
  }
}

TEST(FrameDumper, GoesOnAfterWhatFails)
{
  RecordingBackend backend;
  TestVideo video;
  video.Set(MainSettings::DumpFrames, true);
  ASSERT_TRUE(video.Start(backend));
  for (const char* call : {"", "Map", "CreateStagingTexture", "CreateTexture Frame dump", ""})
  {
    backend.failing_call = call;
    // Heights of 30, 33, 50, 54 and 30, so that the textures of the frame before do not fit.
    OutputXFB(64, 30 + int(std::strlen(call)));
  }
  RequestScreenshot(video.user_directory / "no/such/folder.png");
  OutputXFB(64, 30);
  // A screenshot that cannot be saved has to end the wait too.
  EXPECT_TRUE(g_frame_dumper->WaitForScreenshot(120s));
  video.Stop();

  EXPECT_THAT(video.TakeLog(), testing::HasSubstr("Failed to map texture for dumping."));
  // Three of the six frames met a failing call. They take no number, so the images are 1 to 3.
  EXPECT_TRUE(exists(ImageFile(video, 3)));
  EXPECT_FALSE(exists(ImageFile(video, 4)));
}
