/*
 * Keeps the list of watched address ranges and decides at a guest access whether the CPU must
 * stop. An access goes through the checks in list order, and those it touches count it and may log
 * it or stop. Changes to the list run under a CPU thread guard and end in an update, which throws
 * away recompiled code if the needs of the checks have changed and rebuilds the data translation
 * table.
 */
#include "Core/Debugger/MemoryBreakPoints.h"

#include <algorithm>
#include <utility>

#include "Common/Log.h"
#include "Core/Core.h"
#include "Core/Debugger/PPCSymbolDatabase.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

namespace PowerPC
{
bool MemoryBreakPoint::Action(Core::System& system, u64 value, u32 address, bool write,
                              std::size_t size, u32 pc)
{
  if (!is_enabled || !(write ? is_break_on_write : is_break_on_read))
    return false;
  // Evaluated only for an enabled check and a matching direction, since a condition may also
  // assign registers. Any result but zero is a hit.
  if (condition && condition->Evaluate(system) == 0.0)
    return false;

  if (log_on_hit)
  {
    const PPCSymbolDatabase& symbols = system.GetPPCSymbolDatabase();
    Common::LogNotice(LogType::Debugging, "MBP {:08x} ({}) {}{} {:x} at {:08x} ({})", pc,
                      symbols.DescribeAddress(pc), write ? "Write" : "Read", size * 8, value,
                      address, symbols.DescribeAddress(address));
  }
  return break_on_hit;
}

MemoryBreakPoints::MemoryBreakPoints(Core::System& system) : m_system(system) {}

MemoryBreakPoints::~MemoryBreakPoints() = default;

static bool Overlaps(const MemoryBreakPoint& check, u32 first, u32 last)
{
  // Both ends are inclusive: a check of 0x100 to 0x103 overlaps an access from 0x102 to 0x105, but
  // not one from 0x104 on.
  return check.end_address >= first && last >= check.start_address;
}

MemoryBreakPoint* MemoryBreakPoints::GetMemoryBreakPoint(u32 address, std::size_t size)
{
  for (MemoryBreakPoint& check : m_checks)
  {
    if (Overlaps(check, address, address + u32(size) - 1))
      return &check;
  }
  return nullptr;
}

bool MemoryBreakPoints::OverlapsRange(u32 address, u32 length) const
{
  if (!HasAny())
    return false;
  for (const MemoryBreakPoint& check : m_checks)
  {
    // Address 0x1234 with length 0x100 gives the block 0x1200 to 0x12FF.
    if (Overlaps(check, address & ~(length - 1), address | (length - 1)))
      return true;
  }
  return false;
}

bool MemoryBreakPoints::IsStopping(u64 value, u32 address, bool write, u32 size, u32 pc)
{
  // A check that is off or watches the other direction must not hide the ones behind it.
  for (MemoryBreakPoint& check : m_checks)
  {
    if (!Overlaps(check, address, address + size - 1))
      continue;
    ++check.hit_count;
    // The first check that stops ends the loop, so the ones behind it neither count nor log this
    // access.
    if (check.Action(m_system, value, address, write, size, pc))
      return true;
  }
  return false;
}

MemoryBreakPoints::PendingUpdate MemoryBreakPoints::Add(MemoryBreakPoint check)
{
  const Core::CPUThreadGuard guard(m_system);
  const auto it =
      std::ranges::find(m_checks, check.start_address, &MemoryBreakPoint::start_address);
  if (it == m_checks.end())
  {
    m_checks.push_back(std::move(check));
  }
  else
  {
    // A check with the same start replaces the old one in its place: it inherits whether it is on,
    // but counts from zero.
    check.is_enabled = it->is_enabled;
    check.hit_count = 0;
    *it = std::move(check);
  }
  // Now, and not only with the update: an access that a check stops is withheld at once, and code
  // that doesn't look for that would go on without it.
  UpdateNeeds(guard);
  return {this, true};
}

MemoryBreakPoints::PendingUpdate MemoryBreakPoints::Remove(u32 start_address)
{
  const Core::CPUThreadGuard guard(m_system);
  const auto it = std::ranges::find(m_checks, start_address, &MemoryBreakPoint::start_address);
  if (it == m_checks.end())
    return {this, false};
  m_checks.erase(it);
  return {this, true};
}

void MemoryBreakPoints::Clear()
{
  const Core::CPUThreadGuard guard(m_system);
  m_checks.clear();
  Update();
}

void MemoryBreakPoints::Update()
{
  const Core::CPUThreadGuard guard(m_system);
  UpdateNeeds(guard);
  // Done even when the needs are the same, since the watched ranges may have moved.
  m_system.GetMMU().RebuildDataBATTable();
}

void MemoryBreakPoints::UpdateNeeds(const Core::CPUThreadGuard& guard)
{
  Needs needs{.any = HasAny()};
  for (const MemoryBreakPoint& check : m_checks)
  {
    if (!check.condition)
      continue;
    needs.gpr_mask |= check.condition->GetGprMask();
    needs.fpr_mask |= check.condition->GetFprMask();
    needs.has_assignment |= check.condition->HasAssignment();
  }
  if (needs == m_needs)
    return;
  // Stored before the cache is cleared, so that code recompiled from then on finds the new needs.
  m_needs = needs;
  m_system.GetJitInterface().ClearCache(guard);
}
}  // namespace PowerPC
