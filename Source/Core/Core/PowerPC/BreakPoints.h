#pragma once

#include <optional>
#include <vector>

#include "Common/Types.h"
#include "Core/PowerPC/Expression.h"

namespace Core
{
class System;
}

namespace PowerPC
{
struct BreakPoint
{
  u32 address = 0;
  bool is_enabled = true;
  bool log_on_hit = false;
  bool break_on_hit = true;
  std::optional<Expression> condition;
};

/// Instruction breakpoints, in the order of their making; one for each address.
class BreakPoints
{
public:
  explicit BreakPoints(Core::System& system);
  ~BreakPoints();

  const std::vector<BreakPoint>& GetBreakPoints() const { return m_breakpoints; }
  bool IsEnabled() const { return m_enabled; }

  /// Replaces the one at the address; a disabled one stays so.
  void Add(u32 address, bool break_on_hit, bool log_on_hit, std::optional<Expression> condition);
  void Add(u32 address) { Add(address, true, false, std::nullopt); }
  bool Remove(u32 address);
  /// Returns whether it has added one.
  bool Toggle(u32 address);
  /// The temporary one included.
  void Clear();

  /// Where a debugger's "run to here" stops, once.
  void SetTemporary(u32 address);
  void ClearTemporary();

  /// The temporary one first; null when there is none.
  BreakPoint* GetBreakPoint(u32 address);
  bool IsAddressBreakPoint(u32 address) const;

private:
  std::vector<BreakPoint> m_breakpoints;
  std::optional<BreakPoint> m_temporary;
  Core::System& m_system;
  bool m_enabled = true;
};
}  // namespace PowerPC
