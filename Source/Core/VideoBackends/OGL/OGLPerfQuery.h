#pragma once

#include <memory>

#include "VideoCommon/Gfx/PerfQueryBase.h"

namespace OGL
{
/// Counts pixels with the best kind of occlusion query that the context has.
std::unique_ptr<PerfQueryBase> CreatePerfQuery(bool is_es);
}  // namespace OGL
