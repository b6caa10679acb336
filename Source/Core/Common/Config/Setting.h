#pragma once

#include <atomic>
#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "Common/Types.h"

namespace Config
{
/// Each system has a file of its own; SYSCONF has none.
enum class SettingSystem : u8
{
  Main = 0,
  Graphics,
  FreeLook,
  SYSCONF,
};

/// Where a setting stands. Section and key are compared without regard to case.
struct SettingLocation
{
  SettingSystem system;
  std::string_view section;
  std::string_view key;

  friend std::weak_ordering operator<=>(const SettingLocation& a, const SettingLocation& b);
  friend bool operator==(const SettingLocation& a, const SettingLocation& b)
  {
    return (a <=> b) == 0;
  }
};

/// The text of the highest layer that holds the setting.
std::optional<std::string> FindRawValue(const SettingLocation& location);

/// Raised by every change of any layer.
u64 GetVersion();

/// The definition of a setting, with its value cached. A static object; it may be read from any
/// thread and before `main`.
///   inline const Config::Setting<int> MAX_RESOLUTION{{Config::SettingSystem::Graphics, "Settings",
///   "MaxInternalResolution"}, 12};
template <typename T>
class Setting
{
public:
  /// A default that is worked out when it is first needed.
  using DefaultFunction = T (*)();
  using Default = std::conditional_t<std::is_same_v<T, std::string>, const char*, T>;

  constexpr Setting(const SettingLocation& location, Default default_value)
      : m_location(location), m_default(default_value)
  {
  }
  constexpr Setting(const SettingLocation& location, DefaultFunction default_function)
      : m_location(location), m_default_function(default_function)
  {
  }

  const SettingLocation& GetLocation() const { return m_location; }
  T GetDefault() const { return m_default_function ? m_default_function() : T(m_default); }
  T Get() const;

private:
  SettingLocation m_location;
  Default m_default{};
  DefaultFunction m_default_function = nullptr;
  // The cache: `m_busy` guards it against a second thread.
  mutable std::atomic_flag m_busy;
  mutable u64 m_cached_version = 0;  // 0: never read
  mutable T m_cached_value{};
};

extern template class Setting<bool>;
extern template class Setting<int>;
extern template class Setting<u16>;
extern template class Setting<float>;
extern template class Setting<std::string>;
}  // namespace Config
