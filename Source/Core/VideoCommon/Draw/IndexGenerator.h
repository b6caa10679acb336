#pragma once

#include "Common/EnumMap.h"
#include "Common/Types.h"
#include "VideoCommon/Draw/GXPrimitive.h"

/// Turns the guest's primitives into the index list of a batch. Video thread only.
class IndexGenerator
{
public:
  static constexpr u16 RESTART_INDEX = 0xFFFF;

  /// Writes the indices of `count` vertices from vertex `first` on, and returns their end.
  using Writer = u16* (*)(u16* out, u32 count, u32 first);

  /// By the backend's capabilities and the active settings.
  void SelectWriters();
  /// With `restart` triangles are written as strips. With `expand` each vertex of a line or a point
  /// stands for four, which the vertex shader places.
  void SelectWriters(bool restart, bool expand);

  /// Begins a batch.
  void Start(u16* buffer);

  /// The caller sees to it that there is room.
  void AddRun(GXPrimitive primitive, u32 vertex_count);
  /// Vertices that lie in the batch but aren't drawn.
  void SkipVertices(u32 vertex_count) { m_base_index += vertex_count; }
  void AppendIndices(const u16* indices, u32 index_count, u32 vertex_count);

  /// How many vertices the 16-bit indices of one batch can name.
  u32 GetVertexLimit(GXPrimitive primitive) const;
  /// How many of these this batch has left.
  u32 GetRemainingIndices(GXPrimitive primitive) const;
  /// The longest run that is sure to need no more than `index_count` indices.
  u32 GetLongestRun(GXPrimitive primitive, u32 index_count) const;

  const u16* GetIndices() const { return m_base; }
  u32 GetIndexCount() const { return u32(m_current - m_base); }
  u32 GetVertexCount() const { return m_base_index; }

private:
  u16* m_current = nullptr;
  u16* m_base = nullptr;
  u32 m_base_index = 0;
  Common::EnumMap<Writer, GXPrimitive::Points> m_writers;
  bool m_restart = false;
  bool m_expand = false;
};
