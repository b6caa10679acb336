#pragma once

#include <array>
#include <span>

#include "Common/Types.h"

namespace DiscIO
{
/// The noise with which discs were filled up where no file lies. It follows from a short seed.
class DiscPadding
{
public:
  static constexpr u32 SEED_SIZE = 17 * sizeof(u32);

  /// `disc_offset` is where the noise begins; the series starts anew at each 32 KiB of the disc.
  DiscPadding(std::span<const u8, SEED_SIZE> seed, u64 disc_offset);
  void Read(std::span<u8> out);

private:
  void Advance();

  std::array<u32, 521> m_words;
  u32 m_position = 0;  // in bytes
};
}  // namespace DiscIO
