#pragma once

#include <string>

#include "Common/Debug/SymbolDatabase.h"

/// The symbols of the guest's main processor.
class PPCSymbolDatabase : public Common::SymbolDatabase
{
public:
  /// The symbol that holds the address, or null.
  const Common::Symbol* GetSymbolFromAddr(u32 address) const;
  /// The symbol's name, or " --- ".
  std::string DescribeAddress(u32 address) const;
};
