#pragma once

#include <mutex>
#include <string>
#include <utility>

#include "Common/Alert.h"

/// Receives all alerts while it lives, and answers yes to each. It keeps the first megabyte.
class AlertRecorder
{
public:
  AlertRecorder()
  {
    Common::SetAlertHandler(
        [this](std::string_view text, bool, Common::AlertStyle)
        {
          std::lock_guard lock(m_mutex);
          // A guest that runs through empty memory has millions a second.
          if (m_alerts.size() < 1'000'000)
            m_alerts += std::string(text) + "\n";
          return true;
        });
  }
  ~AlertRecorder() { Common::SetAlertHandler({}); }
  AlertRecorder(const AlertRecorder&) = delete;
  AlertRecorder& operator=(const AlertRecorder&) = delete;

  /// What has come since the last call, each alert with a line break behind it.
  std::string Take()
  {
    std::lock_guard lock(m_mutex);
    return std::exchange(m_alerts, {});
  }

private:
  std::mutex m_mutex;  // guards the alerts
  std::string m_alerts;
};
