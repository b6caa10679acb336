#pragma once

#include <array>
#include <span>

#include "Common/Types.h"
#include "VideoCommon/Registers/CPMemory.h"

/// What the readers of one run share. Each reader converts one attribute of one vertex, and moves
/// both cursors on.
struct ReaderContext
{
  const u8* src = nullptr;  // the draw command's bytes
  u8* dst = nullptr;
  /// Each reaches to the end of the memory that it lies in. An element beyond reads as zeros.
  std::array<std::span<const u8>, NUM_CP_ARRAYS> arrays;

  // What integer components are multiplied by.
  float position_scale = 1;
  std::array<float, 8> texcoord_scales{};

  // The slots of the vertex's next texture coordinate and colour.
  s32 texcoord_index = 0;
  s32 color_index = 0;
  /// Its position has the index with all bits set, by which the guest leaves a vertex out.
  bool skip_vertex = false;
  /// How many vertices of the run follow it.
  s32 remaining = 0;
  /// Its next texture-matrix index, which comes long before the coordinate that carries it.
  const u8* texture_matrix_index = nullptr;
};

using ElementReader = void (*)(ReaderContext& context);

/// What the last vertices leave behind in the GPU: depth freeze takes its plane from the positions,
/// and a vertex without normals is lit with the last ones. Video thread only.
struct VertexCaches
{
  using Vector = std::array<float, 4>;

  // The run's last vertex is the first.
  std::array<Vector, 3> positions{};
  std::array<u32, 3> position_matrix_indices{};
  std::array<Vector, 3> normals{};  // normal, tangent, binormal
};
extern VertexCaches g_vertex_caches;

// The mode isn't `None`.
/// Writes two or three floats.
ElementReader GetPositionReader(AttributeMode mode, ComponentFormat format, bool has_z);
/// Writes three or nine floats.
ElementReader GetNormalReader(AttributeMode mode, ComponentFormat format, bool three_vectors,
                              bool separate_indices);
/// Writes the bytes R, G, B, A. The format is one that has a name.
ElementReader GetColorReader(AttributeMode mode, VertexColorFormat format);
/// Writes one or two floats.
ElementReader GetTexCoordReader(AttributeMode mode, ComponentFormat format, bool has_t);

/// The bytes of a colour in the guest's memory.
constexpr u32 GetColorSize(VertexColorFormat format)
{
  return std::array{2u, 3u, 4u, 2u, 3u, 4u}[u32(format)];
}
