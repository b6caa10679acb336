#include "VideoCommon/Overlay/OnScreenMessages.h"

#include <map>
#include <mutex>

namespace OnScreenMessages
{
constexpr int UNTYPED = 2;

static std::mutex g_osd_lock;
static std::multimap<int, OnScreenMessage> g_osd_messages;  // by type, and then by age

void AddMessage(std::string text, u32 duration_ms, u32 color)
{
  OnScreenMessage message{
      .m_text = std::move(text), .m_stopwatch = {}, .m_duration_ms = duration_ms, .m_color = color};
  message.m_stopwatch.Start();
  std::lock_guard lock(g_osd_lock);
  g_osd_messages.emplace(UNTYPED, std::move(message));
}
}  // namespace OnScreenMessages
