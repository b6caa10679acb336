/*
 * Finds breakpoints by address and takes away the temporary one.
 */
#include "Core/PowerPC/BreakPoints.h"

#include <algorithm>

#include "Core/PowerPC/JitInterface.h"
#include "Core/System.h"

namespace PowerPC
{
BreakPoints::BreakPoints(Core::System& system) : m_system(system) {}

BreakPoints::~BreakPoints() = default;

void BreakPoints::ClearTemporary()
{
  if (!m_temporary)
    return;
  // Must precede the reset, since the address comes from the breakpoint.
  m_system.GetJitInterface().InvalidateICache(m_temporary->address, 4, true);
  m_temporary.reset();
}

BreakPoint* BreakPoints::GetBreakPoint(u32 address)
{
  if (m_temporary && m_temporary->address == address)
    return &*m_temporary;
  const auto it = std::ranges::find(m_breakpoints, address, &BreakPoint::address);
  // The pointer leads into the vector, so adding or removing breakpoints can invalidate it.
  return it == m_breakpoints.end() ? nullptr : &*it;
}
}  // namespace PowerPC
