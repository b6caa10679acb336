#pragma once

#include <array>
#include <vector>

#include "Common/Types.h"

namespace IOS::HLE
{
/// The key store of the Wii's system software.
class IOSC
{
public:
  void ClearKeyEntries();

private:
  using KeyEntry = std::vector<u8>;

  std::vector<KeyEntry> m_key_entries;
  std::array<KeyEntry, 32> m_fixed_key_entries;
};
}  // namespace IOS::HLE
