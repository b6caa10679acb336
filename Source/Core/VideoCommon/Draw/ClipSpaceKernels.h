#pragma once

#include "VideoCommon/Draw/CPUCull.h"

/// The fastest routine that `cpu` can run for taking positions to clip space as the vertex shader
/// does. With `per_vertex` each vertex starts with the index of its position matrix, in four bytes.
CPUCull::TransformFunction SelectClipSpaceKernel(const Common::CPUInfo& cpu, bool has_z,
                                                 bool per_vertex);
