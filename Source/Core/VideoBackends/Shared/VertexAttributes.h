#pragma once

#include <vector>

#include "VideoCommon/Gfx/NativeVertexFormat.h"

struct VertexAttribute
{
  u32 location;  // in the shaders
  AttributeLayout layout;
};

/// Those that are enabled.
std::vector<VertexAttribute> ListVertexAttributes(const VertexDeclaration& declaration);
