#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "Common/Log.h"

namespace Common
{
enum class AlertStyle : u8
{
  Information = 0,
  Question = 1,
  Warning = 2,
  Critical = 3,
};

/// Shows a text to a person. With `yes_no` the result is the answer (true: yes, continue);
/// otherwise it is true once the message is closed. May be called on any thread, also on the CPU
/// thread, for which every pause waits: if the thread that answers may pause the machine, keep the
/// text, answer at once, and let the machine's `pause_on_panic` stop the guest.
using AlertHandler = std::function<bool(std::string_view text, bool yes_no, AlertStyle style)>;

/// Without a handler alerts go to the error stream, a question-style alert answers no and any other
/// answers yes.
void SetAlertHandler(AlertHandler handler);

/// Formats, logs and shows. The pattern is translated first.
bool ShowFormattedAlert(bool yes_no, AlertStyle style, Log::LogType type, const char* file,
                        int line, fmt::string_view pattern, fmt::format_args arguments);

/// A plain message in warning style.
template <typename... Args>
void ShowWarning(Log::LogType type, const LocatedPattern<std::type_identity_t<Args>...>& pattern,
                 const Args&... args)
{
  ShowFormattedAlert(false, AlertStyle::Warning, type, pattern.place.file_name(),
                     int(pattern.place.line()), pattern.text, fmt::make_format_args(args...));
}

/// Shows the assertion alert and returns whether to continue.
bool AlertAssertionFailure(const char* condition, const char* file, int line, const char* function);

/// The same with a message of its own before the condition, in a log type of the caller's.
bool AlertAssertionFailure(Log::LogType type, std::string_view message, const char* condition,
                           const char* file, int line, const char* function);

/// Stops in the debugger when one is attached; otherwise does nothing.
void BreakIntoDebugger();

/// Texts that a person reads pass through here. Identity until a translator is installed.
std::string TranslateString(std::string_view text);
void SetTranslator(std::function<std::string(std::string_view)> translator);
}  // namespace Common

/// What cannot happen. On a "no" to the question whether to continue the debugger gets its chance;
/// execution goes on in every case, so the code after it must stand the condition being false.
#define ASSERT(type, condition) ASSERT_MSG(type, condition, "")
#define ASSERT_MSG(type, condition, ...)                                                           \
  do                                                                                               \
  {                                                                                                \
    if (!(condition)) [[unlikely]]                                                                 \
    {                                                                                              \
      if (!::Common::AlertAssertionFailure(type, ::fmt::format(__VA_ARGS__), #condition, __FILE__, \
                                           __LINE__, __func__))                                    \
        ::Common::BreakIntoDebugger();                                                             \
    }                                                                                              \
  } while (false)

/// An assertion whose value is its condition, for code that can't go on without it.
#define VERIFY(type, condition)                                                            \
  ((condition) ||                                                                          \
   (::Common::AlertAssertionFailure(type, "", #condition, __FILE__, __LINE__, __func__) || \
        (::Common::BreakIntoDebugger(), false),                                            \
    false))
