/*
 * Formats log lines and passes them to the registered listeners, one line at a time. Settings live
 * in one dispatcher behind a mutex; each change is boiled down to one atomic level a type, which
 * lets log calls turn away unwanted lines without locking.
 */
#include "Common/Log.h"

#include <chrono>
#include <cstdio>
#include <ctime>
#include <exception>
#include <mutex>
#include <vector>

#include <fmt/format.h>

namespace Common::Log
{
// Initialized at compile time, so a log call from a static constructor reads 0, which means off.
constinit std::array<std::atomic<u8>, LOG_TYPE_COUNT> LogDispatcher::s_highest_level{};

namespace
{
struct Dispatcher
{
  std::mutex mutex;  // guards what follows, and is held while the listeners run
  bool exists = false;
  LogLevel verbosity = LogLevel::Info;
  std::array<bool, LOG_TYPE_COUNT> disabled{};
  std::vector<LogDispatcher::Listener> listeners;
};

Dispatcher& GetDispatcher()
{
  // Never destroyed: static objects log while they go.
  static Dispatcher& dispatcher = *new Dispatcher;
  return dispatcher;
}

// Set while this thread runs the listeners. The mutex isn't recursive, so a line logged by a
// listener must be turned away before it tries to lock.
thread_local bool t_in_listener = false;

const char* GetShortName(LogType type)
{
  switch (type)
  {
    case LogType::General:
      return "General";
    case LogType::Audio:
      return "Audio";
    case LogType::ControllerAdapter:
      return "Adapter";
    case LogType::DSP:
      return "DSP";
    case LogType::MediaBoard:
      return "MediaBoard";
    case LogType::Recompiler:
      return "JIT";
    case LogType::HostGPU:
      return "HostGPU";
    case LogType::USB:
      return "USB";
    case LogType::Alert:
      return "Alert";
    case LogType::Debugging:
      return "Debug";
    case LogType::GuestArguments:
      return "GuestArgs";
    case LogType::GuestReport:
      return "OSReport";
    case LogType::PowerPC:
      return "PowerPC";
    case LogType::Video:
      return "Video";
  }
  // Reached by numbers that have no name in the enumeration.
  return "Other";
}

std::string FormatTimeOfDay()
{
  const auto now = std::chrono::system_clock::now();
  const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
  // Taken from the same instant as the seconds, so the two parts of the time fit together.
  const auto milliseconds =
      std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() % 1000;
  std::tm time{};
  localtime_r(&seconds, &time);
  return fmt::format("{:02}:{:02}:{:02}.{:03}", time.tm_hour, time.tm_min, time.tm_sec,
                     milliseconds);
}
}  // namespace

// Works out the one word a type that log calls read.
static void UpdateLevels(const Dispatcher& dispatcher,
                         std::array<std::atomic<u8>, LOG_TYPE_COUNT>& levels)
{
  for (std::size_t i = 0; i < levels.size(); ++i)
  {
    const bool on = dispatcher.exists && !dispatcher.disabled[i];
    // Levels start at 1, so 0 shuts out all of them. With verbosity Info, 4 is stored: Warning (3)
    // passes, Debug (5) doesn't. Relaxed order is enough, as the listeners themselves are read
    // under the mutex; a log call may just see the old level for a moment.
    levels[i].store(on ? u8(dispatcher.verbosity) : 0, std::memory_order_relaxed);
  }
}

void LogDispatcher::Create()
{
  Dispatcher& dispatcher = GetDispatcher();
  const std::lock_guard lock(dispatcher.mutex);
  // A second call changes nothing. The first resets verbosity and disabled types, so settings made
  // earlier are lost, while listeners added earlier stay and run before the error stream's.
  if (dispatcher.exists)
    return;
  dispatcher.exists = true;
  dispatcher.verbosity = LogLevel::Info;
  dispatcher.disabled.fill(false);
  dispatcher.listeners.emplace_back([](LogLevel, std::string_view line)
                                    { std::fwrite(line.data(), 1, line.size(), stderr); });
  UpdateLevels(dispatcher, s_highest_level);
}

void LogDispatcher::Destroy()
{
  Dispatcher& dispatcher = GetDispatcher();
  const std::lock_guard lock(dispatcher.mutex);
  dispatcher.exists = false;
  // The lock makes this wait for a line being delivered. A thread that has passed its level check
  // but not yet locked finds an empty list.
  dispatcher.listeners.clear();
  UpdateLevels(dispatcher, s_highest_level);
}

void LogDispatcher::SetVerbosity(LogLevel level)
{
  Dispatcher& dispatcher = GetDispatcher();
  const std::lock_guard lock(dispatcher.mutex);
  // Before Create this doesn't turn logging on, since the levels stay 0 until the dispatcher
  // exists.
  dispatcher.verbosity = level;
  UpdateLevels(dispatcher, s_highest_level);
}

void LogDispatcher::SetTypeEnabled(LogType type, bool enabled)
{
  Dispatcher& dispatcher = GetDispatcher();
  const std::lock_guard lock(dispatcher.mutex);
  dispatcher.disabled[std::size_t(type)] = !enabled;
  UpdateLevels(dispatcher, s_highest_level);
}

void LogDispatcher::AddListener(Listener listener)
{
  Dispatcher& dispatcher = GetDispatcher();
  const std::lock_guard lock(dispatcher.mutex);
  dispatcher.listeners.push_back(std::move(listener));
}

std::string_view CutSourceRoot(std::string_view file)
{
  constexpr std::string_view root = "Source/Core/";
  // The last match counts, so a build folder that itself lies below a "Source/Core/" does no harm:
  // "/a/Source/Core/b/Source/Core/Common/Log.cpp" becomes "Common/Log.cpp".
  const std::size_t at = file.rfind(root);
  return at == file.npos ? file : file.substr(at + root.size());
}

std::string FormatMessage(fmt::string_view pattern, fmt::format_args arguments)
{
  try
  {
    return fmt::vformat(pattern, arguments);
  }
  catch (const fmt::format_error&)
  {
    return std::string(pattern.data(), pattern.size());
  }
}

void WriteFormattedLog(LogLevel level, LogType type, const char* file, int line,
                       fmt::string_view pattern, fmt::format_args arguments)
{
  // Must come before the lock, and must leave the flag alone: the outer call on this thread still
  // needs it.
  if (!LogDispatcher::IsEnabled(type, level) || t_in_listener)
    return;

  try
  {
    // Built before locking, so that slow formatting doesn't hold up other threads. The level is an
    // index into the letters: Error is 2 and gives E.
    const std::string text = fmt::format("{} {}:{} {}[{}]: {}\n", FormatTimeOfDay(),
                                         CutSourceRoot(file), line, "-NEWID"[std::size_t(level)],
                                         GetShortName(type), FormatMessage(pattern, arguments));
    Dispatcher& dispatcher = GetDispatcher();
    const std::lock_guard lock(dispatcher.mutex);
    t_in_listener = true;
    for (const LogDispatcher::Listener& listener : dispatcher.listeners)
      listener(level, text);
  }
  catch (const std::exception&)
  {
    // A line is lost; the caller goes on.
  }
  // Also reached after a caught exception; otherwise this thread would log nothing from then on.
  t_in_listener = false;
}
}  // namespace Common::Log
