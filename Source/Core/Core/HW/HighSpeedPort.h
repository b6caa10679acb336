/*
 * Owns at most one device, deleted through its virtual destructor.
 */
#pragma once

#include <memory>

namespace HW
{
class HighSpeedPortDevice
{
public:
  virtual ~HighSpeedPortDevice() = default;
};

class HighSpeedPortUnit
{
private:
  std::unique_ptr<HighSpeedPortDevice> m_device;
};
}  // namespace HW
