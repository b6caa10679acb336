/*
 * Finds symbols by address, name or code checksum. Both ways of adding one end in Store, which
 * keeps the map by address and the checksum index in step and expects its caller to hold the lock.
 */
#include "Core/Debugger/PPCSymbolDatabase.h"

#include <algorithm>
#include <utility>

#include "Core/Debugger/FunctionAnalysis.h"

const Common::Symbol* PPCSymbolDatabase::GetSymbolFromAddr(u32 address) const
{
  std::lock_guard lock(m_mutex);
  // This is the first symbol beyond the address, so the one before it starts at or below. With
  // symbols at 0x100 and 0x200, 0x180 leads to the one at 0x100, which must be larger than 0x80 to
  // hold it.
  auto it = m_functions.upper_bound(address);
  if (it == m_functions.begin())
    return nullptr;
  --it;
  const Common::Symbol& symbol = it->second;
  // The first test lets a symbol of size 0 match its own address.
  return address == symbol.address || address - symbol.address < symbol.size ? &symbol : nullptr;
}

std::string PPCSymbolDatabase::DescribeAddress(u32 address) const
{
  // GetSymbolFromAddr locks again, so the mutex must be recursive.
  std::lock_guard lock(m_mutex);
  const Common::Symbol* const symbol = GetSymbolFromAddr(address);
  return symbol ? symbol->name : " --- ";
}

const Common::Symbol* PPCSymbolDatabase::FindSymbol(std::string_view name) const
{
  std::lock_guard lock(m_mutex);
  const auto it = std::ranges::find_if(
      m_functions, [&](const auto& entry) { return entry.second.name == name; });
  return it == m_functions.end() ? nullptr : &it->second;
}

std::set<const Common::Symbol*> PPCSymbolDatabase::FindByChecksum(u32 hash) const
{
  std::lock_guard lock(m_mutex);
  const auto it = m_checksum_index.find(hash);
  return it == m_checksum_index.end() ? std::set<const Common::Symbol*>() : it->second;
}

const Common::Symbol* PPCSymbolDatabase::Store(u32 address, Common::Symbol symbol)
{
  Common::Symbol& stored = m_functions[address];
  // The old hash is needed to find the index entry, so this must come before the assignment.
  if (stored.analyzed)
    m_checksum_index[stored.hash].erase(&stored);
  stored = std::move(symbol);
  if (stored.analyzed)
    m_checksum_index[stored.hash].insert(&stored);
  return &stored;
}

const Common::Symbol* PPCSymbolDatabase::AddFunction(const Core::CPUThreadGuard& guard,
                                                     u32 start_address)
{
  std::lock_guard lock(m_mutex);
  Common::Symbol symbol;
  if (m_functions.contains(start_address) ||
      !PowerPC::AnalyzeFunction(guard, start_address, symbol))
  {
    return nullptr;
  }
  return Store(start_address, std::move(symbol));
}

void PPCSymbolDatabase::AddKnownSymbol(const Core::CPUThreadGuard& guard, u32 address, u32 size,
                                       std::string_view name, Common::Symbol::Type type)
{
  Common::Symbol symbol;
  symbol.SetName(name);
  symbol.address = address;
  symbol.type = type;
  if (type == Common::Symbol::Type::Function)
    PowerPC::AnalyzeFunction(guard, address, symbol, size);
  // A size from the caller overrides the one the analysis found; 0 keeps that.
  if (size != 0)
    symbol.size = size;

  std::lock_guard lock(m_mutex);
  symbol.index = int(m_functions.size());
  Store(address, std::move(symbol));
}

void PPCSymbolDatabase::Clear(const Core::CPUThreadGuard&)
{
  std::lock_guard lock(m_mutex);
  // The index points into the map, so it goes first.
  m_checksum_index.clear();
  m_functions.clear();
}
