#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <source_location>
#include <string>
#include <string_view>

#include <fmt/core.h>

#include "Common/Types.h"

namespace Common
{
namespace Log
{
/// Printed as the letter at this place in "-NEWID".
enum class LogLevel : u8
{
  Notice = 1,
  Error = 2,
  Warning = 3,
  Info = 4,
  Debug = 5,
};

/// What a line is about. The numbers are fixed; those without a name have no writer.
enum class LogType : u8
{
  General = 0,  // files, settings and what else belongs to no part of the machine
  Audio = 2,
  ControllerAdapter = 8,
  DSP = 12,
  MediaBoard = 16,
  Recompiler = 18,
  HostGPU = 24,
  USB = 34,
  Alert = 38,
  Debugging = 39,  // and frame-buffer access and memory-mapped registers
  GuestArguments = 42,
  GuestReport = 44,
  PowerPC = 47,
  Video = 54,
};
constexpr std::size_t LOG_TYPE_COUNT = 58;

/// Hands log lines to listeners. None exists until `Create`; without one nothing is logged.
/// All functions may be called from any thread, and before `main`.
class LogDispatcher
{
public:
  using Listener = std::function<void(LogLevel level, std::string_view line)>;

  /// Starts logging: one listener on the error stream, verbosity Info, all types on.
  static void Create();
  static void Destroy();

  static void SetVerbosity(LogLevel level);
  static void SetTypeEnabled(LogType type, bool enabled);
  /// Listeners are called one at a time and must not call the dispatcher; what they log is dropped.
  static void AddListener(Listener listener);

  static bool IsEnabled(LogType type, LogLevel level)
  {
    return u8(level) <= s_highest_level[std::size_t(type)].load(std::memory_order_relaxed);
  }

private:
  // The one word that a log call reads: 0 when its type is off or nobody listens.
  static std::array<std::atomic<u8>, LOG_TYPE_COUNT> s_highest_level;
};

/// The name of a source file below the source root, whatever folder the build ran in.
std::string_view CutSourceRoot(std::string_view file);

/// The formatted text, or the pattern itself when the arguments don't fit it.
std::string FormatMessage(fmt::string_view pattern, fmt::format_args arguments);

/// Writes "{time} {file}:{line} {letter}[{type}]: {message}\n". Never fails towards the caller.
void WriteFormattedLog(LogLevel level, LogType type, const char* file, int line,
                       fmt::string_view pattern, fmt::format_args arguments);
}  // namespace Log

/// A format pattern, checked at compile time, and the place in the source that wrote it.
template <typename... Args>
struct LocatedPattern
{
  template <typename Text>
  consteval LocatedPattern(const Text& text_,
                           std::source_location place_ = std::source_location::current())
      : text(text_), place(place_)
  {
  }

  fmt::format_string<Args...> text;
  std::source_location place;
};

template <typename... Args>
void LogLine(Log::LogLevel level, Log::LogType type,
             const LocatedPattern<std::type_identity_t<Args>...>& pattern, const Args&... args)
{
  if (Log::LogDispatcher::IsEnabled(type, level)) [[unlikely]]
  {
    Log::WriteFormattedLog(level, type, pattern.place.file_name(), int(pattern.place.line()),
                           pattern.text, fmt::make_format_args(args...));
  }
}

// LogError(LogType::Video, "can't compile {}", name);
#define MORVIN_DEFINE_LOG_FUNCTION(name, level)                                              \
  template <typename... Args>                                                                \
  void name(Log::LogType type, const LocatedPattern<std::type_identity_t<Args>...>& pattern, \
            const Args&... args)                                                             \
  {                                                                                          \
    LogLine(Log::LogLevel::level, type, pattern, args...);                                   \
  }
MORVIN_DEFINE_LOG_FUNCTION(LogNotice, Notice)
MORVIN_DEFINE_LOG_FUNCTION(LogError, Error)
MORVIN_DEFINE_LOG_FUNCTION(LogWarning, Warning)
MORVIN_DEFINE_LOG_FUNCTION(LogInfo, Info)
#undef MORVIN_DEFINE_LOG_FUNCTION

/// Debug lines are compiled out; their patterns are still checked.
template <typename... Args>
void LogDebug(Log::LogType, const LocatedPattern<std::type_identity_t<Args>...>&, const Args&...)
{
}
}  // namespace Common

using Common::LogDebug;
using Common::LogError;
using Common::LogInfo;
using Common::LogNotice;
using Common::LogWarning;
using Common::Log::LogType;
