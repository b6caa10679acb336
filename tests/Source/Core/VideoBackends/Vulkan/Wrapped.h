#pragma once

#include <atomic>
#include <functional>
#include <type_traits>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

template <auto& entry, typename Function = std::remove_reference_t<decltype(entry)>>
class Wrapped;

/// Stands between the backend and one Vulkan function while it lives, and counts the calls. They go
/// to the replacement, or without one to the driver.
template <auto& entry, typename Result, typename... Args>
class Wrapped<entry, Result (*)(Args...)>
{
public:
  explicit Wrapped(std::function<Result(Args...)> replacement = {})
      : m_replacement(std::move(replacement))
  {
    s_instance = this;
    real = std::exchange(entry, &Call);
  }
  /// Each call fails.
  explicit Wrapped(VkResult failure) : Wrapped([failure](Args...) { return failure; }) {}
  ~Wrapped()
  {
    if (entry == &Call)
      entry = real;
  }

  static inline Result (*real)(Args...) = nullptr;
  std::atomic<int> calls = 0;

private:
  static Result Call(Args... args)
  {
    ++s_instance->calls;
    return s_instance->m_replacement ? s_instance->m_replacement(args...) : real(args...);
  }

  static inline Wrapped* s_instance = nullptr;
  const std::function<Result(Args...)> m_replacement;
};
