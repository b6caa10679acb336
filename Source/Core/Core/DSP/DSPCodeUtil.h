#pragma once

#include <span>

#include "Common/Types.h"

namespace DSP::DSPCodeUtil
{
/// Writes the big-endian code and its listing into the user's folder for DSP dumps, under names
/// made of the checksum.
bool DumpMicrocode(std::span<const u8> code, u32 crc);
}  // namespace DSP::DSPCodeUtil
