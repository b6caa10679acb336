/*
 * Keeps the debugger's breakpoints by address, plus a single temporary one, behind a mutex. A
 * change edits them under the lock, lets go of it and then calls OnChange, which refreshes a mask
 * of used places and invalidates the compiled instruction. GetBreakPoint tests that mask without
 * the lock and goes on only if the address may have a breakpoint.
 */
#include "Core/Debugger/BreakPoints.h"

#include <algorithm>
#include <utility>

#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace PowerPC
{
BreakPoints::BreakPoints(Core::System& system) : m_system(system) {}

BreakPoints::~BreakPoints() = default;

void BreakPoints::OnChange(u32 address)
{
  {
    std::lock_guard lock(m_mutex);
    // Addresses may share a place, so a removal can't just clear its bits; the mask is rebuilt
    // from what is left.
    u64 places = m_temporary ? GetPlace(m_temporary->address) : 0;
    for (const BreakPoint& breakpoint : m_breakpoints)
      places |= GetPlace(breakpoint.address);
    m_used_places = places;
  }
  // Compiled code has its breakpoints built in.
  m_system.GetPowerPC().InvalidateCompiledInstruction(address);
}

// The caller must hold m_mutex for as long as it uses the iterator.
std::vector<BreakPoint>::iterator BreakPoints::Find(u32 address)
{
  return std::ranges::find(m_breakpoints, address, &BreakPoint::address);
}

std::vector<BreakPoint> BreakPoints::GetBreakPoints() const
{
  std::lock_guard lock(m_mutex);
  return m_breakpoints;
}

void BreakPoints::Add(u32 address, bool break_on_hit, bool log_on_hit,
                      std::optional<Expression> condition)
{
  BreakPoint added{.address = address, .log_on_hit = log_on_hit, .break_on_hit = break_on_hit};
  if (condition)
    added.condition = std::make_shared<Expression>(std::move(*condition));
  {
    std::lock_guard lock(m_mutex);
    const auto it = Find(address);
    if (it == m_breakpoints.end())
    {
      m_breakpoints.push_back(std::move(added));
    }
    else
    {
      // Adding at an address already in the list replaces the entry but keeps whether it was
      // enabled.
      added.is_enabled = it->is_enabled;
      *it = std::move(added);
    }
  }
  OnChange(address);
}

bool BreakPoints::SetEnabled(u32 address, bool enabled)
{
  {
    std::lock_guard lock(m_mutex);
    const auto it = Find(address);
    if (it == m_breakpoints.end())
      return false;
    it->is_enabled = enabled;
  }
  OnChange(address);
  return true;
}

bool BreakPoints::Remove(u32 address)
{
  {
    std::lock_guard lock(m_mutex);
    const auto it = Find(address);
    if (it == m_breakpoints.end())
      return false;
    m_breakpoints.erase(it);
  }
  OnChange(address);
  return true;
}

bool BreakPoints::Toggle(u32 address)
{
  if (Remove(address))
    return false;
  Add(address);
  return true;
}

void BreakPoints::Clear()
{
  std::vector<BreakPoint> removed;
  {
    std::lock_guard lock(m_mutex);
    removed = std::exchange(m_breakpoints, {});
  }
  // OnChange takes the mutex itself, so it is called on the moved-out list after the lock has
  // ended.
  for (const BreakPoint& breakpoint : removed)
    OnChange(breakpoint.address);
  ClearTemporary();
}

void BreakPoints::SetTemporary(u32 address)
{
  // This invalidates the old address too, whose compiled code would otherwise keep its breakpoint.
  ClearTemporary();
  {
    std::lock_guard lock(m_mutex);
    m_temporary = {.address = address};
  }
  OnChange(address);
}

void BreakPoints::ClearTemporary()
{
  std::optional<BreakPoint> removed;
  {
    std::lock_guard lock(m_mutex);
    removed = std::exchange(m_temporary, std::nullopt);
  }
  if (removed)
    OnChange(removed->address);
}

std::optional<BreakPoint> BreakPoints::GetBreakPoint(u32 address) const
{
  if (!(m_used_places.load(std::memory_order_relaxed) & GetPlace(address)))
    return std::nullopt;
  std::lock_guard lock(m_mutex);
  // A temporary breakpoint hides a regular one at the same address.
  if (m_temporary && m_temporary->address == address)
    return m_temporary;
  const auto it = std::ranges::find(m_breakpoints, address, &BreakPoint::address);
  // A disabled breakpoint is returned like any other, so checking is_enabled is left to the
  // caller.
  return it == m_breakpoints.end() ? std::nullopt : std::optional(*it);
}
}  // namespace PowerPC
