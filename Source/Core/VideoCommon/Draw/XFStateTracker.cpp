/*
 * Widens a dirty range to one span around all its changes, and resets the tracker.
 */
#include "VideoCommon/Draw/XFStateTracker.h"

#include <algorithm>

#include "VideoCommon/Registers/XFMemory.h"

void XFStateTracker::Range::Include(s32 begin, s32 end)
{
  // A clean range takes `begin` directly, since min would keep its -1.
  first = IsDirty() ? std::min(first, begin) : begin;
  last = std::max(last, end);
}

void XFStateTracker::Init()
{
  *this = {};
  xfmem = {};
}
