/*
 * Keeps a reference to the system, which must outlive the unit.
 */
#pragma once

namespace Core
{
class System;
}

namespace HW
{
class DVDInterfaceUnit
{
public:
  explicit DVDInterfaceUnit(Core::System& system) : m_system(system) {}

private:
  Core::System& m_system;
};
}  // namespace HW
