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

/// A debugger's named addresses.
class WatchList
{
private:
  std::vector<Watch> m_watches;
};
}  // namespace Common
