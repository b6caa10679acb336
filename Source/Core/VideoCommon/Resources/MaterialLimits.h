#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace VideoCommon
{
/// The texture units that a material's samplers get, one after the other.
struct SamplerUnits
{
  u32 first;
  u32 count;
};

/// In a draw they follow the eight of the emulated GPU. A pass has only eight, and its source in
/// the first.
constexpr SamplerUnits GetSamplerUnits(bool for_a_draw)
{
  return for_a_draw ? SamplerUnits{8, 8} : SamplerUnits{1, 7};
}

/// Each takes a slot, and 16 KiB is all that every host promises for a uniform block.
constexpr std::size_t MAX_PROPERTIES = 1000;
constexpr std::size_t PROPERTY_SLOT_SIZE = 16;

/// A material and those that follow it.
constexpr std::size_t MAX_CHAIN_LENGTH = 16;
}  // namespace VideoCommon
