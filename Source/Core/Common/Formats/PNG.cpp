/*
 * Converts between PNG data and rows of 8-bit pixels with libspng. Loading works from memory and
 * hands over its results only once the whole image is decoded. Both ways of saving go through
 * `Save`, which owns the file, and `Encode`, which owns the encoder and pulls one row at a time
 * from a callback.
 */
#include "Common/Formats/PNG.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>

#include <spng.h>

#include "Common/Log.h"

namespace Common
{
namespace
{
struct ContextDeleter
{
  void operator()(spng_ctx* context) const { spng_ctx_free(context); }
};
using Context = std::unique_ptr<spng_ctx, ContextDeleter>;

/// No host GPU takes a larger texture.
constexpr u32 LARGEST_SIDE = 16384;
constexpr std::size_t LARGEST_CHUNK = 64 << 20;

/// Writes the image row by row. `get_row` returns the address of a row of the file's format.
template <typename GetRow>
int Encode(std::FILE* file, PNGFormat format, u32 width, u32 height, int level, GetRow get_row)
{
  const Context context(spng_ctx_new(SPNG_CTX_ENCODER));
  const bool has_alpha = format == PNGFormat::RGBA;
  spng_ihdr header{};
  header.width = width;
  header.height = height;
  header.bit_depth = 8;
  header.color_type = u8(has_alpha ? SPNG_COLOR_TYPE_TRUECOLOR_ALPHA : SPNG_COLOR_TYPE_TRUECOLOR);

  int error = spng_set_png_file(context.get(), file);
  if (!error)
    error = spng_set_option(context.get(), SPNG_IMG_COMPRESSION_LEVEL, level);
  if (!error)
    error = spng_set_ihdr(context.get(), &header);
  // Without pixels, this call only prepares row-by-row encoding. Finalizing makes the last row
  // write the end of the file too.
  if (!error)
  {
    error = spng_encode_image(context.get(), nullptr, 0, SPNG_FMT_PNG,
                              SPNG_ENCODE_PROGRESSIVE | SPNG_ENCODE_FINALIZE);
  }
  const std::size_t row_size = std::size_t(width) * (has_alpha ? 4 : 3);
  for (u32 y = 0; !error && y < height; ++y)
    error = spng_encode_row(context.get(), get_row(y), row_size);
  // The last row reports SPNG_EOI, which means success here.
  return error == SPNG_EOI ? 0 : error;
}

template <typename GetRow>
bool Save(const std::string& path, PNGFormat format, u32 width, u32 height, int level,
          GetRow get_row)
{
  // An existing file is emptied at once, so its old contents are lost even if encoding fails.
  std::FILE* const file = std::fopen(path.c_str(), "wbe");
  if (!file)
  {
    LogError(LogType::Video, "Cannot create {}: {}", path, std::strerror(errno));
    return false;
  }
  const int error = Encode(file, format, width, height, level, get_row);
  // Closing flushes what is still buffered, so it can fail, say on a full disk, after every row
  // was accepted.
  const bool closed = std::fclose(file) == 0;
  if (!error && closed)
    return true;
  LogError(LogType::Video, "Cannot write {}: {}", path,
           error ? spng_strerror(error) : std::strerror(errno));
  // No half an image is left behind; a device that was written to is.
  std::error_code ignored;
  if (std::filesystem::is_regular_file(path, ignored))
    std::filesystem::remove(path, ignored);
  return false;
}
}  // namespace

bool LoadPNG(std::span<const u8> file, std::vector<u8>* pixels, u32* width, u32* height)
{
  const Context context(spng_ctx_new(0));
  spng_ihdr header;
  std::size_t size;
  // The limits come first because reading the header checks against them. They bound the buffer
  // below to 16384 x 16384 x 4 bytes, or 1 GiB.
  if (spng_set_image_limits(context.get(), LARGEST_SIDE, LARGEST_SIDE) ||
      spng_set_chunk_limits(context.get(), LARGEST_CHUNK, LARGEST_CHUNK) ||
      spng_set_png_buffer(context.get(), file.data(), file.size()) ||
      spng_get_ihdr(context.get(), &header) ||
      spng_decoded_image_size(context.get(), SPNG_FMT_RGBA8, &size))
    return false;
  // The flag applies the transparency that palette and grey images keep in a chunk of their own.
  std::vector<u8> decoded(size);
  if (spng_decode_image(context.get(), decoded.data(), size, SPNG_FMT_RGBA8, SPNG_DECODE_TRNS))
    return false;
  *pixels = std::move(decoded);
  *width = header.width;
  *height = header.height;
  return true;
}

// `stride` is in bytes and may exceed a row's own size: with 256, row 2 starts at byte 512.
bool SavePNG(const std::string& path, const u8* pixels, PNGFormat format, u32 width, u32 height,
             u32 stride, int level)
{
  return Save(path, format, width, height, level,
              [=](u32 y) { return pixels + std::size_t(y) * stride; });
}

bool SaveRGBA8AsRGBPNG(const std::string& path, const u8* pixels, u32 width, u32 height, u32 stride,
                       int level)
{
  // `Encode` uses up each row before it asks for the next, so one buffer serves them all. Pixel 2
  // goes from bytes 8-10 to bytes 6-8.
  std::vector<u8> row(std::size_t(width) * 3);
  return Save(path, PNGFormat::RGB, width, height, level,
              [&](u32 y)
              {
                const u8* from = pixels + std::size_t(y) * stride;
                for (std::size_t x = 0; x < width; ++x)
                  std::memcpy(&row[x * 3], from + x * 4, 3);
                return row.data();
              });
}
}  // namespace Common
