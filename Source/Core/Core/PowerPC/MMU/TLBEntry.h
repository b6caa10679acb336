#pragma once

#include "Common/Types.h"

namespace PowerPC
{
constexpr u32 TLB_SETS = 64;

/// One set of a translation look-aside buffer: two ways, and which of them was used last.
struct TLBEntry
{
  static constexpr u32 INVALID_TAG = 0xFFFFFFFF;

  u32 tag[2] = {INVALID_TAG, INVALID_TAG};  // effective page number
  u32 physical_page[2] = {};                // address
  u32 vsid[2] = {};
  u32 pte2[2] = {};  // as last written back
  u32 recent = 0;

  void Invalidate() { tag[0] = tag[1] = INVALID_TAG; }
};
static_assert(sizeof(TLBEntry) == 36);
}  // namespace PowerPC
