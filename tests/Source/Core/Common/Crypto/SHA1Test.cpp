/*
 * Checks SHA-1 against a known digest, for the data as a whole and for pieces around the block
 * size of 64 bytes.
 */
#include <gtest/gtest.h>

#include "Common/Crypto/SHA1.h"

using namespace Common;

TEST(SHA1, GivesTheSameWhateverThePieces)
{
  const std::vector<u8> data(1'000'000, 'a');
  // The published test vector for a million times "a".
  const SHA1Digest expected{0x34, 0xAA, 0x97, 0x3C, 0xD4, 0xC4, 0xDA, 0xA4, 0xF6, 0x1E,
                            0xEB, 0x2B, 0xDB, 0xAD, 0x27, 0x31, 0x65, 0x34, 0x01, 0x6F};
  EXPECT_EQ(ComputeSHA1(data), expected);

  SHA1Hasher hasher;
  for (const std::size_t piece : {1, 63, 64, 65, 4096})
  {
    for (std::span<const u8> rest = data; !rest.empty();)
    {
      const std::size_t size = std::min(piece, rest.size());
      hasher.Update(rest.first(size));
      rest = rest.subspan(size);
    }
    // The same hasher goes on to the next piece size, so Finish must also leave it ready for a new
    // message.
    EXPECT_EQ(hasher.Finish(), expected) << "pieces of " << piece;
  }
}
