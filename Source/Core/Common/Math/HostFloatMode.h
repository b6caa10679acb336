#pragma once

#include "Common/Types.h"

namespace Common
{
/// The host thread's rounding: 0 nearest, 1 toward zero, 2 up, 3 down, as the guest numbers them.
/// `non_ieee` flushes denormal results to zero.
void SetHostFloatMode(int rounding_mode, bool non_ieee);

constexpr u32 DEFAULT_MXCSR = 0x1F80;
/// Gives the host's default mode to a block of host work on the CPU thread, and then the guest's
/// back.
class ScopedDefaultFloatMode
{
public:
  ScopedDefaultFloatMode();
  ~ScopedDefaultFloatMode();

private:
  u32 m_saved;
};
}  // namespace Common
