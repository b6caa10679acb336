#pragma once

#include <string>
#include <string_view>

#include "Common/Debug/SymbolDatabase.h"

namespace Core
{
class CPUThreadGuard;
}

/// The symbols of the guest's main processor.
class PPCSymbolDatabase : public Common::SymbolDatabase
{
public:
  /// The symbol that holds the address, or null.
  const Common::Symbol* GetSymbolFromAddr(u32 address) const;
  /// The symbol's name, or " --- ".
  std::string DescribeAddress(u32 address) const;
  const Common::Symbol* FindSymbol(std::string_view name) const;
  /// The functions whose code has this checksum.
  std::set<const Common::Symbol*> FindByChecksum(u32 hash) const;

  /// Analyses the function that starts there. Null when it is known already, or when it is none.
  const Common::Symbol* AddFunction(const Core::CPUThreadGuard& guard, u32 start_address);
  /// Adds what a program's own table of symbols tells, or replaces what is known of the address.
  /// The code must be in memory.
  void AddKnownSymbol(const Core::CPUThreadGuard& guard, u32 address, u32 size,
                      std::string_view name, Common::Symbol::Type type);
  /// The pointers that were given out end here.
  void Clear(const Core::CPUThreadGuard& guard);

private:
  /// Under the lock.
  const Common::Symbol* Store(u32 address, Common::Symbol symbol);
};
