#pragma once

#include <array>
#include <memory>

namespace Core
{
class System;
}

namespace HW
{
/// A device in one of the slots of an expansion channel.
class ExpansionDevice
{
public:
  virtual ~ExpansionDevice() = default;
};

struct ExpansionChannel
{
  std::array<std::unique_ptr<ExpansionDevice>, 3> devices;
};

class ExpansionInterfaceUnit
{
public:
  explicit ExpansionInterfaceUnit(Core::System& system) : m_system(system) {}

private:
  std::array<std::unique_ptr<ExpansionChannel>, 3> m_channels;
  Core::System& m_system;
};
}  // namespace HW
