/*
 * Checks the PNG reader and writer against other programs, so that a mistake common to both cannot
 * hide. ImageMagick writes files for LoadPNG, and reads back what SavePNG and SaveRGBA8AsRGBPNG
 * have written; pngcheck looks at the SavePNG files too. The last test uses cut files and paths
 * that cannot be written. The programs run through the shell and must be installed.
 */
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Formats/PNG.h"
#include "ImageMagick.h"
#include "TemporaryFolder.h"

using namespace Common;

namespace
{
std::vector<u8> ReadFile(const std::string& path)
{
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

bool Succeeds(const std::string& command)
{
  // A program that the shell cannot find gives a nonzero status as well, so it counts as a
  // failure.
  return std::system(command.c_str()) == 0;
}

// Five pixels of one, two or four bits end inside a byte, so packed rows have unused bits at their
// end.
constexpr u32 WIDTH = 5, HEIGHT = 3;

/// Rows of `stride` bytes, whose rest must not show.
std::vector<u8> MakePixels(u32 pixel_size, u32 stride)
{
  std::vector<u8> pixels(HEIGHT * stride, 0xEE);
  for (u32 y = 0; y < HEIGHT; ++y)
  {
    // The sum wraps at 256: byte 19 of row 2 is 160 + 209 = 369, stored as 113.
    for (u32 i = 0; i < WIDTH * pixel_size; ++i)
      pixels[y * stride + i] = u8(y * 80 + i * 11);
  }
  return pixels;
}
}  // namespace

TEST(PNG, ReadsWhatOthersWrite)
{
  const TemporaryFolder folder;
  // A colour that is transparent in some places, so that a palette image needs transparency.
  std::string pixels;
  // Pixels 0, 4, 8 and 12 get alpha 0 and the others 255. The braces append each char by itself,
  // so zero bytes are kept.
  for (u32 i = 0; i < WIDTH * HEIGHT; ++i)
    pixels += {char(i * 16), char(255 - i), char(i % 3 * 100), char(i % 4 ? 0xFF : 0)};
  const std::string source = folder.Write("source.rgba", pixels);

  // Each entry ends in ImageMagick's format prefix, which has to stand directly before the file
  // name; that is why the path is joined without a blank.
  for (const char* const options : {
           "PNG32:",
           "-interlace PNG PNG32:",
           "PNG8:",
           "PNG64:",
           "-alpha off PNG24:",
           "-alpha off PNG48:",
           "-alpha off -colorspace Gray PNG:",
           "-alpha off -monochrome PNG:",
       })
  {
    SCOPED_TRACE(options);
    const std::string path = folder / "image.png";
    // Raw RGBA has no header, so the size and depth must be given here.
    ASSERT_TRUE(Succeeds("convert -size 5x3 -depth 8 'rgba:" + source + "' " + options + path));
    std::vector<u8> loaded;
    u32 width = 0, height = 0;
    ASSERT_TRUE(LoadPNG(ReadFile(path), &loaded, &width, &height));
    EXPECT_EQ(width, WIDTH);
    EXPECT_EQ(height, HEIGHT);
    // The source pixels would be the wrong measure, since the grey and monochrome conversions
    // change them.
    EXPECT_EQ(loaded, ReadWithImageMagick(path));
  }
}

TEST(PNG, WritesWhatOthersRead)
{
  const TemporaryFolder folder;
  const std::string path = folder / "image.png";
  for (const PNGFormat format : {PNGFormat::RGB, PNGFormat::RGBA})
  {
    // Nine spare bytes end each row, which makes the stride 24 for RGB and 29 for RGBA.
    const u32 pixel_size = format == PNGFormat::RGBA ? 4 : 3, stride = WIDTH * pixel_size + 9;
    const std::vector<u8> pixels = MakePixels(pixel_size, stride);
    ASSERT_TRUE(SavePNG(path, pixels.data(), format, WIDTH, HEIGHT, stride, 9));
    EXPECT_TRUE(Succeeds("pngcheck -q '" + path + "'"));
    const std::vector<u8> read = ReadWithImageMagick(path);
    ASSERT_EQ(read.size(), WIDTH * HEIGHT * 4);
    for (u32 i = 0; i < WIDTH * HEIGHT; ++i)
    {
      // For RGB, pixel 7 is in row 1, column 2, so it starts at 1 * 24 + 2 * 3 = 30.
      const u8* const pixel = &pixels[i / WIDTH * stride + i % WIDTH * pixel_size];
      EXPECT_TRUE(std::equal(pixel, pixel + pixel_size, &read[i * 4])) << i;
    }
  }

  const std::vector<u8> pixels = MakePixels(4, 64);
  ASSERT_TRUE(SaveRGBA8AsRGBPNG(path, pixels.data(), WIDTH, HEIGHT, 64));
  const std::vector<u8> read = ReadWithImageMagick(path);
  ASSERT_EQ(read.size(), WIDTH * HEIGHT * 4);
  for (u32 i = 0; i < WIDTH * HEIGHT; ++i)
  {
    EXPECT_TRUE(
        std::equal(&read[i * 4], &read[i * 4 + 3], &pixels[i / WIDTH * 64 + i % WIDTH * 4]));
    // The source alpha varies, but the file has none and so reads back opaque.
    EXPECT_EQ(read[i * 4 + 3], 0xFF);
  }
}

TEST(PNG, RefusesWhatIsNoImage)
{
  const TemporaryFolder folder;
  const std::string path = folder / "image.png";
  const std::vector<u8> pixels = MakePixels(4, 20);
  ASSERT_TRUE(SavePNG(path, pixels.data(), PNGFormat::RGBA, WIDTH, HEIGHT, 20));
  const std::vector<u8> file = ReadFile(path);

  // The last 16 bytes are a checksum and the end mark, which the pixels do not need.
  std::vector<u8> loaded{1, 2, 3};
  // The image is 5 by 3, so these values show whether a refused load wrote to its outputs.
  u32 width = 7, height = 8;
  for (std::size_t size = 0; size < file.size() - 16; ++size)
    EXPECT_FALSE(LoadPNG(std::span(file).first(size), &loaded, &width, &height)) << size;
  EXPECT_EQ(loaded.size(), 3u);
  EXPECT_EQ(width, 7u);

  EXPECT_FALSE(SavePNG(folder / "missing/image.png", pixels.data(), PNGFormat::RGBA, 5, 3, 20));
  std::filesystem::create_symlink("/dev/full", folder / "full.png");
  // /dev/full can be opened but fails every write, so the error comes up only after the file is
  // open.
  EXPECT_FALSE(SavePNG(folder / "full.png", pixels.data(), PNGFormat::RGBA, 5, 3, 20));
}
