#pragma once

#include <chrono>
#include <string>

#include "Common/Types.h"

/// Ends a frame, and shows the XFB that lies at `address` in guest memory: `width` pixels in rows
/// that are `stride` bytes apart. `ticks` is the emulated time. It returns once the frame is shown,
/// which is not before `due_time`; the software renderer doesn't wait, nor does any without a
/// window. Changed settings take effect here. Video thread.
void OutputFrame(u32 address, u32 width, u32 stride, u32 height, u64 ticks = 0,
                 std::chrono::steady_clock::time_point due_time = {});

/// Has the next frame saved as a PNG file, without overlay or post-processing. Any thread, while a
/// video backend runs.
void RequestScreenshot(std::string path);
