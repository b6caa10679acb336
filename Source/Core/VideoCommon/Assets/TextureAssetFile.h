#pragma once

#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Assets/CustomTextureData.h"

// From an image file to texture data that can be uploaded. What fails leaves its record partly
// filled.
namespace VideoCommon
{
/// Without a word when it fails.
bool ReadPNGLevel(CustomTextureData::Level* level, const std::string& path);

/// A ".dds" or ".png" file, and the mip files beside it.
bool ReadTextureAssetFile(const std::string& asset_id, const std::string& path,
                          AbstractTextureKind type, CustomTextureData* data);
/// Continues the chain of "wall.png" with "wall_mip1.png" and so on, until a file is missing.
bool LoadCustomMipFiles(const std::string& path, std::vector<CustomTextureData::Level>* levels);

/// Cuts each chain at the first level whose size doesn't follow from the one before. False when
/// the formats of those that remain differ.
bool TrimInvalidMipLevels(const std::string& asset_id, CustomTextureData* data);
/// Whether the data can stand for a texture of the game. An odd size only costs a warning.
bool ValidateTextureDataSize(const std::string& asset_id, const CustomTextureData& data,
                             u32 native_width, u32 native_height);
}  // namespace VideoCommon
