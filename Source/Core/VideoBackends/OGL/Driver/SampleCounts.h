#pragma once

#include <vector>

#include "Common/Types.h"

namespace OGL
{
/// The sample counts that the current context offers for an EFB, in ascending order and from 1.
std::vector<u32> FindSampleCounts();
}  // namespace OGL
