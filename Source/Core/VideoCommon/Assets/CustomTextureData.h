#pragma once

#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

class AbstractTexture;

constexpr auto EnumNames(AbstractTextureKind)
{
  return NameTable("2D Array", "2D", "Cubemap");
}

namespace VideoCommon
{
/// A texture that came from a file. Once loaded it is shared and only read.
struct CustomTextureData
{
  struct Level
  {
    std::vector<u8> data;
    AbstractTextureFormat format = AbstractTextureFormat::RGBA8;  // or a compressed one
    u32 width = 0;
    u32 height = 0;
    u32 row_length = 0;  // texels in a row of `data`: at least the width, in whole blocks
  };

  /// A layer of an array, or a face of a cube.
  struct Slice
  {
    std::vector<Level> levels;  // the largest first
  };

  /// Fills all layers and levels of a texture that has no more of either.
  void UploadTo(AbstractTexture& texture) const;

  std::vector<Slice> slices;
};
}  // namespace VideoCommon
