#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;
}

/// A thread of the guest's operating system, as its record in guest memory was at one moment.
class GuestThreadView
{
public:
  /// The registers while another thread runs: those that the system saves, which are not all.
  struct PartialContext
  {
    std::array<u32, 32> gpr;
    u32 cr, lr, ctr, xer;
    std::array<u64, 32> ps0;
    u64 fpscr;
    u32 srr0, srr1;
    u16 mode, state;
    std::array<u32, 8> gqr;
    std::array<u64, 32> ps1;
  };

  GuestThreadView(const Core::CPUThreadGuard& guard, u32 record_address);

  u32 RecordAddress() const { return m_address; }
  u16 ThreadState() const { return m_state; }
  bool IsSuspended() const { return m_suspend_count > 0; }
  bool HasAttributes() const { return m_attributes != 0; }
  s32 BasePriority() const { return m_base_priority; }
  s32 EffectivePriority() const { return m_effective_priority; }
  u32 StackTop() const { return m_stack_top; }
  u32 StackBottom() const { return m_stack_bottom; }
  u32 StackSize() const { return m_stack_top - m_stack_bottom; }
  u32 ErrorNumber() const { return m_error_number; }
  u32 NextThread() const { return m_next; }
  u32 PreviousThread() const { return m_previous; }

  /// Whether the stack's end still holds its mark. Without it this may be no thread at all.
  bool HasIntactStack(const Core::CPUThreadGuard& guard) const;
  /// Nothing without an intact stack.
  std::optional<PartialContext> ReadContext(const Core::CPUThreadGuard& guard) const;
  /// A line for each text that the thread-specific pointers lead to.
  std::string SpecificText(const Core::CPUThreadGuard& guard) const;

private:
  u32 m_address;
  PartialContext m_context;
  u16 m_state, m_attributes;
  s32 m_suspend_count, m_effective_priority, m_base_priority;
  u32 m_next, m_previous;
  u32 m_stack_top, m_stack_bottom;
  u32 m_error_number;
  std::array<u32, 2> m_specific;
};

/// The guest's active threads, in their order.
std::vector<GuestThreadView> ListGuestThreads(const Core::CPUThreadGuard& guard);
