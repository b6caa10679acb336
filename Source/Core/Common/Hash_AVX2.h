#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Common
{
/// `XXH3_64bits`, for a processor with AVX2.
u64 XXH3ByAVX2(const u8* data, std::size_t size);
}  // namespace Common
