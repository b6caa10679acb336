#pragma once

#include <atomic>
#include <bit>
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

namespace Detail
{
extern constinit std::atomic<u64> g_version;
}

/// Raised by every change of any layer, once the new value can be read.
inline u64 GetVersion()
{
  return Detail::g_version.load(std::memory_order_acquire);
}

/// The value of a setting at one version. Version and value share a word, so that a reader sees
/// both of one moment.
template <typename T>
class SettingCache
{
public:
  bool Find(u64 version, T* value) const
  {
    const u64 word = m_word.load(std::memory_order_relaxed);
    if (u32(word >> 32) != u32(version))
      return false;
    if constexpr (std::is_same_v<T, float>)
      *value = std::bit_cast<float>(u32(word));
    else
      *value = T(u32(word));
    return true;
  }
  void Store(u64 version, T value)
  {
    u32 bits;
    if constexpr (std::is_same_v<T, float>)
      bits = std::bit_cast<u32>(value);
    else
      bits = u32(value);
    m_word.store(version << 32 | bits, std::memory_order_relaxed);
  }

private:
  std::atomic<u64> m_word{0};  // versions start at 1
};

/// A text lives on the heap for as long as the process, so that settings need no destructor. Who
/// finds the cache busy goes without it.
template <>
class SettingCache<std::string>
{
public:
  bool Find(u64 version, std::string* value);
  void Store(u64 version, const std::string& value);

private:
  std::atomic_flag m_busy;
  u64 m_version = 0;
  std::string* m_text = nullptr;
};

/// The definition of a setting, with its value cached. A static object; it may be read from any
/// thread, before `main` and until the process is gone.
///   inline constinit const Config::Setting<int> MaxInternalResolution{
///       {Config::SettingSystem::Graphics, "Settings", "MaxInternalResolution"}, 12};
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

  T Get() const
  {
    T value{};
    if (m_cache.Find(GetVersion(), &value)) [[likely]]
      return value;
    return ReadLayers();
  }

private:
  T ReadLayers() const;

  SettingLocation m_location;
  Default m_default{};
  DefaultFunction m_default_function = nullptr;
  mutable SettingCache<T> m_cache;
};

extern template bool Setting<bool>::ReadLayers() const;
extern template int Setting<int>::ReadLayers() const;
extern template u16 Setting<u16>::ReadLayers() const;
extern template u32 Setting<u32>::ReadLayers() const;
extern template float Setting<float>::ReadLayers() const;
extern template std::string Setting<std::string>::ReadLayers() const;
}  // namespace Config
