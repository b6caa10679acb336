#pragma once

#include <mutex>
#include <string>
#include <utility>

#include "Common/Log.h"

/// Collects errors and warnings while it lives.
class MessageRecorder
{
public:
  MessageRecorder()
  {
    Common::Log::LogDispatcher::Create();
    Common::Log::LogDispatcher::SetVerbosity(Common::Log::LogLevel::Warning);
    Common::Log::LogDispatcher::AddListener(
        [this](Common::Log::LogLevel, std::string_view line)
        {
          const std::lock_guard lock(m_lock);
          m_messages += line.substr(line.find("]: ") + 3);
        });
  }
  ~MessageRecorder() { Common::Log::LogDispatcher::Destroy(); }

  /// The bare messages since the last call, with line breaks between them.
  std::string Take()
  {
    const std::lock_guard lock(m_lock);
    if (!m_messages.empty())
      m_messages.pop_back();
    return std::exchange(m_messages, {});
  }

private:
  std::mutex m_lock;
  std::string m_messages;
};
