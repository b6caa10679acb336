#pragma once

#include "Common/Types.h"

/// A frame's batches, sorted by how their projection fits their viewport: as for a 4:3 picture
/// (normal), as for a 16:9 one (anamorphic), or neither.
struct ProjectionKindCounts
{
  u64 normal_flushes = 0;
  u64 anamorphic_flushes = 0;
  u64 other_flushes = 0;
  u64 normal_indices = 0;
  u64 anamorphic_indices = 0;
  u64 other_indices = 0;
  u64 ratio_samples = 0;
  float ratio_average = 0;
};

struct ProjectionStatistics
{
  ProjectionKindCounts perspective;
  ProjectionKindCounts orthographic;
};
