/*
 * Builds at compile time the gain of each speaker for a grid of sound positions, in 5.1 and in
 * 7.1. Row stretches three gains from left to right, Grid stretches three such rows from rear to
 * front, and SurroundMaps finds a setup's lists by its speaker mask. Those lists run in parallel,
 * entry i standing for the same speaker in each, so an entry must be moved in all of them
 * together.
 */
#include "AudioCommon/SurroundMaps.h"

namespace AudioCommon
{
namespace
{
using GainRow = std::array<float, 21>;

/// The gain of two neighbouring speakers for a sound half-way between them.
constexpr float HALF = 0.70711f;

// At 10 tenths it returns `to` itself, which the sum could miss by a rounding error. Between(1,
// 0.70711, 5) is 0.853555.
constexpr float Between(float from, float to, std::size_t tenths)
{
  return tenths == 10 ? to : from + (to - from) * float(tenths) / 10;
}

/// The gains at the left, in the middle and at the right; straight lines between them.
constexpr GainRow Row(float left, float middle, float right)
{
  GainRow row{};
  for (std::size_t c = 0; c <= 10; ++c)
  {
    row[c] = Between(left, middle, c);
    // Column 10 is written by both lines, each time with exactly `middle`.
    row[c + 10] = Between(middle, right, c);
  }
  return row;
}

constexpr GainGrid Grid(const GainRow& rear, const GainRow& side, const GainRow& front)
{
  GainGrid grid{};
  for (std::size_t r = 0; r <= 10; ++r)
  {
    for (std::size_t c = 0; c <= 20; ++c)
    {
      grid[r][c] = Between(rear[c], side[c], r);
      grid[r + 10][c] = Between(side[c], front[c], r);
    }
  }
  return grid;
}

constexpr GainRow SILENT{};
constexpr GainRow LEFT = Row(1, 0, 0);
constexpr GainRow CENTRE = Row(0, 1, 0);
constexpr GainRow RIGHT = Row(0, 0, 1);

// Measured rows of the front left speaker in 5.1. Everything else is interpolated from the gains at
// the speakers, half-way between them and in the middle of the room.
constexpr GainRow FRONT_LEFT_FRONT = {1.0f,     0.94446f, 0.8823f,  0.80914f, 0.72626f,
                                      0.63102f, 0.52519f, 0.40402f, 0.27711f, 0.14046f};
// Columns without a value are zero: this row has 17 values and is silent from x = 0.7 on, the one
// above has 10 and is silent from the centre on.
constexpr GainRow FRONT_LEFT_SIDE = {0.70711f, 0.63601f,  0.56403f,  0.49301f,  0.42572f,  0.37154f,
                                     0.33227f, 0.30051f,  0.27246f,  0.24769f,  0.22385f,  0.17996f,
                                     0.13303f, 0.089089f, 0.051572f, 0.021112f, 0.0019269f};

constexpr u32 SPEAKERS_5_1[] = {0x2, 0x8, 0x20, 0x1000, 0x10000, LOW_FREQUENCY_SPEAKER};
constexpr float ANGLES_5_1[] = {-27, 0, 27, -105, 105};
constexpr float X_5_1[] = {-1, 0, 1, -1, 1};
constexpr float Y_5_1[] = {1, 1, 1, -1, -1};
// A sound at x = -1, y = 0 gets 0.70711 from the first grid and from the fourth, and their squares
// add up to 1. The empty last grid gives the low-frequency speaker a gain of 0 everywhere.
constexpr GainGrid GRIDS_5_1[] = {
    Grid(SILENT, FRONT_LEFT_SIDE, FRONT_LEFT_FRONT),
    Grid(SILENT, Row(0, 0.13384f, 0), CENTRE),
    Grid(SILENT, Row(0, 0.22386f, HALF), RIGHT),
    Grid(Row(1, HALF, 0), Row(HALF, 0.3185f, 0), SILENT),
    Grid(Row(0, HALF, 1), Row(0, 0.31849f, HALF), SILENT),
    {},
};

constexpr u32 SPEAKERS_7_1[] = {0x2,   0x8,    0x20,    0x100,
                                0x200, 0x1000, 0x10000, LOW_FREQUENCY_SPEAKER};
constexpr float ANGLES_7_1[] = {-27, 0, 27, -95, 95, -142, 142};
constexpr float X_7_1[] = {-1, 0, 1, -1, 1, -1, 1};
constexpr float Y_7_1[] = {1, 1, 1, 0, 0, -1, -1};
// Here the side speakers take over at y = 0: at x = -1 the fourth grid gives 1 and the others 0.
constexpr GainGrid GRIDS_7_1[] = {
    Grid(SILENT, Row(0, 0.13114f, 0), LEFT),
    Grid(SILENT, Row(0, 0.13384f, 0), CENTRE),
    Grid(SILENT, Row(0, 0.13114f, 0), RIGHT),
    Grid(SILENT, Row(1, 0.1311f, 0), SILENT),
    Grid(SILENT, Row(0, 0.13113f, 1), SILENT),
    Grid(Row(1, HALF, 0), Row(0, 0.22579f, 0), SILENT),
    Grid(Row(0, HALF, 1), Row(0, 0.22577f, 0), SILENT),
    {},
};

constexpr Common::ConstantMap<u32, SpeakerMap>::Row MAPS[] = {
    {SETUP_5_1, {ANGLES_5_1, X_5_1, Y_5_1, SPEAKERS_5_1, GRIDS_5_1}},
    {SETUP_7_1, {ANGLES_7_1, X_7_1, Y_7_1, SPEAKERS_7_1, GRIDS_7_1}},
};
}  // namespace

constinit const Common::ConstantMap<u32, SpeakerMap> SurroundMaps{MAPS};
}  // namespace AudioCommon
