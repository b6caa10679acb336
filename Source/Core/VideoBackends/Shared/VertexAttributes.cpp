/*
 * Flattens a vertex declaration into a list of its enabled attributes, each with the shader
 * location that belongs to its place.
 */
#include "VideoBackends/Shared/VertexAttributes.h"

#include <span>

std::vector<VertexAttribute> ListVertexAttributes(const VertexDeclaration& declaration)
{
  std::vector<VertexAttribute> attributes;
  const auto add = [&](VertexAttributeLocation first, std::span<const AttributeLayout> layouts)
  {
    for (u32 i = 0; i < layouts.size(); ++i)
    {
      // A gap keeps its location: with only texture coordinates 0 and 2 enabled, they get
      // `TexCoord0` and `TexCoord0` + 2.
      if (layouts[i].enable)
        attributes.push_back({u32(first) + i, layouts[i]});
    }
  };

  using enum VertexAttributeLocation;
  add(Position, {&declaration.position, 1});
  add(Normal, declaration.normals);
  add(Color0, declaration.colors);
  add(TexCoord0, declaration.texcoords);
  add(PositionMatrix, {&declaration.position_matrix, 1});
  return attributes;
}
