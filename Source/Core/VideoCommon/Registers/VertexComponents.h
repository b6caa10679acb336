#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

/// The element type of a vertex attribute. The values 5 to 7 act as `Float`.
enum class ComponentFormat : u32
{
  UnsignedByte,
  Byte,
  UnsignedShort,
  Short,
  Float,
};
constexpr auto EnumNames(ComponentFormat)
{
  return NameTable("Unsigned Byte", "Byte", "Unsigned Short", "Short", "Float");
}

/// How the guest stores a vertex colour.
enum class VertexColorFormat : u32
{
  RGB565,
  RGB888,
  RGB888x,
  RGBA4444,
  RGBA6666,
  RGBA8888,
};
constexpr auto EnumNames(VertexColorFormat)
{
  return NameTable("RGB565", "RGB888", "RGB888x", "RGBA4444", "RGBA6666", "RGBA8888");
}

/// How an attribute reaches the GPU: within the vertex, or as an index into an array.
enum class AttributeMode : u32
{
  None,
  Direct,
  Index8,
  Index16,
};
constexpr auto EnumNames(AttributeMode)
{
  return NameTable("None", "Direct", "Index8", "Index16");
}

/// The input locations of a vertex shader.
enum class VertexAttributeLocation : u32
{
  Position = 0,
  PositionMatrix = 1,
  Normal = 2,
  Tangent = 3,
  Binormal = 4,
  Color0 = 5,
  Color1 = 6,
  TexCoord0 = 8,
  TexCoord1 = 9,
  TexCoord2 = 10,
  TexCoord3 = 11,
  TexCoord4 = 12,
  TexCoord5 = 13,
  TexCoord6 = 14,
  TexCoord7 = 15,
};
constexpr auto EnumNames(VertexAttributeLocation)
{
  return NameTable("Position", "Position Matrix", "Normal", "Tangent", "Binormal", "Color 0",
                   "Color 1", "", "Tex Coord 0", "Tex Coord 1", "Tex Coord 2", "Tex Coord 3",
                   "Tex Coord 4", "Tex Coord 5", "Tex Coord 6", "Tex Coord 7");
}

namespace VideoCommon
{
/// In bytes. Alerts and gives 0 for a value that no register field can hold.
u32 GetComponentFormatSize(ComponentFormat format);
}  // namespace VideoCommon

constexpr u32 VB_HAS_POSMTXIDX = 1 << 1;
/// Shifted left by the number of the texture coordinate.
constexpr u32 VB_HAS_TEXMTXIDX0 = 1 << 2;
constexpr u32 VB_HAS_NORMAL = 1 << 10;
constexpr u32 VB_HAS_TANGENT = 1 << 11;
constexpr u32 VB_HAS_BINORMAL = 1 << 12;
constexpr u32 VB_HAS_COL0 = 1 << 13;
constexpr u32 VB_HAS_COL1 = 1 << 14;
/// Shifted left by the number of the texture coordinate.
constexpr u32 VB_HAS_UV0 = 1 << 15;

/// What the vertices of the current batch have, as `VB_HAS_` bits. The vertex loader sets it.
extern u32 g_vertex_components;
