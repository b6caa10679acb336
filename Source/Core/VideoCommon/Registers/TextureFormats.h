#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

/// `XFB` is the external frame buffer's YUYV layout, which no texture of a game has.
enum class TextureFormat : u32
{
  I4 = 0,
  I8 = 1,
  IA4 = 2,
  IA8 = 3,
  RGB565 = 4,
  RGB5A3 = 5,
  RGBA8 = 6,
  C4 = 8,
  C8 = 9,
  C14X2 = 10,
  CMPR = 14,
  XFB = 15,
};
constexpr auto EnumNames(TextureFormat)
{
  return NameTable("I4", "I8", "IA4", "IA8", "RGB565", "RGB5A3", "RGBA8", "", "C4", "C8", "C14X2",
                   "", "", "", "CMPR");
}

/// Of a palette's entries.
enum class TLUTFormat : u32
{
  IA8,
  RGB565,
  RGB5A3,
};
constexpr auto EnumNames(TLUTFormat)
{
  return NameTable("IA8", "RGB565", "RGB5A3");
}

/// What an EFB copy writes. A copy of intensity or depth gives the channels other meanings.
enum class EFBCopyFormat : u32
{
  R4 = 0,
  R8_0x1 = 1,
  RA4 = 2,
  RA8 = 3,
  RGB565 = 4,
  RGB5A3 = 5,
  RGBA8 = 6,
  A8 = 7,
  R8 = 8,
  G8 = 9,
  B8 = 10,
  RG8 = 11,
  GB8 = 12,
  XFB = 15,
};
constexpr auto EnumNames(EFBCopyFormat)
{
  return NameTable("R4/I4/Z4", "R8/I8/Z8H (?)", "RA4/IA4", "RA8/IA8 (Z16 too?)", "RGB565", "RGB5A3",
                   "RGBA8", "A8", "R8/I8/Z8H", "G8/Z8M", "B8/Z8L",
                   "RG8/Z16R (Note: G and R are reversed)", "GB8/Z16L");
}
