/*
 * Replaces the five FPRF bits of the FPSCR with a result's class.
 */
#include "Core/PowerPC/PowerPCState.h"

#include "Common/Math/FloatResultClass.h"

namespace PowerPC
{
static u32 ReplaceFprf(u32 fpscr, u32 result_class)
{
  // The class isn't masked, so it must stay below 0x20; 0x11 becomes 0x11000.
  return (fpscr & ~0x1F000u) | result_class << 12;
}

u32 PowerPCState::SetFprfFromDouble(double value)
{
  return fpscr = ReplaceFprf(fpscr, Common::ComputeFprfOfDouble(value));
}

u32 PowerPCState::SetFprfFromSingle(float value)
{
  return fpscr = ReplaceFprf(fpscr, Common::ComputeFprfOfFloat(value));
}
}  // namespace PowerPC
