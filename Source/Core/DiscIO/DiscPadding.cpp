/*
 * Expands a seed of 17 words into a state of 521, hands that out byte by byte and stirs it again
 * whenever it is used up.
 */
#include "DiscIO/DiscPadding.h"

#include "Common/Swap.h"

namespace DiscIO
{
DiscPadding::DiscPadding(std::span<const u8, SEED_SIZE> seed, u64 disc_offset)
{
  for (u32 i = 0; i < 17; ++i)
    m_words[i] = Common::ReadBigEndian<u32>(&seed[i * sizeof(u32)]);
  for (u32 i = 17; i < m_words.size(); ++i)
    m_words[i] = (m_words[i - 17] << 23) ^ (m_words[i - 16] >> 9) ^ m_words[i - 1];
  for (int round = 0; round < 4; ++round)
    Advance();

  // The state holds 2084 bytes, so an offset of 5000 advances twice and starts at byte 832.
  u64 skip = disc_offset % 0x8000;
  for (; skip >= sizeof(m_words); skip -= sizeof(m_words))
    Advance();
  m_position = u32(skip);
}

void DiscPadding::Read(std::span<u8> out)
{
  static constexpr u8 SHIFTS[4] = {24, 18, 8, 0};
  for (u8& byte : out)
  {
    if (m_position == sizeof(m_words))
    {
      Advance();
      m_position = 0;
    }
    // The second byte is taken from bits 18 to 25, not 16 to 23.
    byte = u8(m_words[m_position / 4] >> SHIFTS[m_position % 4]);
    ++m_position;
  }
}

void DiscPadding::Advance()
{
  // This works in place: from index 32 on, it mixes in words already changed in this pass.
  for (u32 i = 0; i < m_words.size(); ++i)
    m_words[i] ^= m_words[i < 32 ? i + m_words.size() - 32 : i - 32];
}
}  // namespace DiscIO
