#pragma once

#include <string_view>

#include "VideoCommon/Gfx/APIType.h"

class ShaderCode;

// The shaders' side of the blocks in ShaderConstants.h.

/// `PSBlock` at binding 1, and macros that name the registers packed into it.
void WritePixelUniformBlock(ShaderCode& out);
/// `Light` and `VSBlock` at binding 2, likewise with macros.
void WriteVertexUniformBlock(ShaderCode& out);
/// A mod's `custom_uniforms` at binding 3; nothing if it has no members.
void WriteCustomUniformBlock(ShaderCode& out, std::string_view members);
/// `GSBlock` at binding 4, or in HLSL as the only constant buffer.
void WriteGeometryUniformBlock(ShaderCode& out, bool hlsl = false);
/// Direct3D doesn't count a draw's base vertex into the vertex id, so `base_vertex` comes at
/// binding 5. Nothing for the other APIs.
void WriteBaseVertexBlock(ShaderCode& out, APIType api);
