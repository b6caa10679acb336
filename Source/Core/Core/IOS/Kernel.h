#pragma once

namespace IOS::HLE
{
/// The Wii's system software. Its destructor removes its events from the machine's event timing.
class Kernel
{
public:
  virtual ~Kernel() = default;
};
}  // namespace IOS::HLE
