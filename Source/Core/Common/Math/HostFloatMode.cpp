#include "Common/Math/HostFloatMode.h"

#include <xmmintrin.h>
#include <array>

namespace Common
{
void SetHostFloatMode(int rounding_mode, bool non_ieee)
{
  // The host numbers the modes nearest, down, up, toward zero.
  constexpr std::array<u32, 4> MXCSR{0x1F80, 0x7F80, 0x5F80, 0x3F80};
  constexpr u32 FLUSH_TO_ZERO = 0x8000;
  _mm_setcsr(MXCSR[rounding_mode & 3] | (non_ieee ? FLUSH_TO_ZERO : 0));
}

ScopedDefaultFloatMode::ScopedDefaultFloatMode() : m_saved(_mm_getcsr())
{
  _mm_setcsr(DEFAULT_MXCSR);
}

ScopedDefaultFloatMode::~ScopedDefaultFloatMode()
{
  _mm_setcsr(m_saved);
}
}  // namespace Common
