#pragma once

#include <array>
#include <optional>
#include <unordered_set>

#include "Common/Types.h"
#include "Core/PowerPC/CPUCoreBase.h"

/// A CPU core that recompiles guest code. `JitInterface` owns it and passes on what the rest of the
/// machine has to tell it.
class JitCoreBase : public CPUCoreBase
{
public:
  /// Drops all compiled blocks and the addresses of exception checks.
  virtual void ClearBlockCache() = 0;
  /// Drops the blocks that overlap a range of effective addresses. `forced` also drops those that
  /// the guest has no business to change.
  virtual void InvalidateICache(u32 address, u32 size, bool forced) = 0;
  /// The same for the line of 32 bytes that holds the address.
  virtual void InvalidateICacheLine(u32 address) = 0;

  /// Has the page table asked anew for the instructions of an address's page, and of all pages that
  /// share its place in the TLB. Without an address, for all instructions.
  virtual void ForgetPages(std::optional<u32> address) = 0;

  /// Whether it uses the host's views of the guest's pages.
  virtual bool UsesPageTableMappings() const = 0;

  /// The instructions after which compiled code checks for exceptions, for each kind of check.
  std::array<std::unordered_set<u32>, 3> m_exception_check_addresses;

  /// Compiled code adds guest addresses to the plain bases of guest memory. Otherwise it looks the
  /// block up in a table.
  bool m_uses_plain_bases = true;
};
