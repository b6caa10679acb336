/*
 * Finds guest symbols by address, taking the nearest start at or below it.
 */
#include "Core/PowerPC/PPCSymbolDatabase.h"

const Common::Symbol* PPCSymbolDatabase::GetSymbolFromAddr(u32 address) const
{
  std::lock_guard lock(m_mutex);
  auto it = m_functions.upper_bound(address);
  if (it == m_functions.begin())
    return nullptr;
  --it;
  const Common::Symbol& symbol = it->second;
  // An exact start matches even with size 0. From 0x3100 with size 0x20, 0x311F matches and 0x3120
  // doesn't.
  return address == symbol.address || address - symbol.address < symbol.size ? &symbol : nullptr;
}

std::string PPCSymbolDatabase::DescribeAddress(u32 address) const
{
  std::lock_guard lock(m_mutex);
  const Common::Symbol* const symbol = GetSymbolFromAddr(address);
  return symbol ? symbol->name : " --- ";
}
