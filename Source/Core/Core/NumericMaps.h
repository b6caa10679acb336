/*
 * Holds constant tables of key and value rows, with a map over each of them. The rows stand in
 * ascending order of their keys.
 */
#pragma once

#include <compare>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

/// Small conversions between numbers, each named after what it maps.
namespace NumericMaps
{
struct BytePair
{
  u8 first;
  u8 second;

  // Compares `first` and then `second`, so {0, 4} comes before {1, 2}. The default also supplies
  // `==`, for lookups by pair.
  friend constexpr auto operator<=>(const BytePair&, const BytePair&) = default;
};

inline constexpr Common::ConstantMap<double, u8>::Row LEVEL_ROWS[] = {
    {-0.4375, 4}, {-0.097656, 10}, {0.0, 15}, {0.203125, 18}, {0.578125, 23}, {1.0, 31},
};
/// A level to a step of five bits.
inline constexpr Common::ConstantMap<double, u8> StepOfLevel{LEVEL_ROWS};

inline constexpr Common::ConstantMap<BytePair, u64>::Row BYTE_PAIR_ROWS[] = {
    {{0, 0}, 16},  {{0, 1}, 20}, {{0, 4}, 30}, {{1, 2}, 256},
    {{1, 3}, 512}, {{1, 4}, 60}, {{3, 5}, 0},  {{3, 6}, 0},
};
inline constexpr Common::ConstantMap<BytePair, u64> ValueOfBytePair{BYTE_PAIR_ROWS};

// The keys have gaps: 1, 9 and 10 have no row, while 8 gives 'D'.
inline constexpr Common::ConstantMap<u32, u32>::Row CHARACTER_ROWS[] = {
    {0, '3'}, {2, '4'}, {3, '5'}, {4, '6'}, {5, '7'}, {6, '8'}, {7, 'C'}, {8, 'D'}, {11, 'F'},
};
inline constexpr Common::ConstantMap<u32, u32> CharacterOfCode{CHARACTER_ROWS};
}  // namespace NumericMaps
