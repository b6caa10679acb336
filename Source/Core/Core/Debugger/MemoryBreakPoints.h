#pragma once

#include <optional>
#include <vector>

#include "Common/Types.h"
#include "Core/Debugger/Expression.h"

namespace Core
{
class CPUThreadGuard;
class System;
}  // namespace Core

namespace PowerPC
{
/// Watches the guest's accesses to a range of addresses.
struct MemoryBreakPoint
{
  u32 start_address = 0;
  u32 end_address = 0;  // inclusive

  bool is_enabled = true;
  bool is_break_on_read = false;
  bool is_break_on_write = false;
  bool log_on_hit = false;
  bool break_on_hit = false;

  u32 hit_count = 0;
  std::optional<Expression> condition = std::nullopt;

  /// Logs a hit. Returns whether the access must stop the CPU.
  bool Action(Core::System& system, u64 value, u32 address, bool write, std::size_t size, u32 pc);
};

/// Changed under a `Core::CPUThreadGuard`, read by the CPU thread at its accesses.
class MemoryBreakPoints
{
public:
  /// Runs `Update` when it goes, if the list has changed. So several changes cost one update.
  class PendingUpdate
  {
  public:
    PendingUpdate(MemoryBreakPoints* list, bool needed) : m_list(needed ? list : nullptr) {}
    PendingUpdate(PendingUpdate&& other) noexcept : m_list(other.m_list) { other.m_list = nullptr; }
    PendingUpdate& operator=(PendingUpdate&&) = delete;
    ~PendingUpdate()
    {
      if (m_list)
        m_list->Update();
    }

    bool IsNeeded() const { return m_list != nullptr; }

  private:
    MemoryBreakPoints* m_list;
  };

  explicit MemoryBreakPoints(Core::System& system);
  ~MemoryBreakPoints();

  const std::vector<MemoryBreakPoint>& GetMemoryBreakPoints() const { return m_checks; }
  bool HasAny() const { return !m_checks.empty(); }
  /// The first that overlaps the access; null when there is none.
  MemoryBreakPoint* GetMemoryBreakPoint(u32 address, std::size_t size = 1);
  /// Looks at the whole aligned block of `length`, a power of two, that holds the address.
  bool OverlapsRange(u32 address, u32 length) const;
  /// Counts and logs an access's hits. Returns whether one of them must stop the CPU.
  bool IsStopping(u64 value, u32 address, bool write, u32 size, u32 pc);

  PendingUpdate Add(MemoryBreakPoint check);
  PendingUpdate Remove(u32 start_address);
  void Clear();
  /// Tells recompiled code and the address translation which memory is watched.
  void Update();

  /// The registers that conditions read: recompiled code must have them in the register record.
  u32 GetGprMask() const { return m_needs.gpr_mask; }
  u32 GetFprMask() const { return m_needs.fpr_mask; }
  /// Whether a condition may change registers.
  bool HasAssignment() const { return m_needs.has_assignment; }

private:
  /// What recompiled code has to heed.
  struct Needs
  {
    bool any = false;
    u32 gpr_mask = 0;
    u32 fpr_mask = 0;
    bool has_assignment = false;

    bool operator==(const Needs&) const = default;
  };

  void UpdateNeeds(const Core::CPUThreadGuard& guard);

  std::vector<MemoryBreakPoint> m_checks;
  Core::System& m_system;
  Needs m_needs;
};
}  // namespace PowerPC
