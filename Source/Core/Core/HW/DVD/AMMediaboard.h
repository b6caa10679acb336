#pragma once

#include <array>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

/// The arcade media board, which answers in place of a disc drive.
namespace AMMediaboard
{
/// Guest addresses that the board maps onto a host buffer.
struct MediaBoardRange
{
  /// A range larger than its buffer is shortened to it, with a warning.
  MediaBoardRange(u32 start, u32 size, u8* buffer, u64 buffer_size);

  u32 start;
  u32 end;  // exclusive
  u8* buffer;
  u64 buffer_size;
};

extern const std::array<MediaBoardRange, 12> MediaBoardRanges;

/// Two characters as the board stores them, the first in the low byte.
constexpr u16 GameCode(const char (&text)[3])
{
  return u16(u8(text[0]) | u8(text[1]) << 8);
}

extern const Common::ConstantMap<u16, u8> MediaBoardGameCodes;
}  // namespace AMMediaboard
