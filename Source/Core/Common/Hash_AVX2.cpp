#include "Common/Hash_AVX2.h"

// The library as compiled by Debian knows SSE2 only. All that this makes is local to this file, so
// no other gets code that its processor may lack.
#define XXH_INLINE_ALL
#define XXH_VECTOR XXH_AVX2
#include <xxhash.h>

u64 Common::XXH3ByAVX2(const u8* data, std::size_t size)
{
  return XXH3_64bits(data, size);
}
