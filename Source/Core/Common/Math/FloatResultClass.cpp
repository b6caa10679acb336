#include "Common/Math/FloatResultClass.h"

#include <bit>
#include <cmath>

namespace Common
{
namespace
{
/// The guest's class of a value: sign, "unnormalised", less, greater, equal and "not a number".
template <typename Float, typename Bits>
u32 ComputeFprf(Float value)
{
  const bool negative = std::bit_cast<Bits>(value) >> (sizeof(Bits) * 8 - 1) != 0;
  switch (std::fpclassify(value))
  {
    case FP_NAN:
      return 0x11;
    case FP_INFINITE:
      return negative ? 0x09 : 0x05;
    case FP_ZERO:
      return negative ? 0x12 : 0x02;
    case FP_SUBNORMAL:
      return negative ? 0x18 : 0x14;
    default:
      return negative ? 0x08 : 0x04;
  }
}
}  // namespace

u32 ComputeFprfOfDouble(double value)
{
  return ComputeFprf<double, u64>(value);
}

u32 ComputeFprfOfFloat(float value)
{
  return ComputeFprf<float, u32>(value);
}
}  // namespace Common
