#include "Core/PowerPC/MemoryBreakPoints.h"

namespace PowerPC
{
MemoryBreakPoints::MemoryBreakPoints(Core::System& system) : m_system(system) {}

MemoryBreakPoints::~MemoryBreakPoints() = default;
}  // namespace PowerPC
