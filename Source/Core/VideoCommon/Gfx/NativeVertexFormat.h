#pragma once

#include <array>
#include <cstring>
#include <type_traits>

#include "Common/Types.h"
#include "VideoCommon/Registers/VertexComponents.h"

/// One attribute inside a vertex.
struct AttributeLayout
{
  ComponentFormat type{};
  s32 components = 0;  // 1 to 4
  s32 offset = 0;      // bytes
  bool enable = false;
  bool integer = false;  // the shader reads integers; not for `Float`
  u16 padding = 0;
};

/// The layout of a vertex as the host's GPU reads it. Compared and hashed as bytes, and stored in
/// the files of the pipeline caches.
struct VertexDeclaration
{
  s32 stride = 0;
  AttributeLayout position;
  std::array<AttributeLayout, 3> normals;  // normal, tangent, binormal
  std::array<AttributeLayout, 2> colors;
  std::array<AttributeLayout, 8> texcoords;
  AttributeLayout position_matrix;

  bool operator==(const VertexDeclaration& other) const
  {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
  }
};
static_assert(sizeof(AttributeLayout) == 16 && sizeof(VertexDeclaration) == 244);
static_assert(std::has_unique_object_representations_v<VertexDeclaration>);

/// What a backend makes of a declaration: its input layout or vertex array object.
class NativeVertexFormat
{
public:
  explicit NativeVertexFormat(const VertexDeclaration& declaration) : m_declaration(declaration) {}
  virtual ~NativeVertexFormat() = default;
  NativeVertexFormat(const NativeVertexFormat&) = delete;
  NativeVertexFormat& operator=(const NativeVertexFormat&) = delete;

  const VertexDeclaration& GetVertexDeclaration() const { return m_declaration; }
  u32 GetVertexStride() const { return u32(m_declaration.stride); }

protected:
  const VertexDeclaration m_declaration;
};
