#pragma once

#include <span>

#include "Common/Types.h"
#include "VideoCommon/Draw/GXPrimitive.h"

/// A draw command of the guest: `count` vertices, big-endian, laid out as the command processor's
/// descriptor and its attribute group 0 to 7 say. They join the pending batch, which is drawn when
/// the state changes or at `VertexManagerBase::Flush`. Video thread only.
void DrawVertices(GXPrimitive primitive, u32 group, u16 count, std::span<const u8> vertices);
