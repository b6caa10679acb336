#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "Common/Types.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace SW
{
/// Red, green, blue, alpha.
using RGBA = std::array<u8, 4>;

struct Vec3
{
  float x = 0, y = 0, z = 0;

  Vec3 operator-(const Vec3& other) const { return {x - other.x, y - other.y, z - other.z}; }
  Vec3 operator/(float divisor) const { return {x / divisor, y / divisor, z / divisor}; }
  float Dot(const Vec3& other) const { return x * other.x + y * other.y + z * other.z; }
  /// A vector of no length gives NaNs.
  Vec3 Normalized() const { return *this / std::sqrt(Dot(*this)); }
};

struct Vec4
{
  float x = 0, y = 0, z = 0, w = 0;
};

/// A vertex as the guest gave it.
struct LoadedVertex
{
  u8 position_matrix = 0;  // a row of the matrix memory, like the next
  std::array<u8, MAX_TEXGENS> texture_matrices{};
  Vec3 position;
  std::array<Vec3, 3> normals;                   // normal, tangent, binormal
  std::array<u32, MAX_COLOR_CHANNELS> colors{};  // 0xRRGGBBAA, as in the colour registers
  std::array<std::array<float, 2>, MAX_TEXGENS> tex_coords{};
};

/// A vertex behind the transform unit.
struct TransformedVertex
{
  Vec3 view_position;
  Vec4 projected_position;
  Vec3 screen_position;  // written by the clipper
  std::array<Vec3, 3> normals;
  std::array<RGBA, MAX_COLOR_CHANNELS> colors{};
  std::array<Vec3, MAX_TEXGENS> tex_coords;  // s, t in texels, and q
};
static_assert(sizeof(TransformedVertex) == 180);

/// The register can name more generators than a vertex has coordinates.
inline u32 TexGenCount()
{
  return std::min<u32>(xfmem.numTexGen.numTexGens, MAX_TEXGENS);
}
}  // namespace SW
