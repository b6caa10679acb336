#pragma once

#include <array>

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/Registers/TextureFormats.h"

// The BP registers of the texture units.

constexpr u32 NUM_TEXTURE_UNITS = 8;

union TexMode0
{
  u32 hex = 0;
  Common::BitField<0, 2, WrapMode> wrap_s;
  Common::BitField<2, 2, WrapMode> wrap_t;
  Common::BitField<4, 1, bool> mag_linear;
  Common::BitField<5, 2, MipMode> mip_mode;
  Common::BitField<7, 1, bool> min_linear;
  Common::BitField<8, 1, bool> diag_lod;
  /// In 1/32 of a level.
  Common::BitField<9, 8, s32> lod_bias;
  Common::BitField<19, 2, u32> max_anisotropy;
  Common::BitField<21, 1, bool> lod_clamp;
};

/// In 1/16 of a level.
union TexMode1
{
  u32 hex = 0;
  Common::BitField<0, 8, u32> min_lod;
  Common::BitField<8, 8, u32> max_lod;
};

union TexImage0
{
  u32 hex = 0;
  Common::BitField<0, 10, u32> width_minus_1;
  Common::BitField<10, 10, u32> height_minus_1;
  Common::BitField<20, 4, TextureFormat> format;
};

/// A unit's region of the texture memory: image 1 is the even bank's, image 2 the odd one's.
union TexImageBank
{
  u32 hex = 0;
  /// In units of 32 bytes.
  Common::BitField<0, 15, u32> tmem_offset;
  Common::BitField<15, 3, u32> width_code;
  Common::BitField<18, 3, u32> height_code;
  /// Image 1 only: the guest has put the texture into the texture memory itself.
  Common::BitField<21, 1, bool> preloaded;

  u32 ByteOffset() const { return tmem_offset * 32; }
};

union TexImage3
{
  u32 hex = 0;
  /// In units of 32 bytes.
  Common::BitField<0, 24, u32> image_base;

  u32 Address() const { return image_base * 32; }
};

union TexPalette
{
  u32 hex = 0;
  /// In units of 512 bytes.
  Common::BitField<0, 10, u32> tmem_offset;
  Common::BitField<10, 2, TLUTFormat> format;

  u32 ByteOffset() const { return tmem_offset * 512; }
};

/// The registers of one unit, gathered from their bank.
struct TextureUnit
{
  TexMode0 mode0;
  TexMode1 mode1;
  TexImage0 image0;
  TexImageBank image1;
  TexImageBank image2;
  TexImage3 image3;
  TexPalette palette;
};

/// The registers of four units as they are addressed: each kind for all four, then the next.
struct TextureUnitBank
{
  std::array<TexMode0, 4> mode0;
  std::array<TexMode1, 4> mode1;
  std::array<TexImage0, 4> image0;
  std::array<TexImageBank, 4> image1;
  std::array<TexImageBank, 4> image2;
  std::array<TexImage3, 4> image3;
  std::array<TexPalette, 4> palette;
  std::array<u32, 4> unused;
};

/// What a texture coordinate is multiplied by to count in texels.
union TexCoordScale
{
  u32 hex = 0;
  Common::BitField<0, 16, u32> scale_minus_1;
  // Of the s register only: whether wide lines and points shift this coordinate.
  Common::BitField<18, 1, bool> line_offset;
  Common::BitField<19, 1, bool> point_offset;
};

struct TexCoordScales
{
  TexCoordScale s;
  TexCoordScale t;
};
