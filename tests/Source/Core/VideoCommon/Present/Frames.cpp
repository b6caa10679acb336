/*
 * Sends test pictures from the EFB through the XFB to the output and checks what arrives. Card
 * draws and outputs four flat colours; IsShown samples them in a picture read from a window or,
 * through Convert, from an image file. CopyToXFB and OutputXFB need the same width, since both
 * derive the stride from it.
 */
#include "Source/Core/VideoCommon/Present/Frames.h"

#include <cstdio>

#include <fmt/core.h>

#include "Eventually.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Feed/OutputFrame.h"

void CopyToXFB(int width, int height)
{
  // YUYV takes two bytes for a pixel.
  Copy({0, 0, width, height}, {.address = XFB_ADDRESS}, width * 2);
}

void OutputXFB(int width, int height)
{
  OutputFrame(XFB_ADDRESS, width, width * 2, height);
}

void Card::Output(Scene& scene) const
{
  const auto [x, y] = MEETING;
  scene.Quad({0, 0, x, y}, colours[0]).Quad({x, 0, 640, y}, colours[1]);
  scene.Quad({0, y, x, 528}, colours[2]).Quad({x, y, 640, 528}, colours[3]);
  CopyToXFB();
  OutputXFB();
}

testing::AssertionResult Card::IsShown(const Picture& picture, const Rect& place,
                                       const Rect& part) const
{
  constexpr int BLUR = 6;  // pixels on each side of an edge
  // Multiplying first keeps the loss below one pixel. Column 200 of 640 in a place 320 wide comes
  // to 200 * 320 / 640 = 100, so columns 0, 94, 106 and 319 are read.
  const int middle_x = place.left + (MEETING.x - part.left) * place.GetWidth() / part.GetWidth();
  const int middle_y = place.top + (MEETING.y - part.top) * place.GetHeight() / part.GetHeight();
  if (place.right > picture.width || place.bottom > picture.height)
    return testing::AssertionFailure() << "only " << picture.width << " x " << picture.height;

  for (const int y : {place.top, middle_y - BLUR, middle_y + BLUR, place.bottom - 1})
  {
    for (const int x : {place.left, middle_x - BLUR, middle_x + BLUR, place.right - 1})
    {
      const Colour expected = colours[(y > middle_y) * 2 + (x > middle_x)];
      // The most that the way through YUYV loses.
      if (picture.At(x, y).DistanceTo(expected) > 3)
      {
        return testing::AssertionFailure()
               << picture.At(x, y) << " for " << expected << " at " << x << ", " << y;
      }
    }
  }
  return testing::AssertionSuccess();
}

testing::AssertionResult ComesToShow(
    const TestWindow& window, const std::function<void()>& output_frame,
    const std::function<testing::AssertionResult(const Picture&)>& check)
{
  return Eventually(
      [&]
      {
        output_frame();
        return check(window.Read());
      });
}

Picture Convert(const std::string& path, const std::string& operations)
{
  const std::string command = fmt::format("convert '{}' {} -depth 8 ppm:-", path, operations);
  FILE* const output = popen(command.c_str(), "r");
  Picture picture;
  // %*c takes just the one byte that ends the header. A space there would also swallow first pixel
  // bytes that look like white space.
  if (int width, height; std::fscanf(output, "P6 %d %d 255%*c", &width, &height) == 2)
    picture = Picture(width, height);
  for (Colour& pixel : picture.pixels)
    EXPECT_EQ(std::fread(&pixel, 1, 3, output), 3u);
  // pclose waits for the program, whose failure discards even what was read.
  return pclose(output) == 0 ? picture : Picture();
}
