#pragma once

#include <string>

#include "Common/Types.h"

namespace Common
{
/// Words a result code of the Direct3D platform.
struct HRWrapFormatter
{
  /// "Not enough memory (0x8007000e)"
  static std::string format(s32 code);
};
}  // namespace Common
