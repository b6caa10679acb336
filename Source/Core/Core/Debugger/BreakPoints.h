#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "Common/Types.h"
#include "Core/Debugger/Expression.h"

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
  std::shared_ptr<Expression> condition = nullptr;  // null: none. Only the CPU thread evaluates it.
};

/// Instruction breakpoints, in the order of their making; one for each address. Any thread may edit
/// them while the guest runs, so what comes out of here are copies. They stop it only with the
/// setting `Interface/DebugModeEnabled` on, "run to here" included.
class BreakPoints
{
public:
  explicit BreakPoints(Core::System& system);
  ~BreakPoints();

  std::vector<BreakPoint> GetBreakPoints() const;

  /// Replaces the one at the address; a disabled one stays so.
  void Add(u32 address, bool break_on_hit, bool log_on_hit, std::optional<Expression> condition);
  void Add(u32 address) { Add(address, true, false, std::nullopt); }
  /// False when there is none.
  bool SetEnabled(u32 address, bool enabled);
  bool Remove(u32 address);
  /// Returns whether it has added one.
  bool Toggle(u32 address);
  /// The temporary one included.
  void Clear();

  /// Where a debugger's "run to here" stops, once. A stop anywhere else drops it, a pause doesn't.
  void SetTemporary(u32 address);
  void ClearTemporary();

  /// The temporary one first.
  std::optional<BreakPoint> GetBreakPoint(u32 address) const;
  bool IsAddressBreakPoint(u32 address) const { return GetBreakPoint(address).has_value(); }

private:
  std::vector<BreakPoint>::iterator Find(u32 address);
  void OnChange(u32 address);
  static u64 GetPlace(u32 address) { return u64(1) << (address / 4 % 64); }

  // Guards the breakpoints. The CPU manager's state lock may be held before it; nothing is locked
  // inside it.
  mutable std::mutex m_mutex;
  std::vector<BreakPoint> m_breakpoints;
  std::optional<BreakPoint> m_temporary;
  // Asked before every instruction, so that most need no lock: a bit for each 64th instruction.
  std::atomic<u64> m_used_places = 0;
  Core::System& m_system;
};
}  // namespace PowerPC
