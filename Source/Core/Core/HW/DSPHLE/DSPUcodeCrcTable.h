#pragma once

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace DSP::HLE
{
/// Flag words of the known audio microcodes, by the CRC-32 of their code.
extern const Common::ConstantMap<u32, u32> DSPUcodeCrcTable;
}  // namespace DSP::HLE
