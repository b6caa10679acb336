#pragma once

#include <array>
#include <bitset>
#include <string_view>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Draw/ElementReaders.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Registers/CPMemory.h"

/// Converts vertices of one of the guest's formats to what the host's GPU reads: the
/// position-matrix index in four bytes, position, normal, tangent and binormal as floats, the
/// colours as bytes, then the texture coordinates. A coordinate with a matrix index has three
/// floats, the index last.
class VertexLoader
{
public:
  VertexLoader(const VertexDescriptor& descriptor, const AttributeGroup& group);

  /// Why such vertices can't be loaded. Empty if they can.
  std::string_view GetFault() const { return m_fault; }
  /// The bytes of one vertex in a draw command.
  u32 GetSourceSize() const { return m_source_size; }
  const VertexDeclaration& GetDeclaration() const { return m_declaration; }
  /// What a converted vertex has, as `VB_HAS_` bits.
  u32 GetComponents() const { return m_components; }

  /// Converts `count` vertices, for which `dst` has room, with the arrays that the command
  /// processor names. Returns how many it kept: the guest can leave some out. Video thread only.
  u32 Load(const u8* src, u32 count, u8* dst) const;

private:
  void AddMatrixIndices(const VertexDescriptor& descriptor);
  void AddPosition(AttributeMode mode, CoordinateFormat format);
  void AddNormals(AttributeMode mode, const AttributeGroup& group);
  void AddColor(u32 channel, AttributeMode mode, VertexColorFormat format);
  void AddTexCoord(u32 slot, AttributeMode mode, CoordinateFormat format, bool has_matrix_index);

  /// Accounts for an element of `size` bytes in a vertex, or for its index into `array`.
  void AddSource(AttributeMode mode, u32 array, u32 size);
  /// Appends an attribute to the converted vertex.
  AttributeLayout AddOutput(ComponentFormat type, u32 components);

  std::vector<ElementReader> m_readers;
  VertexDeclaration m_declaration;
  u32 m_components = 0;
  u32 m_source_size = 0;
  std::bitset<NUM_CP_ARRAYS> m_used_arrays;
  float m_position_scale = 1;
  std::array<float, 8> m_texcoord_scales{};
  std::string_view m_fault;
};
