#pragma once

#include "Core/PowerPC/Instruction.h"
#include "Core/PowerPC/RecompilerMasks.h"

// What the floating-point emitters share.

constexpr bool IsPaired(PowerPC::Instruction inst)
{
  return inst.OPCD == 4;
}

/// Such an instruction writes both halves of its register; any other leaves ps1 as it is.
constexpr bool HasSingleResult(PowerPC::Instruction inst)
{
  return IsPaired(inst) || inst.OPCD == 59;
}

inline const PowerPC::RecompilerMasks::Constant128& SignMask(bool both_lanes)
{
  static constexpr PowerPC::RecompilerMasks::Constant128 LOW_SIGN{0x8000000000000000, 0};
  return both_lanes ? PowerPC::RecompilerMasks::SIGNS : LOW_SIGN;
}
