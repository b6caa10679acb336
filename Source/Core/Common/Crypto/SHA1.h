#pragma once

#include <array>
#include <span>

#include "Common/Types.h"

namespace Common
{
using SHA1Digest = std::array<u8, 20>;

/// The checksum of old formats; it guards against damage, not against intent.
SHA1Digest ComputeSHA1(std::span<const u8> data);
}  // namespace Common
