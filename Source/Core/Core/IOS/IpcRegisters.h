#pragma once

namespace Core
{
class System;
}

namespace IOS
{
/// The registers through which the Wii's two processors talk.
class IpcRegisters
{
public:
  explicit IpcRegisters(Core::System& system) : m_system(system) {}

private:
  Core::System& m_system;
};
}  // namespace IOS
