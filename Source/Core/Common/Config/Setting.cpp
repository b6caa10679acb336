/*
 * Orders setting locations and fills the caches that stand in front of the layers. A read whose
 * cached version is out of date ends in `ReadLayers`, which takes the text from the layers, parses
 * it and stores the result under the version it saw first.
 */
#include "Common/Config/Setting.h"

#include "Common/Text.h"

namespace Config
{
constinit std::atomic<u64> Detail::g_version{1};

static std::weak_ordering CompareIgnoringCase(std::string_view a, std::string_view b)
{
  const Common::LessIgnoringCase less;
  if (less(a, b))
    return std::weak_ordering::less;
  return less(b, a) ? std::weak_ordering::greater : std::weak_ordering::equivalent;
}

std::weak_ordering operator<=>(const SettingLocation& a, const SettingLocation& b)
{
  if (a.system != b.system)
    return a.system <=> b.system;
  if (const auto order = CompareIgnoringCase(a.section, b.section); order != 0)
    return order;
  return CompareIgnoringCase(a.key, b.key);
}

bool SettingCache<std::string>::Find(u64 version, std::string* value)
{
  // Does not wait: a reader that finds another thread at the text reports a miss, and `Get` goes
  // to the layers.
  if (m_busy.test_and_set(std::memory_order_acquire))
    return false;
  const bool found = m_version == version;
  if (found)
    *value = *m_text;
  m_busy.clear(std::memory_order_release);
  return found;
}

void SettingCache<std::string>::Store(u64 version, const std::string& value)
{
  if (m_busy.test_and_set(std::memory_order_acquire))
    return;
  // Text and version change under the same flag, so no reader gets a text with another's version.
  if (m_text)
    *m_text = value;
  else
    m_text = new std::string(value);
  m_version = version;
  m_busy.clear(std::memory_order_release);
}

template <typename T>
T Setting<T>::ReadLayers() const
{
  // The version first: a change in between leaves the new value under the old version, and the next
  // read looks again. The other way round the old value would pass for current.
  const u64 version = GetVersion();
  T value{};
  const std::optional<std::string> text = FindRawValue(m_location);
  // Text that does not parse counts like a missing one and gives the default.
  if (!text || !Common::ParseText(*text, &value))
    value = GetDefault();
  m_cache.Store(version, value);
  return value;
}

template bool Setting<bool>::ReadLayers() const;
template int Setting<int>::ReadLayers() const;
template u16 Setting<u16>::ReadLayers() const;
template u32 Setting<u32>::ReadLayers() const;
template float Setting<float>::ReadLayers() const;
template std::string Setting<std::string>::ReadLayers() const;
}  // namespace Config
