#pragma once

#include <string_view>
#include <vector>

#include "Common/Types.h"

/// Builds DSP code through the templates. Statements end at a line break or a semicolon, and read
/// like the listing without its `$`, `#` and `@`:
///
///   again: add'mv ACC0, ACC1 : AX0.L, AC0.M; jnz again; cw 0x0020
///
/// Throws `std::invalid_argument` at what can't be encoded.
std::vector<u16> Assemble(std::string_view text, u16 origin = 0);
