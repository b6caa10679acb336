#pragma once

#include <array>
#include <span>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace AudioCommon
{
enum SpeakerSetup : u32
{
  SETUP_5_1 = 0x8001102A,
  SETUP_7_1 = 0x8001132A,
};
constexpr u32 LOW_FREQUENCY_SPEAKER = 0x80000000;

/// One speaker's gain by the position of the sound. Row r stands for y = -1 + r/10 (0 rear, 20
/// front), column c for x = -1 + c/10 (0 left, 20 right).
using GainGrid = std::array<std::array<float, 21>, 21>;

/// Where the speakers of a setup stand. The low-frequency speaker is the last of `speakers` and
/// `grids` and has no place in the other lists.
struct SpeakerMap
{
  std::span<const float> angles;  // degrees, 0 in front, to the right positive
  std::span<const float> x;       // -1 left, 0 centre, 1 right
  std::span<const float> y;       // -1 rear, 0 side, 1 front
  std::span<const u32> speakers;  // one bit each
  std::span<const GainGrid> grids;
};

/// By the mask of all speaker bits.
extern const Common::ConstantMap<u32, SpeakerMap> SurroundMaps;
}  // namespace AudioCommon
