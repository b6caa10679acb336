#include "Eventually.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "video/TestVideo.h"

TEST(Readme, ShowsItsTriangle)
{
  TestVideo video;
  VULKAN.prepare();
  video.window = OpenX11Window(400, 300);
  const WindowSystemInfo window = video.window->GetInfo();

#include "ReadmeExample.inc"

  // The window may lag behind.
  EXPECT_TRUE(Eventually([&] { return video.window->Read().At(200, 187) != Colour{0, 0, 0}; }));
  const Picture picture = video.window->Read();

  // A third of each corner's colour.
  EXPECT_THAT(picture.At(200, 187), IsWithin(6, {117, 117, 117}));
  EXPECT_THAT(picture.At(200, 45), IsWithin(12, {255, 64, 32}));
  EXPECT_THAT(picture.At(80, 60), IsWithin(2, {0, 0, 0}));
}
