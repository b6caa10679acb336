/*
 * Turns a vertex declaration into the input elements of a Direct3D pipeline.
 * `DescribeInputElements` walks the enabled attributes and leaves the choice of format to a
 * function from the backend, which can build on the exact match that `FindVertexFormat` looks up
 * in two tables.
 */
#include "VideoBackends/D3DCommon/InputElements.h"

#include <algorithm>

#include "VideoBackends/Shared/VertexAttributes.h"
#include "VideoCommon/Registers/VertexComponents.h"

namespace D3DCommon
{
namespace
{
constexpr DXGI_FORMAT NONE = DXGI_FORMAT_UNKNOWN;

// By `ComponentFormat` and by the number of components.
constexpr DXGI_FORMAT NORMALIZED_FORMATS[5][4] = {
    {DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8G8_UNORM, NONE, DXGI_FORMAT_R8G8B8A8_UNORM},
    {DXGI_FORMAT_R8_SNORM, DXGI_FORMAT_R8G8_SNORM, NONE, DXGI_FORMAT_R8G8B8A8_SNORM},
    {DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_R16G16_UNORM, NONE, DXGI_FORMAT_R16G16B16A16_UNORM},
    {DXGI_FORMAT_R16_SNORM, DXGI_FORMAT_R16G16_SNORM, NONE, DXGI_FORMAT_R16G16B16A16_SNORM},
    {DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32G32B32_FLOAT,
     DXGI_FORMAT_R32G32B32A32_FLOAT},
};
// Has the same rows as the table above, so one index serves both. The float row is there to keep
// the shape and holds nothing.
constexpr DXGI_FORMAT INTEGER_FORMATS[5][4] = {
    {DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R8G8_UINT, NONE, DXGI_FORMAT_R8G8B8A8_UINT},
    {DXGI_FORMAT_R8_SINT, DXGI_FORMAT_R8G8_SINT, NONE, DXGI_FORMAT_R8G8B8A8_SINT},
    {DXGI_FORMAT_R16_UINT, DXGI_FORMAT_R16G16_UINT, NONE, DXGI_FORMAT_R16G16B16A16_UINT},
    {DXGI_FORMAT_R16_SINT, DXGI_FORMAT_R16G16_SINT, NONE, DXGI_FORMAT_R16G16B16A16_SINT},
    {NONE, NONE, NONE, NONE},
};
}  // namespace

DXGI_FORMAT FindVertexFormat(ComponentFormat type, int components, bool integer)
{
  // Guards the column index below, which is one less than the count. Three normalized floats read
  // row 4, column 2, and give R32G32B32_FLOAT.
  if (components < 1 || components > 4)
    return NONE;
  // The values above `Float` are floats too.
  const u32 row = u32(std::min(type, ComponentFormat::Float));
  return (integer ? INTEGER_FORMATS : NORMALIZED_FORMATS)[row][components - 1];
}

std::vector<D3D_INPUT_ELEMENT_DESC> DescribeInputElements(const VertexDeclaration& declaration,
                                                          VertexFormatChooser choose_format)
{
  std::vector<D3D_INPUT_ELEMENT_DESC> elements;
  for (const auto& [location, attribute] : ListVertexAttributes(declaration))
  {
    // The chosen format is stored unchecked, so a backend that needs a substitute for a missing
    // format must supply it in `choose_format`.
    elements.push_back({
        .SemanticName = "TEXCOORD",
        .SemanticIndex = location,
        .Format = choose_format(attribute.type, attribute.components, attribute.integer),
        .AlignedByteOffset = u32(attribute.offset),
        .InputSlotClass = D3D_INPUT_PER_VERTEX_DATA,
    });
  }
  return elements;
}
}  // namespace D3DCommon
