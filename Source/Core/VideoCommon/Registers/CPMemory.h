#pragma once

#include <array>

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/VertexComponents.h"

/// The numbers of the command processor's vertex registers. The low four bits choose the
/// attribute group or the array.
enum CPRegister : u8
{
  CP_MATRIX_INDEX_A = 0x30,
  CP_MATRIX_INDEX_B = 0x40,
  CP_DESCRIPTOR_LOW = 0x50,
  CP_DESCRIPTOR_HIGH = 0x60,
  CP_GROUP_A = 0x70,
  CP_GROUP_B = 0x80,
  CP_GROUP_C = 0x90,
  CP_ARRAY_BASE = 0xA0,
  CP_ARRAY_STRIDE = 0xB0,
};

/// The arrays that indexed attributes are read from.
enum CPArray : u32
{
  CP_ARRAY_POSITION = 0,
  CP_ARRAY_NORMAL = 1,
  CP_ARRAY_COLOR0 = 2,
  CP_ARRAY_TEXCOORD0 = 4,
};

constexpr u32 NUM_CP_ARRAYS = 16;
constexpr u32 NUM_ATTRIBUTE_GROUPS = 8;

/// Which attributes a vertex has, and how each is given.
struct VertexDescriptor
{
  bool HasPositionMatrixIndex() const { return low & 1; }
  bool HasTextureMatrixIndex(u32 coordinate) const { return low >> (1 + coordinate) & 1; }
  AttributeMode Position() const { return AttributeMode(low >> 9 & 3); }
  AttributeMode Normal() const { return AttributeMode(low >> 11 & 3); }
  AttributeMode Color(u32 channel) const { return AttributeMode(low >> (13 + 2 * channel) & 3); }
  AttributeMode TexCoord(u32 coordinate) const
  {
    return AttributeMode(high >> (2 * coordinate) & 3);
  }

  u32 low;
  u32 high;
};

/// The nine bits that describe a position or a texture coordinate.
union CoordinateFormat
{
  u32 hex = 0;
  /// z of a position, t of a texture coordinate.
  Common::BitField<0, 1, bool> has_last_component;
  Common::BitField<1, 3, ComponentFormat> format;
  Common::BitField<4, 5, u32> fraction_bits;
};

/// The formats of a vertex's attributes. A draw names one of eight such groups.
struct AttributeGroup
{
  CoordinateFormat Position() const { return {a & 0x1FF}; }
  /// Normal, tangent and binormal.
  bool HasThreeNormals() const { return a >> 9 & 1; }
  ComponentFormat NormalFormat() const { return ComponentFormat(a >> 10 & 7); }
  /// Whether each of three indexed normals has an index of its own.
  bool HasSeparateNormalIndices() const { return a >> 31; }
  VertexColorFormat ColorFormat(u32 channel) const
  {
    return VertexColorFormat(a >> (14 + 4 * channel) & 7);
  }
  CoordinateFormat TexCoord(u32 coordinate) const;

  u32 a;
  u32 b;
  u32 c;
};

struct CPState
{
  // The matrices of a vertex that brings no index of its own.
  u32 PositionMatrixIndex() const { return matrix_index_a & 0x3F; }
  u32 TextureMatrixIndex(u32 coordinate) const
  {
    if (coordinate < 4)
      return matrix_index_a >> (6 + 6 * coordinate) & 0x3F;
    return matrix_index_b >> (6 * (coordinate - 4)) & 0x3F;
  }

  std::array<u32, NUM_CP_ARRAYS> array_bases;
  std::array<u32, NUM_CP_ARRAYS> array_strides;
  u32 matrix_index_a;
  u32 matrix_index_b;
  VertexDescriptor descriptor;
  std::array<AttributeGroup, NUM_ATTRIBUTE_GROUPS> groups;
};
static_assert(sizeof(CPState) == 240);

/// Video thread only.
extern CPState g_cp_state;
