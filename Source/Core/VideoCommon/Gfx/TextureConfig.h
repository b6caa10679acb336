#pragma once

#include <compare>

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"

enum class AbstractTextureFormat : u32
{
  RGBA8 = 0,
  BGRA8,
  RGB10_A2,
  RGBA16F,
  DXT1,
  DXT3,
  DXT5,
  BPTC,
  R16,
  D16,
  D24_S8,
  R32F,
  D32F,
  D32F_S8,
  Undefined,  // of an attachment that is absent
};

enum class AbstractTextureKind : u32
{
  Texture2DArray = 0,
  Texture2D = 1,
  TextureCubemap = 2,
};

enum AbstractTextureFlag : u32
{
  AbstractTextureFlag_RenderTarget = 1 << 0,
  AbstractTextureFlag_ComputeImage = 1 << 1,
};

/// Describes a texture of the host.
struct TextureConfig
{
  u32 width = 0;
  u32 height = 0;
  u32 levels = 1;
  u32 layers = 1;
  u32 samples = 1;
  AbstractTextureFormat format = AbstractTextureFormat::RGBA8;
  u32 flags = 0;
  AbstractTextureKind type = AbstractTextureKind::Texture2DArray;

  auto operator<=>(const TextureConfig&) const = default;

  Common::Rectangle<int> GetRect() const { return {0, 0, int(width), int(height)}; }
  Common::Rectangle<int> GetMipRect(u32 level) const;
  /// Bytes in a row; of a compressed format, in a row of blocks.
  std::size_t GetStride() const;
  std::size_t GetMipStride(u32 level) const;

  bool IsMultisampled() const { return samples > 1; }
  bool IsRenderTarget() const { return flags & AbstractTextureFlag_RenderTarget; }
  bool IsComputeImage() const { return flags & AbstractTextureFlag_ComputeImage; }
};
