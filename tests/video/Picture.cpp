/*
 * Makes reproducible noise by drawing one number from a seeded generator per pixel.
 */
#include "video/Picture.h"

#include <random>

Picture Noise(int width, int height, u32 seed)
{
  std::mt19937 random(seed);
  Picture picture(width, height);
  for (Colour& pixel : picture.pixels)
    pixel = Colour::FromARGB(random());
  return picture;
}
