/*
 * Checks the hash functions with fixed inputs, with a flip of each single bit, and with changes in
 * the bytes behind the last full 8-byte word.
 */
#include <set>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Hash.h"

using namespace Common;

TEST(Hash, GivesPublishedAndHandMadeValues)
{
  const std::string_view text = "Wikipedia";
  EXPECT_EQ(ComputeAdler32(reinterpret_cast<const u8*>(text.data()), text.size()), 0x11E60398u);
  // Adler-32 begins with 1, and with no bytes the null pointer is not read.
  EXPECT_EQ(ComputeAdler32(nullptr, 0), 1u);
  const u8 bytes[]{0x80, 0x01, 0xFF};
  // 0x80 -> 0x400; 0x401 -> 0x2008; 0x20F7 -> 0x107B8
  EXPECT_EQ(HashRotateXor(bytes, 3), 0x107B8u);
}

TEST(Hash, SeesEveryBitThatItIsAskedToSee)
{
  // All lanes, words behind the last full turn of them, and a tail; then what XXH3 hashes.
  for (const std::size_t size : {8 * 11 + 7, 2000 + 7})
  {
    std::vector<u8> data(size, 0x5A);
    std::set<u64> hashes{SampledHash64(data.data(), size)};
    // Each flip is undone before the next, so the set reaches its full size only if all hashes
    // differ: 95 bytes give 760 flips and 761 hashes.
    for (std::size_t bit = 0; bit < size * 8; ++bit)
    {
      data[bit / 8] ^= 1 << bit % 8;
      hashes.insert(SampledHash64(data.data(), size));
      data[bit / 8] ^= 1 << bit % 8;
    }
    EXPECT_EQ(hashes.size(), size * 8 + 1);
  }
}

TEST(Hash, AlwaysCountsTheLastBytesOfSampledData)
{
  for (std::size_t size = 1; size < 400; ++size)
  {
    std::vector<u8> data(size, 1);
    for (const u32 samples : {1u, 3u, 8u, 1000u})
    {
      const u64 hash = SampledHash64(data.data(), size, samples);
      // Starts behind the last full word: 13 bytes flip bytes 8 to 12, and 16 bytes leave nothing
      // to flip.
      for (std::size_t at = size / 8 * 8; at < size; ++at)
      {
        data[at] ^= 0x80;
        EXPECT_NE(SampledHash64(data.data(), size, samples), hash) << size << " " << samples;
        data[at] ^= 0x80;
      }
    }
  }
}
