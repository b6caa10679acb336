#pragma once

#include <array>
#include <optional>

#include "Common/Types.h"

namespace Direct3DLayer
{
/// What the layer's compiler makes of a shader: all that the layer needs to judge a draw.
struct Bytecode
{
  struct Register
  {
    u32 kind;  // 'b', 't', 's' or 'u'
    u32 first;
    u32 count;  // above 1 for an array
    u32 bytes;  // of a constant buffer
  };

  /// Nothing for other bytes, or for a shader of another stage: 'v', 'g', 'p' or 'c'.
  static std::optional<Bytecode> Read(const void* bytes, std::size_t size, char stage);

  u64 hash = 0;  // of the text
  std::array<char, 8> profile{};
  u64 register_count = 0;
  std::array<Register, 48> registers{};
};
}  // namespace Direct3DLayer
