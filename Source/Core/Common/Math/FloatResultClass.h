#pragma once

#include "Common/Types.h"

namespace Common
{
/// The guest's 5-bit class of a floating-point result.
u32 ComputeFprfOfDouble(double value);
u32 ComputeFprfOfFloat(float value);
}  // namespace Common
