#pragma once

#include <vector>

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace D3DCommon
{
/// The format with exactly these components, or `DXGI_FORMAT_UNKNOWN`: there are no three bytes, no
/// three shorts, and no floats that are read as integers.
DXGI_FORMAT FindVertexFormat(ComponentFormat type, int components, bool integer);

/// What a backend makes of that.
using VertexFormatChooser = DXGI_FORMAT (*)(ComponentFormat type, int components, bool integer);

/// One for each attribute that is enabled. Its semantic index is its location in the shaders.
std::vector<D3D_INPUT_ELEMENT_DESC> DescribeInputElements(const VertexDeclaration& declaration,
                                                          VertexFormatChooser choose_format);
}  // namespace D3DCommon
