#pragma once

#include <string>
#include <vector>

#include "Common/Types.h"

namespace Common
{
struct Watch
{
  u32 address = 0;
  std::string name;
  bool is_enabled = true;
  bool locked = false;
};

/// A debugger's named addresses. They belong to the debugger's thread.
class WatchList
{
public:
  /// One for each address: a known one gets the new name. Returns its index.
  std::size_t Add(u32 address, std::string name);
  /// Throws std::out_of_range.
  const Watch& At(std::size_t index) const { return m_watches.at(index); }
  const std::vector<Watch>& All() const { return m_watches; }

  void Update(std::size_t index, u32 address, std::string name);
  void SetAddress(std::size_t index, u32 address) { m_watches.at(index).address = address; }
  void SetName(std::size_t index, std::string name);
  void SetLocked(std::size_t index, bool locked) { m_watches.at(index).locked = locked; }
  void Enable(std::size_t index) { m_watches.at(index).is_enabled = true; }
  void Disable(std::size_t index) { m_watches.at(index).is_enabled = false; }
  bool HasEnabledAt(u32 address) const;

  void RemoveAt(std::size_t index);
  /// All that have it.
  void RemoveAddress(u32 address);
  void Clear() { m_watches.clear(); }

  /// A line is the address in hexadecimal, a space and the name. What is no such line is skipped.
  void LoadLines(const std::vector<std::string>& lines);
  std::vector<std::string> SaveLines() const;

private:
  std::vector<Watch> m_watches;
};
}  // namespace Common
