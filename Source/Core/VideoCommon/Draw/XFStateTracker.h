#pragma once

#include <array>
#include <bitset>

#include "Common/Types.h"

/// What the guest has changed in the transform unit since the last draw. Video thread only.
struct XFStateTracker
{
  /// Indices of words from the start of their area, `last` excluded.
  struct Range
  {
    s32 first = -1;
    s32 last = -1;

    bool IsDirty() const { return first >= 0; }
    void Reset() { first = last = -1; }
    void Include(s32 begin, s32 end);
  };

  /// Clears the transform unit's memory too.
  void Init();

  std::array<bool, 2> texture_matrices_changed{};  // 0 to 3, 4 to 7
  bool position_matrix_changed = false;
  bool projection_changed = false;
  bool viewport_changed = false;
  bool texture_matrix_info_changed = false;
  bool lighting_changed = false;
  std::bitset<4> materials_changed;

  Range transform_matrices, normal_matrices, post_transform_matrices, lights;
};
