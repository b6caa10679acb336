#include "Common/Hash.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include <zlib.h>

#include "Common/Hash_AVX2.h"

namespace Common
{
u32 ComputeAdler32(const u8* data, std::size_t size)
{
  // Without data zlib returns the start value whatever the first argument is.
  return u32(adler32_z(1, data, size));
}

u32 HashRotateXor(const u8* data, std::size_t size)
{
  u32 hash = 0;
  for (std::size_t i = 0; i < size; ++i)
    hash = std::rotl(hash ^ data[i], 3);
  return hash;
}

namespace
{
/// A word is spread before it meets the hash, so that no change of the next word makes up for a
/// change of this one but by chance.
u64 Mix(u64 hash, u64 word)
{
  return std::rotl(hash + word * 0x9E3779B97F4A7C15, 31) * 0xD6E8FEB86659FD93;
}
}  // namespace

u64 SampledHash64(const u8* data, std::size_t size, u32 samples)
{
  // More than twice as fast as what follows, but not for a few bytes, nor without AVX2.
  if (samples == 0 && size >= 256 && __builtin_cpu_supports("avx2"))
    return XXH3ByAVX2(data, size);

  const std::size_t words = size / 8;
  const std::size_t step = samples == 0 ? 1 : std::max<std::size_t>(words / samples, 1);
  const auto word = [data](std::size_t index)
  {
    u64 value;
    std::memcpy(&value, data + index * 8, 8);
    return value;
  };

  // Four lanes keep the processor's multiplier busy.
  std::array<u64, 4> lanes{1, 2, 3, 4};
  std::size_t i = 0;
  for (; i + 3 * step < words; i += 4 * step)
  {
    for (std::size_t lane = 0; lane < 4; ++lane)
      lanes[lane] = Mix(lanes[lane], word(i + lane * step));
  }
  for (; i < words; i += step)
    lanes[0] = Mix(lanes[0], word(i));

  u64 tail = 0;
  if (size % 8 != 0)
    std::memcpy(&tail, data + words * 8, size % 8);

  u64 hash = Mix(size, tail);
  for (const u64 lane : lanes)
    hash = Mix(hash, lane);
  return hash ^ hash >> 32;
}
}  // namespace Common
