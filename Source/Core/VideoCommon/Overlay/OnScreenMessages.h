#pragma once

#include <string>

#include "Common/Time.h"
#include "Common/Types.h"

/// Short texts over the picture, each for a limited time. Any thread.
namespace OnScreenMessages
{
struct OnScreenMessage
{
  std::string m_text;
  Common::Stopwatch m_stopwatch;  // runs since the message was queued
  u32 m_duration_ms = 0;
  bool m_drawn = false;  // at least once
  bool m_dismissed = false;
  u32 m_color = 0;  // ARGB
};

void AddMessage(std::string text, u32 duration_ms, u32 color);
}  // namespace OnScreenMessages
