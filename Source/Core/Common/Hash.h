#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Common
{
u32 ComputeAdler32(const u8* data, std::size_t size);
u32 HashRotateXor(const u8* data, std::size_t size);

/// 0 samples: every 8-byte word; else about `samples` words spread over the data. The last bytes
/// always count. Equal data gives equal values within one run; don't store them.
u64 SampledHash64(const u8* data, std::size_t size, u32 samples = 0);
}  // namespace Common
