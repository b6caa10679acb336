/*
 * Turns a PNG file into a texture in three steps: LoadPicture decodes it to RGBA bytes,
 * ShrinkPicture halves it on the processor, and MakeTexture uploads it. A failure travels along as
 * an empty picture, for which MakeTexture returns null.
 */
#include "launcher/window/widgets/Artwork.h"

#include <optional>
#include <utility>

#include <SDL3/SDL_render.h>

#include "Common/Formats/PNG.h"
#include "launcher/game/ExtractedGame.h"

namespace Launcher
{
Picture LoadPicture(const std::filesystem::path& file)
{
  Picture picture;
  const std::optional<std::vector<u8>> bytes = ReadFileBytes(file);
  if (!bytes || !Common::LoadPNG(*bytes, &picture.pixels, &picture.width, &picture.height))
    return {};
  return picture;
}

Picture ShrinkPicture(Picture picture, u32 width)
{
  // From a width of 1000 with 300 wanted, one pass gives 500; the next would give 250, so it stops
  // there.
  while (picture.width / 2 >= width && picture.height >= 2)
  {
    Picture half{{}, picture.width / 2, picture.height / 2};
    half.pixels.reserve(std::size_t(half.width) * half.height * 4);
    const std::size_t row = std::size_t(picture.width) * 4;
    for (std::size_t y = 0; y < half.height; ++y)
    {
      for (std::size_t x = 0; x < half.width; ++x)
      {
        // Two source pixels are 8 bytes, hence `x * 8`. An odd last column or row is left out.
        const u8* const first = &picture.pixels[y * 2 * row + x * 8];
        const u8* const four[] = {first, first + 4, first + row, first + row + 4};
        // Transparent pixels have no colour to give.
        u32 sums[4]{};
        // Colours are weighted by alpha. One opaque pixel with red 255 among three clear ones
        // gives 255 * 255 / 255 = 255 for red and 255 / 4 = 63 for alpha, so edges don't darken.
        for (const u8* const pixel : four)
        {
          for (int i = 0; i < 3; ++i)
            sums[i] += u32(pixel[i]) * pixel[3];
          sums[3] += pixel[3];
        }
        for (int i = 0; i < 3; ++i)
          half.pixels.push_back(u8(sums[3] == 0 ? 0 : sums[i] / sums[3]));
        half.pixels.push_back(u8(sums[3] / 4));
      }
    }
    picture = std::move(half);
  }
  return picture;
}

SDL_Texture* MakeTexture(SDL_Renderer* renderer, const Picture& picture)
{
  if (picture.pixels.empty())
    return nullptr;
  SDL_Texture* const texture =
      SDL_CreateTexture(renderer, SDL_PIXELFORMAT_RGBA32, SDL_TEXTUREACCESS_STATIC,
                        int(picture.width), int(picture.height));
  if (texture)
  {
    SDL_UpdateTexture(texture, nullptr, picture.pixels.data(), int(picture.width * 4));
    SDL_SetTextureScaleMode(texture, SDL_SCALEMODE_LINEAR);
  }
  return texture;
}
}  // namespace Launcher
