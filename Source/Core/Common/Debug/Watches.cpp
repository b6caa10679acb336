/*
 * Keeps a debugger's watches in a plain list and turns them into text lines and back. `Add` is the
 * way in for loaded lines too, so a repeated address renames the earlier entry. Lines carry no
 * flags: a watch made from one starts enabled and unlocked.
 */
#include "Common/Debug/Watches.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include <fmt/format.h>

namespace Common
{
std::size_t WatchList::Add(u32 address, std::string name)
{
  const auto it = std::ranges::find(m_watches, address, &Watch::address);
  // Taken before the insertion, which may invalidate `it`; for a new address this is the old size,
  // where the entry will stand.
  const std::size_t index = std::size_t(it - m_watches.begin());
  if (it == m_watches.end())
    m_watches.push_back({.address = address, .name = std::move(name)});
  else
    it->name = std::move(name);
  return index;
}

void WatchList::Update(std::size_t index, u32 address, std::string name)
{
  // Throws for a bad index before the name is touched.
  SetAddress(index, address);
  SetName(index, std::move(name));
}

void WatchList::SetName(std::size_t index, std::string name)
{
  m_watches.at(index).name = std::move(name);
}

bool WatchList::HasEnabledAt(u32 address) const
{
  return std::ranges::any_of(m_watches, [address](const Watch& watch)
                             { return watch.address == address && watch.is_enabled; });
}

void WatchList::RemoveAt(std::size_t index)
{
  if (index < m_watches.size())
    m_watches.erase(m_watches.begin() + std::ptrdiff_t(index));
}

void WatchList::RemoveAddress(u32 address)
{
  std::erase_if(m_watches, [address](const Watch& watch) { return watch.address == address; });
}

void WatchList::LoadLines(const std::vector<std::string>& lines)
{
  for (const std::string& line : lines)
  {
    std::istringstream stream(line);
    u32 address;
    std::string name;
    if (!(stream >> std::hex >> address))
      continue;
    // Skips the space and takes the rest: "80001000 main loop" is named "main loop".
    std::getline(stream >> std::ws, name);
    Add(address, std::move(name));
  }
}

std::vector<std::string> WatchList::SaveLines() const
{
  std::vector<std::string> lines;
  for (const Watch& watch : m_watches)
    lines.push_back(fmt::format("{:x} {}", watch.address, watch.name));
  return lines;
}
}  // namespace Common
