#pragma once

#include <string>

#include "Common/Types.h"
#include "VideoCommon/Assets/CustomTextureData.h"

namespace FileUtil
{
class StdioFile;
}

// DDS files of 24 and 32 bits for a texel, which become RGBA8, and of those block formats that the
// running backend can sample. The readers fail without a word, but for sides that are not whole
// blocks, and leave their record partly filled.
namespace VideoCommon
{
struct DDSHeaderInfo
{
  u32 block_size = 1;       // texels along a block's side
  u32 bytes_per_block = 4;  // in the file
  u32 width = 0;
  u32 height = 0;
  u32 mip_count = 0;
  u32 slice_count = 0;
  AbstractTextureFormat format = AbstractTextureFormat::RGBA8;
  u64 first_level_offset = 0;
  u64 first_level_size = 0;
  u32 first_level_row_length = 0;
  void (*convert)(CustomTextureData::Level* level) = nullptr;
};

/// From the file's start. Leaves its position at the first level.
bool ParseDDSHeader(FileUtil::StdioFile& file, DDSHeaderInfo* info);
/// Appends all slices. A file that ends early is accepted if it holds the last slice's first level.
bool ReadDDSFile(CustomTextureData* texture, const std::string& path);
/// Only the file's first level, which is to be level `mip_index` of a texture.
bool ReadDDSLevel(CustomTextureData::Level* level, const std::string& path, u32 mip_index);
}  // namespace VideoCommon
