/*
 * Turns a pattern and its arguments into a translated text, logs it and gets an answer from the
 * installed handler, or settles the answer itself when there is none. The handler and the
 * translator each sit in a Hook, which may be set and read on different threads. Both assertion
 * alerts end in ShowFormattedAlert as yes-no questions, and acting on a "no" is left to their
 * caller.
 */
#include "Common/Alert.h"

#include <csignal>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <utility>

namespace Common
{
namespace
{
/// A function that the program installs. Never destroyed: static objects alert while they go.
template <typename Function>
class Hook
{
public:
  void Set(Function function)
  {
    const std::lock_guard lock(m_mutex);
    m_function = std::move(function);
  }
  // Returns a copy, so that the function runs with the mutex free: it may alert or install another
  // one without a deadlock. One that has just been replaced can therefore still be running after
  // `Set` returns.
  Function Get()
  {
    const std::lock_guard lock(m_mutex);
    return m_function;
  }

private:
  std::mutex m_mutex;
  Function m_function;
};

Hook<AlertHandler>& GetAlertHook()
{
  static auto& hook = *new Hook<AlertHandler>;
  return hook;
}

Hook<std::function<std::string(std::string_view)>>& GetTranslatorHook()
{
  static auto& hook = *new Hook<std::function<std::string(std::string_view)>>;
  return hook;
}

Log::LogLevel GetLogLevel(AlertStyle style)
{
  switch (style)
  {
    case AlertStyle::Information:
      return Log::LogLevel::Info;
    case AlertStyle::Critical:
      return Log::LogLevel::Error;
    default:
      return Log::LogLevel::Warning;
  }
}
}  // namespace

void SetAlertHandler(AlertHandler handler)
{
  GetAlertHook().Set(std::move(handler));
}

bool ShowFormattedAlert(bool yes_no, AlertStyle style, Log::LogType type, const char* file,
                        int line, fmt::string_view pattern, fmt::format_args arguments)
{
  // The translator sees the pattern with its placeholders, before any value is filled in.
  const std::string translated = TranslateString({pattern.data(), pattern.size()});
  const std::string text = Log::FormatMessage(translated, arguments);
  const Log::LogLevel level = GetLogLevel(style);
  // The finished text goes in as an argument, since braces in it, as from an assertion's
  // condition, would be taken for placeholders in a pattern.
  Log::WriteFormattedLog(level, type, file, line, "{}", fmt::make_format_args(text));

  if (const AlertHandler handler = GetAlertHook().Get())
  {
    const bool answer = handler(text, yes_no, style);
    // A plain message yields true whatever the handler returns.
    return answer || !yes_no;
  }
  // The log prints to the same stream.
  if (!Log::LogDispatcher::IsEnabled(type, level))
    std::fprintf(stderr, "%s\n", text.c_str());
  // Failed assertions come in warning style, so without a handler they continue.
  return style != AlertStyle::Question;
}

bool AlertAssertionFailure(const char* condition, const char* file, int line, const char* function)
{
  return AlertAssertionFailure(LogType::Alert, {}, condition, file, line, function);
}

bool AlertAssertionFailure(Log::LogType type, std::string_view message, const char* condition,
                           const char* file, int line, const char* function)
{
  // Shortened for the text only; the log call gets `file` as it came.
  const std::string_view name = Log::CutSourceRoot(file);
  if (message.empty())
  {
    return ShowFormattedAlert(true, AlertStyle::Warning, type, file, line,
                              "An error occurred.\n\n  Condition: {}\n  File: {}\n  Line: {}\n"
                              "  Function: {}\n\nIgnore and continue?",
                              fmt::make_format_args(condition, name, line, function));
  }
  return ShowFormattedAlert(true, AlertStyle::Warning, type, file, line,
                            "An error occurred.\n\n{}\n\n  Condition: {}\n  File: {}\n  Line: {}\n"
                            "  Function: {}\n\nIgnore and continue?",
                            fmt::make_format_args(message, condition, name, line, function));
}

void BreakIntoDebugger()
{
  // Without a debugger the signal would end the process.
  std::ifstream status("/proc/self/status");
  std::string key;
  while (status >> key)
  {
    // The number after this key is the attached tracer's process, or 0 for none. If the file can't
    // be opened, the loop ends at once and no signal is raised.
    if (key == "TracerPid:")
    {
      int tracer = 0;
      if (status >> tracer && tracer != 0)
        std::raise(SIGTRAP);
      return;
    }
  }
}

std::string TranslateString(std::string_view text)
{
  if (const auto translator = GetTranslatorHook().Get())
    return translator(text);
  return std::string(text);
}

void SetTranslator(std::function<std::string(std::string_view)> translator)
{
  GetTranslatorHook().Set(std::move(translator));
}
}  // namespace Common
