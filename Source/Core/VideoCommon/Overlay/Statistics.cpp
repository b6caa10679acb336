/*
 * Collects counters for each frame and the scissor and viewport states that it used.
 * AddScissorRect builds a capture from the current registers and keeps it unless an equal one is
 * found, where the debugging window's choices decide what counts as equal. ResetFrame zeroes the
 * counters at once but leaves the captures until the next one arrives.
 */
#include "VideoCommon/Overlay/Statistics.h"

#include <algorithm>
#include <span>
#include <utility>

#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
bool HaveSameScissor(const ScissorRectSet& a, const ScissorRectSet& b)
{
  return a.scissor_tl.hex == b.scissor_tl.hex && a.scissor_br.hex == b.scissor_br.hex &&
         a.scissor_offset.hex == b.scissor_offset.hex;
}

bool HaveSameViewport(const ScissorRectSet& a, const ScissorRectSet& b)
{
  return a.viewport_left == b.viewport_left && a.viewport_right == b.viewport_right &&
         a.viewport_top == b.viewport_top && a.viewport_bottom == b.viewport_bottom;
}
}  // namespace

void Statistics::AddScissorRect()
{
  if (std::exchange(clear_captures, false))
    scissor_captures.clear();

  ScissorRectSet capture = CollectScissorRects(bpmem.scissor_top_left, bpmem.scissor_bottom_right,
                                               bpmem.scissor_offset, xfmem.viewport);
  const auto looks_the_same = [&](const ScissorRectSet& other)
  {
    return (!show_scissors || HaveSameScissor(capture, other)) &&
           (!show_viewports || HaveSameViewport(capture, other));
  };
  std::span<const ScissorRectSet> earlier = scissor_captures;
  // Only the last capture is compared then, so A, B, A gives three entries and A, A one.
  if (allow_duplicates && !earlier.empty())
    earlier = earlier.last(1);
  if (std::ranges::none_of(earlier, looks_the_same))
    scissor_captures.push_back(std::move(capture));
}

void Statistics::ResetFrame()
{
  static_cast<FrameCounters&>(*this) = {};
  clear_captures = true;
}
