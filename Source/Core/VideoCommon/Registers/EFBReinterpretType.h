#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

/// A change of the EFB's pixel format, under which its bits mean other colours.
enum class EFBReinterpretType : u32
{
  RGB8ToRGB565,
  RGB8ToRGBA6,
  RGBA6ToRGB8,
  RGBA6ToRGB565,
  RGB565ToRGB8,
  RGB565ToRGBA6,
};
constexpr auto EnumNames(EFBReinterpretType)
{
  return NameTable("RGB8 to RGB565", "RGB8 to RGBA6", "RGBA6 to RGB8", "RGB6 to RGB565",
                   "RGB565 to RGB8", "RGB565 to RGBA6");
}
