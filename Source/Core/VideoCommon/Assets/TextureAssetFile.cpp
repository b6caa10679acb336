/*
 * Loads DDS and PNG files into texture data, extends their mip chains from neighbouring files, and
 * checks the outcome. ReadTextureAssetFile picks a reader by extension and then lets
 * LoadCustomMipFiles append levels to the first slice. That step may end the chain with a level
 * that has a size but no pixels, so TrimInvalidMipLevels must run before the levels are used.
 * ValidateTextureDataSize then compares the first level with the size of the game's own texture.
 */
#include "VideoCommon/Assets/TextureAssetFile.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "Common/Files/FileUtil.h"
#include "Common/Files/RegularFile.h"
#include "Common/Formats/PNG.h"
#include "Common/Log.h"
#include "Common/Swap.h"
#include "Common/Text.h"
#include "VideoCommon/Assets/DDSFile.h"

namespace VideoCommon
{
namespace
{
using Level = CustomTextureData::Level;

/// Twice the largest picture that the decoder takes.
constexpr u64 MAX_PNG_FILE_SIZE = u64(2) << 30;

// For comparisons alone. LoadCustomMipFiles builds its paths from the extension as it was spelled,
// which matters where file names are case-sensitive.
std::string GetLowerCaseExtension(const std::string& path)
{
  std::string extension;
  Common::SplitPath(path, nullptr, nullptr, &extension);
  Common::ToLowerInPlace(&extension);
  return extension;
}

bool ReadDDSAsset(const std::string& asset_id, const std::string& path, CustomTextureData* data)
{
  if (!ReadDDSFile(data, path))
  {
    LogError(LogType::Video, "Asset '{}' error - could not load dds texture!", asset_id);
    return false;
  }
  // ReadTextureAssetFile goes on to use slices[0], so success has to leave at least one slice. Its
  // levels may be empty, and the mip files then count from 0.
  if (data->slices.empty())
    data->slices.emplace_back();
  return true;
}

bool ReadPNGAsset(const std::string& asset_id, const std::string& path, AbstractTextureKind type,
                  CustomTextureData* data)
{
  if (type != AbstractTextureKind::Texture2D)
  {
    LogError(LogType::Video, "Asset '{}' error - PNG is not supported for texture type '{}'!",
             asset_id, type);
    return false;
  }
  // Drops further slices and levels that the record may already hold, so that the picture becomes
  // the sole level.
  data->slices.resize(1);
  data->slices[0].levels.resize(1);
  if (!ReadPNGLevel(&data->slices[0].levels[0], path))
  {
    LogError(LogType::Video, "Asset '{}' error - could not load png texture!", asset_id);
    return false;
  }
  return true;
}

struct Size
{
  u32 width, height;
  bool operator==(const Size&) const = default;
};

/// As the file's header has it; nothing without a sound one.
std::optional<Size> ReadSize(const std::string& path, bool is_dds)
{
  // Reads no more than the header, so the size is known before any pixels are decoded.
  FileUtil::StdioFile file = FileUtil::OpenRegularFile(path);
  if (is_dds)
  {
    DDSHeaderInfo info;
    return file.IsOpen() && ParseDDSHeader(file, &info)
               ? std::optional(Size{info.width, info.height})
               : std::nullopt;
  }
  // Every PNG file begins with its signature and the opening of its header; the size follows.
  constexpr std::array<u8, 16> PNG_START{0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n',
                                         0,    0,   0,   13,  'I',  'H',  'D',  'R'};
  // 16 bytes of fixed opening, then the width at offset 16 and the height at 20, four bytes each
  // with the highest first: 0, 0, 1, 0 is 256.
  std::array<u8, 24> start;
  if (!file.IsOpen() || !file.ReadBytes(start.data(), start.size()) ||
      !std::equal(PNG_START.begin(), PNG_START.end(), start.begin()))
  {
    return std::nullopt;
  }
  return Size{Common::ReadBigEndian<u32>(&start[16]), Common::ReadBigEndian<u32>(&start[20])};
}

bool IsLastOfChain(const Level& level)
{
  return level.width == 1 && level.height == 1;
}

// Rounds down but not below 1, so 5x1 is followed by 2x1 and then by 1x1.
Size HalveSize(const Level& level)
{
  return {std::max(1u, level.width / 2), std::max(1u, level.height / 2)};
}

/// Logs why, when they are not all.
std::size_t CountFittingLevels(const std::string& asset_id, std::size_t slice,
                               const std::vector<Level>& levels)
{
  // Starts at 1 because the first level has none before it to be measured against. The index of
  // the first misfit is also the count of levels to keep: 8x8, 4x4, 3x2 gives 2.
  for (std::size_t index = 1; index < levels.size(); ++index)
  {
    const Level &last = levels[index - 1], &level = levels[index];
    // Has to come before the comparison of sizes. Half of 1x1 is 1x1 again, so surplus levels of
    // that size would pass as fitting.
    if (IsLastOfChain(last))
    {
      LogError(LogType::Video,
               "Custom game texture {} has too many 1x1 mipmaps for slice {}. Skipping extra "
               "levels.",
               asset_id, slice);
      return index;
    }
    const Size expected = HalveSize(last);
    if (Size{level.width, level.height} != expected)
    {
      LogError(LogType::Video,
               "Invalid custom game texture size {}x{} for texture asset {}. Slice {} with mipmap "
               "level {} must be {}x{}.",
               level.width, level.height, asset_id, slice, index, expected.width, expected.height);
      return index;
    }
  }
  return levels.size();
}

/// Null when it is one slice with a level.
const char* FindStructuralFault(const CustomTextureData& data)
{
  // The order matters: slices[0] may be looked at only once the list is known not to be empty.
  if (data.slices.empty())
    return "no data was available";
  if (data.slices.size() > 1)
    return "it has more slices than expected";
  if (data.slices[0].levels.empty())
    return "first slice has no data available";
  return nullptr;
}
}  // namespace

bool ReadPNGLevel(Level* level, const std::string& path)
{
  const std::optional<std::string> file = FileUtil::ReadRegularFile(path, MAX_PNG_FILE_SIZE);
  if (!file || !Common::LoadPNG({reinterpret_cast<const u8*>(file->data()), file->size()},
                                &level->data, &level->width, &level->height))
  {
    return false;
  }
  // The decoded pixels are taken as RGBA8 with no gap between rows, hence a row length equal to
  // the width.
  level->format = AbstractTextureFormat::RGBA8;
  level->row_length = level->width;
  return !level->data.empty();
}

bool ReadTextureAssetFile(const std::string& asset_id, const std::string& path,
                          AbstractTextureKind type, CustomTextureData* data)
{
  const std::string extension = GetLowerCaseExtension(path);
  if (extension != ".dds" && extension != ".png")
  {
    LogError(LogType::Video, "Asset '{}' error - extension '{}' unknown!", asset_id, extension);
    return false;
  }
  // The type matters to the PNG reader alone; a DDS file is read without regard to it.
  const bool has_read = extension == ".dds" ? ReadDDSAsset(asset_id, path, data)
                                            : ReadPNGAsset(asset_id, path, type, data);
  // Both readers leave a first slice when they succeed. After a failure there may be none, so the
  // order of this condition guards the access.
  return has_read && LoadCustomMipFiles(path, &data->slices[0].levels);
}

bool LoadCustomMipFiles(const std::string& path, std::vector<Level>* levels)
{
  std::string folder, stem, extension;
  Common::SplitPath(path, &folder, &stem, &extension);
  const std::string file_type = GetLowerCaseExtension(path);

  // Counting goes on from the levels that are already there: a DDS file that holds three is
  // continued by "_mip3". The first number without a file ends the chain, and files behind such a
  // gap are ignored.
  for (u32 mip_index = u32(levels->size());; ++mip_index)
  {
    const std::string name = stem + fmt::format("_mip{}", mip_index);
    const std::string mip_path = folder + name + extension;
    if (!FileUtil::Exists(mip_path))
      return true;
    // Tested inside the loop, so an unsupported extension is an error only when a mip file exists.
    if (file_type != ".dds" && file_type != ".png")
    {
      LogError(LogType::Video, "Custom mipmap '{}' has unsupported extension", name);
      return false;
    }

    const bool is_dds = file_type == ".dds";
    Level level;
    // The size is compared with the level before, so the first level of an empty chain goes
    // unchecked. The test for 1x1 is needed here too, since a second 1x1 level would equal the
    // halved size. After 8x8, a header that says 5x5 stops the loading.
    if (const std::optional<Size> size =
            levels->empty() ? std::nullopt : ReadSize(mip_path, is_dds);
        size && (IsLastOfChain(levels->back()) || *size != HalveSize(levels->back())))
    {
      // `TrimInvalidMipLevels` cuts it off and says why. Small files can hold huge pictures, so
      // neither its own nor those behind it are read.
      level.width = size->width;
      level.height = size->height;
      levels->push_back(std::move(level));
      return true;
    }
    // Also reached when the header gave no size, so that the loader decides and an unreadable file
    // is reported as a failure to load.
    if (!(is_dds ? ReadDDSLevel(&level, mip_path, mip_index) : ReadPNGLevel(&level, mip_path)))
    {
      LogError(LogType::Video, "Custom mipmap '{}' failed to load", name);
      return false;
    }
    levels->push_back(std::move(level));
  }
}

bool TrimInvalidMipLevels(const std::string& asset_id, CustomTextureData* data)
{
  for (std::size_t slice = 0; slice < data->slices.size(); ++slice)
  {
    std::vector<Level>& levels = data->slices[slice].levels;
    // Trimming comes before the comparison of formats, so a level that is cut off can't fail the
    // texture by its format. The count is at most the present size, so this only shrinks.
    levels.resize(CountFittingLevels(asset_id, slice, levels));
    // With no levels the predicate doesn't run, so levels[0] is not touched on an empty chain.
    if (std::ranges::any_of(levels, [&](const Level& l) { return l.format != levels[0].format; }))
    {
      LogError(LogType::Video,
               "Custom game texture {} has inconsistent formats across mip levels for slice {}.",
               asset_id, slice);
      return false;
    }
  }
  return true;
}

bool ValidateTextureDataSize(const std::string& asset_id, const CustomTextureData& data,
                             u32 native_width, u32 native_height)
{
  if (const char* const fault = FindStructuralFault(data))
  {
    LogError(LogType::Video, "Texture data can't be validated for asset '{}' because {}.", asset_id,
             fault);
    return false;
  }

  const Level& level = data.slices[0].levels[0];
  // Compares the aspects by cross-multiplying, which needs no division and loses nothing to
  // rounding: 512x256 for a native 128x64 gives 32768 on both sides.
  if (level.width * native_height != level.height * native_width)
  {
    LogWarning(LogType::Video,
               "Invalid texture data size {}x{} for asset '{}'. The aspect differs from the native "
               "size {}x{}.",
               level.width, level.height, asset_id, native_width, native_height);
  }
  // The tests for zero keep the remainders from dividing by it. The aspect can be right and the
  // factor still odd: 300x150 for 200x100 passes the check above, but 300 % 200 is 100.
  if (native_width != 0 && native_height != 0 &&
      (level.width % native_width != 0 || level.height % native_height != 0))
  {
    LogWarning(LogType::Video,
               "Invalid texture data size {}x{} for asset '{}'. Please use an integer upscaling "
               "factor based on the native size {}x{}.",
               level.width, level.height, asset_id, native_width, native_height);
  }
  return true;
}
}  // namespace VideoCommon
