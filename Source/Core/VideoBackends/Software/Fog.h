#pragma once

#include "VideoBackends/Software/Vertex.h"

namespace SW
{
/// A pixel's colour behind the fog that the registers describe. Alpha stays.
RGBA ApplyFog(RGBA color, s32 x, s32 depth);
}  // namespace SW
