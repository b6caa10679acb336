/*
 * Reads DDS files into CustomTextureData, either as RGBA8 or as compressed blocks that the backend
 * supports. ParseDDSHeader checks the headers, matches the pixel layout against two tables and
 * leaves the file at the first texel. ReadDDSFile then reads slice after slice, each with its
 * levels from the largest down, while ReadDDSLevel takes a single level from a file of its own.
 * Both go through ReadDDSMipLevel, which compares a level's size with what is left of the file
 * before allocating, and converts plain texels once they are read.
 */
#include "VideoCommon/Assets/DDSFile.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "Common/Align.h"
#include "Common/Files/RegularFile.h"
#include "Common/Log.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Textures/TexelEncodings.h"

namespace VideoCommon
{
namespace
{
using Level = CustomTextureData::Level;
using TexelEncodings::OPAQUE_ALPHA;
using TexelEncodings::SwapRedAndBlue;
static_assert(std::endian::native == std::endian::little,
              "Headers and texels are read as they lie");

// Puts the first character in the lowest byte, as a little-endian read of the file does: "DXT1"
// becomes 0x31545844. The array length of 5 counts the terminating null.
constexpr u32 FourCC(const char (&text)[5])
{
  return u32(text[0]) | u32(text[1]) << 8 | u32(text[2]) << 16 | u32(text[3]) << 24;
}

// Compared as a whole against PLAIN_LAYOUTS, so a file whose size, flags or masks differ in one
// bit from a row does not match it.
struct PixelLayout
{
  bool operator==(const PixelLayout&) const = default;

  u32 size;
  u32 flags;
  u32 four_cc;
  u32 bit_count;
  u32 red_mask, green_mask, blue_mask, alpha_mask;
};

// Filled by a single read, so the order and width of the fields are those of the file: 4 bytes of
// magic and 124 of header.
struct Header
{
  u32 magic;
  u32 size;  // without the magic
  u32 flags;
  u32 height, width;
  u32 pitch;
  u32 depth;
  u32 mip_count;
  std::array<u32, 11> reserved;
  PixelLayout layout;
  u32 caps, caps2;
  std::array<u32, 3> unused;
};
static_assert(sizeof(Header) == 128);

/// Follows the header when its code is "DX10".
struct ExtendedHeader
{
  u32 dxgi_format;
  u32 dimension;
  u32 flags;
  u32 array_size;
  u32 flags2;
};

constexpr u32 HEADER_REQUIRED = 0x1 | 0x2 | 0x4 | 0x1000;  // caps, height, width, pixel layout
constexpr u32 HEADER_PITCH = 0x8 | 0x80000;                // only both together
constexpr u32 HEADER_MIP_COUNT = 0x20000;
constexpr u32 HEADER_VOLUME = 0x800000;
constexpr u32 LAYOUT_FOUR_CC = 0x4;
constexpr u32 LAYOUT_RGB = 0x40;
constexpr u32 LAYOUT_RGBA = 0x41;
constexpr u32 CAPS2_CUBE = 0x200;
constexpr u32 CAPS2_ALL_FACES = 0xFC00;

/// No host GPU takes a larger texture.
constexpr u32 LARGEST_SIDE = 16384;

// The data size must be a multiple of 4, or `at` would step past `end` without meeting it. The
// copies through memcpy avoid reading bytes through a u32 pointer.
template <typename Function>
void TransformTexels(Level* level, Function function)
{
  u8* const end = level->data.data() + level->data.size();
  for (u8* at = level->data.data(); at != end; at += sizeof(u32))
  {
    u32 texel;
    std::memcpy(&texel, at, sizeof(texel));
    texel = function(texel);
    std::memcpy(at, &texel, sizeof(texel));
  }
}

void ConvertBGRA8ToRGBA8(Level* level)
{
  TransformTexels(level, [](u32 texel) { return SwapRedAndBlue(texel); });
}

// The fourth byte of these texels is not alpha, so it is overwritten to make them opaque.
void ConvertBGRX8ToRGBA8(Level* level)
{
  TransformTexels(level, [](u32 texel) { return SwapRedAndBlue(texel) | OPAQUE_ALPHA; });
}

void ConvertRGBX8ToRGBA8(Level* level)
{
  TransformTexels(level, [](u32 texel) { return texel | OPAQUE_ALPHA; });
}

void ConvertBGR8ToRGBA8(Level* level)
{
  // The three-byte texels move to `source` and a buffer a third larger takes their place: 12
  // bytes, or 4 texels, become 16.
  const std::vector<u8> source =
      std::exchange(level->data, std::vector<u8>(level->data.size() / 3 * 4));
  const u8* from = source.data();
  TransformTexels(level,
                  [&](u32)
                  {
                    // The texel passed in is ignored; each call takes the next three source bytes
                    // instead. Bytes 10, 20, 30 come out as 30, 20, 10 and an opaque alpha.
                    const u8* const bgr = std::exchange(from, from + 3);
                    return u32(bgr[2]) | u32(bgr[1]) << 8 | u32(bgr[0]) << 16 | OPAQUE_ALPHA;
                  });
}

constexpr struct
{
  PixelLayout layout;
  // Null where the texels are already RGBA8.
  void (*convert)(Level*);
} PLAIN_LAYOUTS[] = {
    {{32, LAYOUT_RGBA, 0, 32, 0xFF0000, 0xFF00, 0x0000FF, OPAQUE_ALPHA}, ConvertBGRA8ToRGBA8},
    {{32, LAYOUT_RGB, 0, 32, 0xFF0000, 0xFF00, 0x0000FF, 0}, ConvertBGRX8ToRGBA8},
    {{32, LAYOUT_RGB, 0, 32, 0x0000FF, 0xFF00, 0xFF0000, 0}, ConvertRGBX8ToRGBA8},
    {{32, LAYOUT_RGB, 0, 24, 0xFF0000, 0xFF00, 0x0000FF, 0}, ConvertBGR8ToRGBA8},
    {{32, LAYOUT_RGBA, 0, 32, 0x0000FF, 0xFF00, 0xFF0000, OPAQUE_ALPHA}, nullptr},
};

constexpr u32 EXTENDED = FourCC("DX10");

constexpr struct
{
  u32 four_cc;
  u32 dxgi_format;
  AbstractTextureFormat format;
  // A pointer to member, because the table is constant while the backend's abilities are known
  // only at run time.
  bool VideoBackendInfo::*support;
} BLOCK_FORMATS[] = {
    {FourCC("DXT1"), 71, AbstractTextureFormat::DXT1, &VideoBackendInfo::supports_s3tc},
    {FourCC("DXT3"), 74, AbstractTextureFormat::DXT3, &VideoBackendInfo::supports_s3tc},
    {FourCC("DXT5"), 77, AbstractTextureFormat::DXT5, &VideoBackendInfo::supports_s3tc},
    {EXTENDED, 98, AbstractTextureFormat::BPTC, &VideoBackendInfo::supports_bptc},
};

constexpr bool HasAll(u32 flags, u32 wanted)
{
  return (flags & wanted) == wanted;
}

bool IsSound(const Header& header)
{
  const auto is_side = [](u32 side) { return side != 0 && side <= LARGEST_SIDE; };
  return header.magic == FourCC("DDS ") && header.size >= sizeof(Header) - sizeof(header.magic) &&
         HasAll(header.flags, HEADER_REQUIRED) && !(header.flags & HEADER_VOLUME) &&
         is_side(header.width) && is_side(header.height);
}

// A flagged count of 0 stands for the full chain: 256x64 gives bit_width(256) = 9 levels, from 256
// down to 1. A count that is too high is not refused here; ReadDDSFile stops at the first level it
// cannot read.
u32 CountLevels(const Header& header)
{
  if (!(header.flags & HEADER_MIP_COUNT))
    return 1;
  return header.mip_count != 0 ? header.mip_count
                               : u32(std::bit_width(std::max(header.width, header.height)));
}

bool CountFaces(const Header& header, DDSHeaderInfo* info)
{
  const bool is_cube = header.caps2 & CAPS2_CUBE;
  info->slice_count = is_cube ? 6 : 1;
  // A cube that lacks any of its six faces is refused.
  return !is_cube || HasAll(header.caps2, CAPS2_ALL_FACES);
}

// Sets only the size and the converter; the format and block size stay as `info` came in.
bool ChoosePlainLayout(const PixelLayout& layout, DDSHeaderInfo* info)
{
  for (const auto& row : PLAIN_LAYOUTS)
  {
    if (row.layout != layout)
      continue;
    info->bytes_per_block = layout.bit_count / 8;
    info->convert = row.convert;
    return true;
  }
  return false;
}

bool ChooseBlockFormat(u32 four_cc, u32 dxgi_format, DDSHeaderInfo* info)
{
  for (const auto& row : BLOCK_FORMATS)
  {
    // With "DX10" the format number decides and the row's own code is ignored, so "DX10" with 71
    // finds the DXT1 row. Otherwise only the code counts.
    if (four_cc == EXTENDED ? row.dxgi_format != dxgi_format : row.four_cc != four_cc)
      continue;
    info->format = row.format;
    info->block_size = AbstractTexture::GetBlockSizeForFormat(row.format);
    info->bytes_per_block = AbstractTexture::GetTexelSizeForFormat(row.format);
    // A known format still fails if the backend cannot sample it.
    return g_backend_info.*row.support;
  }
  return false;
}

bool ReadFormatAndSlices(FileUtil::StdioFile& file, const Header& header, DDSHeaderInfo* info)
{
  const PixelLayout& layout = header.layout;
  if (!(layout.flags & LAYOUT_FOUR_CC))
    return CountFaces(header, info) && ChoosePlainLayout(layout, info);
  if (layout.four_cc != EXTENDED)
    return CountFaces(header, info) && ChooseBlockFormat(layout.four_cc, 0, info);

  // Read only for "DX10", so that in the other cases the file position stays right behind the
  // first header, where the texels begin.
  ExtendedHeader extended;
  if (!file.ReadBytes(&extended, sizeof(extended)))
    return false;
  info->slice_count = extended.array_size;
  return ChooseBlockFormat(EXTENDED, extended.dxgi_format, info);
}

struct LevelGeometry
{
  u32 width, height;
  u32 row_length;
  u64 size;  // in the file
};

u32 CountBlocks(const DDSHeaderInfo& info, u32 texels)
{
  return Common::DivideRoundingUp(texels, info.block_size);
}

// For blocks of 4x4 texels and 8 bytes, a 10x6 level has 3 blocks in a row and 2 rows of them: the
// row length is 12 and the size 48. The product is widened to 64 bits first, as a large pitch
// could overflow 32.
LevelGeometry MeasureLevel(const DDSHeaderInfo& info, u32 width, u32 height, u32 blocks_per_row)
{
  return {width, height, blocks_per_row * info.block_size,
          u64(blocks_per_row) * info.bytes_per_block * CountBlocks(info, height)};
}

LevelGeometry FirstLevel(const DDSHeaderInfo& info)
{
  return {info.width, info.height, info.first_level_row_length, info.first_level_size};
}

/// Only the first level has a pitch.
LevelGeometry NextLevel(const DDSHeaderInfo& info, const LevelGeometry& last)
{
  // A side stops at 1 while the other goes on halving: 4x1, 2x1, 1x1.
  const u32 width = std::max(1u, last.width / 2);
  return MeasureLevel(info, width, std::max(1u, last.height / 2), CountBlocks(info, width));
}

bool ReadDDSMipLevel(Level* level, FileUtil::StdioFile& file, const std::string& path,
                     u32 mip_index, const DDSHeaderInfo& info, const LevelGeometry& geometry)
{
  // Smaller levels are exempt, since halving ends at sides of 2 and 1, which fill only part of a
  // block.
  if (mip_index == 0 &&
      (geometry.width % info.block_size != 0 || geometry.height % info.block_size != 0))
  {
    LogError(LogType::Video,
             "Invalid dimensions for DDS texture {}. For compressed textures of this format, the "
             "width/height of the first mip level must be a multiple of {}.",
             path, info.block_size);
    return false;
  }
  // A header may promise anything: no more is allocated than the file holds.
  if (!file.IsGood() || u64(file.Tell()) + geometry.size > file.GetSize())
    return false;

  *level = {std::vector<u8>(geometry.size), info.format, geometry.width, geometry.height,
            geometry.row_length};
  if (!file.ReadBytes(level->data.data(), level->data.size()))
    return false;
  // Comes after the read because the buffer has the file's size until then, and a conversion may
  // replace it with a larger one.
  if (info.convert)
    info.convert(level);
  return true;
}
}  // namespace

bool ParseDDSHeader(FileUtil::StdioFile& file, DDSHeaderInfo* info)
{
  Header header;
  if (!file.ReadBytes(&header, sizeof(header)) || !IsSound(header) ||
      !ReadFormatAndSlices(file, header, info))
  {
    return false;
  }
  info->width = header.width;
  info->height = header.height;
  info->mip_count = CountLevels(header);

  // The pitch is in bytes: 512 with 4-byte texels makes rows of 128, even if the image is only 100
  // wide. Without both flags the rows are taken as tightly packed. The division relies on
  // ReadFormatAndSlices having set bytes_per_block.
  const u32 blocks_per_row = HasAll(header.flags, HEADER_PITCH)
                                 ? header.pitch / info->bytes_per_block
                                 : CountBlocks(*info, header.width);
  const LevelGeometry first = MeasureLevel(*info, header.width, header.height, blocks_per_row);
  info->first_level_offset = u64(file.Tell());
  info->first_level_size = first.size;
  info->first_level_row_length = first.row_length;
  // Rows shorter than the image are refused, as with a pitch of 256 for 100 texels of 4 bytes,
  // which holds just 64.
  return first.row_length >= first.width && info->first_level_offset < file.GetSize();
}

bool ReadDDSFile(CustomTextureData* texture, const std::string& path)
{
  FileUtil::StdioFile file = FileUtil::OpenRegularFile(path);
  DDSHeaderInfo info;
  if (!file.IsOpen() || !ParseDDSHeader(file, &info))
    return false;

  for (u32 slice = 0; slice < info.slice_count; ++slice)
  {
    std::vector<Level>& levels = texture->slices.emplace_back().levels;
    LevelGeometry geometry = FirstLevel(info);
    for (u32 mip_index = 0; mip_index < info.mip_count; ++mip_index)
    {
      Level level;
      // A chain that ends early is kept as far as it goes; only a slice without its first level
      // fails the whole file.
      if (!ReadDDSMipLevel(&level, file, path, mip_index, info, geometry))
        break;
      levels.push_back(std::move(level));
      geometry = NextLevel(info, geometry);
    }
    if (levels.empty())
      return false;
  }
  return true;
}

bool ReadDDSLevel(Level* level, const std::string& path, u32 mip_index)
{
  FileUtil::StdioFile file = FileUtil::OpenRegularFile(path);
  DDSHeaderInfo info;
  // The level is measured by this file's own header, whatever its index. The index only matters
  // for the block-multiple check, which applies to index 0.
  return file.IsOpen() && ParseDDSHeader(file, &info) &&
         ReadDDSMipLevel(level, file, path, mip_index, info, FirstLevel(info));
}
}  // namespace VideoCommon
