/*
 * Lists which guest address ranges of the media board are backed by which host buffers, and maps
 * two-character game codes to small numbers. The buffers are static, so the pointers in the ranges
 * stay valid for the whole run. Each range is checked against its buffer's size when it is
 * constructed.
 */
#include "Core/HW/DVD/AMMediaboard.h"

#include "Common/Log.h"

namespace AMMediaboard
{
namespace
{
// The board's buffers. Those in one structure lie directly behind each other.
u8 s_block_300[0x300];
// Members are byte arrays, so no padding separates them.
struct
{
  u8 block_4ffe00[0x4FFE00];
  u8 block_80000[0x80000];
} s_large;
struct
{
  u8 block_1000[0x1000];
  u8 block_8500[0x8500];
} s_small;

// Deduces the buffer's size from the array type, so a row in the table below can't state a wrong
// one.
template <std::size_t N>
MediaBoardRange Range(u32 start, u32 size, u8 (&buffer)[N])
{
  return {start, size, buffer, N};
}

// The rows ascend by key. The second character is the high byte, so they are sorted by it first:
// "JE" is 0x454A and comes before "XF", 0x4658.
constexpr Common::ConstantMap<u16, u8>::Row GAME_CODES[] = {
    {GameCode("00"), 10}, {GameCode("21"), 5}, {GameCode("JE"), 5}, {GameCode("LE"), 5},
    {GameCode("YE"), 5},  {GameCode("XF"), 9}, {GameCode("GG"), 1}, {GameCode("XG"), 8},
    {GameCode("AH"), 2},  {GameCode("JH"), 6}, {GameCode("NH"), 6}, {GameCode("ZH"), 6},
    {GameCode("AJ"), 6},  {GameCode("JJ"), 6}, {GameCode("NJ"), 9}, {GameCode("PK"), 3},
    {GameCode("ZK"), 3},  {GameCode("JL"), 7}, {GameCode("KL"), 7}, {GameCode("LL"), 7},
    {GameCode("JN"), 4},  {GameCode("LN"), 4}, {GameCode("BS"), 5},
};
}  // namespace

MediaBoardRange::MediaBoardRange(u32 start_, u32 size, u8* buffer_, u64 buffer_size_)
    : start(start_), end(start_ + size), buffer(buffer_), buffer_size(buffer_size_)
{
  if (size > buffer_size)
  {
    Common::LogWarning(
        LogType::MediaBoard,
        "Invalid MediaBoardRange: start=0x{:08x}, size=0x{:06x}, buffer_size=0x{:06x}", start, size,
        buffer_size);
    // The range at 0x89180000 asks for 0xC0000 bytes of a buffer of 0x80000, so its end becomes
    // 0x89200000 instead of 0x89240000.
    end = start + u32(buffer_size);
  }
}

// Several rows name the same buffer and each starts at its first byte: the first three all share
// s_block_300. The type has no default constructor, so the count in the array's type must match
// the number of rows.
const std::array<MediaBoardRange, 12> MediaBoardRanges = {
    Range(0x1F900000, 0x40, s_block_300),
    Range(0x84000000, 0x60, s_block_300),
    Range(0x89000000, 0x220, s_block_300),
    Range(0x1F800200, 0x1040, s_large.block_4ffe00),
    Range(0x89040200, 0x40000, s_large.block_4ffe00),
    Range(0x1FA00000, 0x10000, s_large.block_80000),
    Range(0x1FD00000, 0x10000, s_large.block_80000),
    Range(0x89100000, 0x50000, s_large.block_80000),
    Range(0x89180000, 0xC0000, s_large.block_80000),
    Range(0x1FB00000, 0x10000, s_large.block_80000),
    Range(0x1EFF8000, 0x8000, s_small.block_8500),
    Range(0x89010000, 0x1000, s_small.block_1000),
};

constinit const Common::ConstantMap<u16, u8> MediaBoardGameCodes{GAME_CODES};
}  // namespace AMMediaboard
