/*
 * Names the values that the fields of `LitChannel`, `TexMtxInfo` and `Projection` hold, and gives
 * each enum an `EnumNames` overload with its display names. The enumerators count up from 0 and a
 * name is found by its position, so an enum and its table have to keep the same order.
 */
#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

// The values that fields of the transform unit's (XF) registers take.

enum class ProjectionType : u32
{
  Perspective,
  Orthographic,
};
constexpr auto EnumNames(ProjectionType)
{
  return NameTable("Perspective", "Orthographic");
}

/// Where a channel takes its material or its ambient colour from.
enum class ColorSource : u32
{
  Register,
  Vertex,
};
constexpr auto EnumNames(ColorSource)
{
  return NameTable("Register", "Vertex");
}

// `Sign` lets a negative cosine darken the sum, `Clamp` counts it as 0. The two-bit field can also
// hold 3, which has no name here.
enum class DiffuseFunc : u32
{
  None,
  Sign,
  Clamp,
};
constexpr auto EnumNames(DiffuseFunc)
{
  return NameTable("None", "Sign", "Clamp");
}

/// `Point` is the specular form.
enum class AttenuationFunc : u32
{
  None,
  Point,
  Directional,
  Spot,
};
constexpr auto EnumNames(AttenuationFunc)
{
  return NameTable("No attenuation", "Point light attenuation", "Directional light attenuation",
                   "Spot light attenuation");
}

enum class TexGenType : u32
{
  Regular,
  EmbossMap,
  Color0,
  Color1,
};
constexpr auto EnumNames(TexGenType)
{
  return NameTable("Regular", "Emboss map (used when bump mapping)", "Color channel 0",
                   "Color channel 1");
}

// The five-bit field reaches 31, but the names end at `Tex7`, which is 12.
enum class SourceRow : u32
{
  Geometry,
  Normal,
  Colors,
  BinormalT,
  BinormalB,
  Tex0,
  Tex1,
  Tex2,
  Tex3,
  Tex4,
  Tex5,
  Tex6,
  Tex7,
};
constexpr auto EnumNames(SourceRow)
{
  return NameTable("Geometry (input is ABC1)", "Normal (input is ABC1)", "Colors",
                   "Binormal T (input is ABC1)", "Binormal B (input is ABC1)", "Tex 0", "Tex 1",
                   "Tex 2", "Tex 3", "Tex 4", "Tex 5", "Tex 6", "Tex 7");
}

enum class TexInputForm : u32
{
  AB11,
  ABC1,
};
constexpr auto EnumNames(TexInputForm)
{
  return NameTable("AB11", "ABC1");
}

// `ST` gives two coordinates; `STQ` adds a third to divide by.
enum class TexGenProjection : u32
{
  ST,
  STQ,
};
constexpr auto EnumNames(TexGenProjection)
{
  return NameTable("ST (2x4 matrix)", "STQ (3x4 matrix)");
}
