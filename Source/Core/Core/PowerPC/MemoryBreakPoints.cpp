/*
 * Finds the memory checks that an access or a block touches, and asks them in turn whether to
 * stop. The searches share one overlap test with inclusive ends, so a single common byte is
 * enough.
 */
#include "Core/PowerPC/MemoryBreakPoints.h"

#include "Core/NotBuilt.h"

namespace PowerPC
{
bool MemoryBreakPoint::Action(Core::System&, u64, u32, bool, std::size_t, u32)
{
  NotBuilt();
}

MemoryBreakPoints::MemoryBreakPoints(Core::System& system) : m_system(system) {}

MemoryBreakPoints::~MemoryBreakPoints() = default;

static bool Overlaps(const MemoryBreakPoint& check, u32 first, u32 last)
{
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
    // Widens to the aligned block, so the length must be a power of two: 0x80001234 with 0x20000
    // gives 0x80000000 to 0x8001FFFF.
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
    // Counted before Action answers, whatever it says; checks behind one that stops are not
    // counted.
    ++check.hit_count;
    if (check.Action(m_system, value, address, write, size, pc))
      return true;
  }
  return false;
}
}  // namespace PowerPC
