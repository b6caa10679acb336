#pragma once

#include <chrono>

#include "Common/Types.h"

/// One frame on its way to the window.
struct PresentInfo
{
  /// How `shown_time` was found.
  enum class TimingKind : u32
  {
    Unknown = 0,
    BeforePresenting = 2,
  };

  u64 emulated_ticks = 0;
  std::chrono::steady_clock::time_point due_time{};  // when the console wants it shown
  std::chrono::steady_clock::time_point shown_time{};
  TimingKind timing_kind = TimingKind::Unknown;
};
