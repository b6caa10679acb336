#include "Core/HW/VideoInterface.h"

#include <cmath>

#include "Core/FifoPlayer/FifoPlayer.h"
#include "Core/HW/TimerUnit.h"
#include "Core/System.h"

namespace HW
{
namespace
{
constexpr u32 Bits(u32 value, u32 first, u32 count)
{
  return (value >> first) & ((1u << count) - 1);
}

constexpr u32 FORMAT_PAL = 1;
constexpr float STANDARD_RATIO = 4.0f / 3.0f;

/// How much larger than its visible part a television's picture is.
struct Overscan
{
  float width;
  float height;
};
constexpr Overscan PAL_OVERSCAN{1.2307693f, 1.0850694f};
constexpr Overscan NTSC_OVERSCAN{1.2070056f, 1.0802469f};
}  // namespace

float VideoInterfaceUnit::GetAspectRatio() const
{
  const u32 equalisation = Bits(m_vertical_timing, 0, 4);
  const u32 active_lines = Bits(m_vertical_timing, 4, 10);
  const u32 before_blanking = Bits(m_vertical_timing_field, 0, 10);
  const u32 after_blanking = Bits(m_vertical_timing_field, 16, 10);
  const u32 half_line_width = Bits(m_horizontal_timing_0, 0, 10);
  const u32 blank_end = Bits(m_horizontal_timing_1, 7, 10);
  const u32 blank_start = Bits(m_horizontal_timing_1, 17, 10);

  // All times in seconds.
  const u32 ticks_per_second = m_system.GetTimerUnit().GetTicksPerSecond();
  const u32 pixel_clock = Bits(m_clock_select, 0, 1) ? 54'000'000 : 27'000'000;
  const u32 ticks_per_pixel = 2 * ticks_per_second / pixel_clock;
  const float tick = 1.0f / float(ticks_per_second);
  const float half_line = float(half_line_width * ticks_per_pixel) * tick;
  const float line = half_line + half_line;
  const float field =
      float(3 * equalisation + before_blanking + 2 * active_lines + after_blanking) * half_line;

  // The parts of the whole line and field that hold the picture.
  const float active_height = float(active_lines) * line / field;
  const float active_width = float(ticks_per_pixel) * tick *
                             (float(half_line_width + blank_start) - float(blank_end)) / line;

  const bool is_pal = Bits(m_display_configuration, 8, 2) == FORMAT_PAL;
  const Overscan& overscan = is_pal ? PAL_OVERSCAN : NTSC_OVERSCAN;
  const float ratio = (overscan.width * active_width) / (overscan.height * active_height);

  // The guest may have set nothing yet, or nonsense; a replayed recording has no timing.
  if (!std::isnormal(ratio) || ratio < 0 || m_system.GetFifoPlayer().IsPlaying())
    return STANDARD_RATIO;
  return ratio * STANDARD_RATIO;
}
}  // namespace HW
