#pragma once

#include <string>

/// What a graphics mod adds to a generated shader. Both texts are empty for none.
struct CustomShaderTexts
{
  bool operator==(const CustomShaderTexts&) const = default;

  std::string code;
  /// The declarations inside the mod's uniform block.
  std::string uniform_members;
};
