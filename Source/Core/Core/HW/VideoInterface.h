#pragma once

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace HW
{
/// The video output's timing registers.
class VideoInterfaceUnit
{
public:
  explicit VideoInterfaceUnit(Core::System& system) : m_system(system) {}

  /// The aspect ratio at which a television shows the picture.
  float GetAspectRatio() const;

  u16 m_vertical_timing = 0;        // 0-3 equalisation half-lines, 4-13 active lines
  u16 m_display_configuration = 0;  // 8-9 video format, 1 is PAL
  u32 m_horizontal_timing_0 = 0;    // 0-9 half-line width
  u32 m_horizontal_timing_1 = 0;    // 7-16 blank end, 17-26 blank start
  u32 m_vertical_timing_field = 0;  // 0-9 half-lines before, 16-25 after the blanking
  u16 m_clock_select = 0;           // 0 pixel clock: 54 MHz when set, else 27 MHz

private:
  Core::System& m_system;
};
}  // namespace HW
