#pragma once

#include <string_view>

#include "Common/Types.h"

class ShaderCode;

// The GPU draws lines and points of any width, so each becomes a quad. These texts need `GSBlock`.

/// Opens a block for when `pos` lies behind the eye and `other` before it. The sides of a quad
/// between them would cross, so a line is cut first: `to_eye` is how far `pos` must move towards
/// `other`.
void WriteLineCutOpening(ShaderCode& out, std::string_view pos, std::string_view other);
/// Declares `offset`, half the width of the line between two clip-space positions. The hardware
/// widens along the axis that the line follows less. `sign` is a factor with its "*", or empty.
void WriteLineOffsetCode(ShaderCode& out, std::string_view pos_a, std::string_view pos_b,
                         std::string_view sign);

// A vertex shader that expands runs four times for each line or point, with the corner in the two
// low bits of its vertex id.

/// Declares `is_bottom` and `is_right`. For a line, the bottom is its second end.
void WriteExpandedCorner(ShaderCode& out);
/// Moves `o` to its corner. `other_pos` is the line's other end, transformed but not projected.
void WriteVertexLineExpansion(ShaderCode& out, u32 texgens);
void WriteVertexPointExpansion(ShaderCode& out, u32 texgens);
