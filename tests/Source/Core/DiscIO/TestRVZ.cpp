/*
 * Builds an RVZ image from a disc in memory. The constructor leaves 0x124 zero bytes for the head
 * and the disc record, appends the chunks behind them while it gathers a 12-byte entry for each,
 * then appends the area and group tables. The front is filled in last, because it needs the places
 * and sizes of what lies behind it. Seal then hashes the finished front.
 */
#include "Source/Core/DiscIO/TestRVZ.h"

#include <zstd.h>

#include <algorithm>
#include <cstring>

#include "Common/Crypto/SHA1.h"
#include "Common/Swap.h"

namespace
{
void Append(Bytes* bytes, const auto& more)
{
  bytes->insert(bytes->end(), more.begin(), more.end());
}

void Append32(Bytes* bytes, u32 value)
{
  bytes->resize(bytes->size() + 4);
  Common::WriteBigEndian<u32>(bytes->data() + bytes->size() - 4, value);
}

void Append64(Bytes* bytes, u64 value)
{
  Append32(bytes, u32(value >> 32));
  Append32(bytes, u32(value));
}

Bytes Compress(const Bytes& data, bool compressed)
{
  if (!compressed)
    return data;
  Bytes out(ZSTD_compressBound(data.size()));
  ZSTD_CCtx* const context = ZSTD_createCCtx();
  ZSTD_CCtx_setParameter(context, ZSTD_c_checksumFlag, 1);
  // The buffer starts at zstd's upper bound and shrinks to the size that was written.
  out.resize(ZSTD_compress2(context, out.data(), out.size(), data.data(), data.size()));
  ZSTD_freeCCtx(context);
  return out;
}

/// The chunk at `start` of the disc as a row of records.
Bytes Pack(const Bytes& disc, u32 start, u32 end, const std::vector<TestRVZ::PaddingSeed>& seeds)
{
  Bytes records;
  const auto add_data = [&](u32 to)
  {
    if (start == to)
      return;
    Append32(&records, to - start);
    records.insert(records.end(), disc.begin() + start, disc.begin() + to);
  };
  // Seeds must be in ascending order and end within their chunk, since `start` moves past each
  // one. With a seed of 0x40 bytes at 0x100, a first chunk of 0x8000 becomes 0x100 plain bytes,
  // the seed, and 0x7EC0 plain bytes.
  for (const TestRVZ::PaddingSeed& seed : seeds)
  {
    if (seed.offset < start || seed.offset >= end)
      continue;
    add_data(seed.offset);
    // The top bit tells a seed record from a plain one.
    Append32(&records, seed.size | 0x80000000);
    Append(&records, seed.seed);
    start = seed.offset + seed.size;
  }
  add_data(end);
  return records;
}
}  // namespace

TestRVZ::TestRVZ(const Bytes& disc, bool compressed, u32 chunk_size,
                 const std::vector<PaddingSeed>& seeds)
    : image(DISC_RECORD + 0xDC)
{
  Bytes groups;
  u32 group_count = 0;
  for (u32 start = 0; start < disc.size(); start += chunk_size, ++group_count)
  {
    const u32 end = u32(std::min<std::size_t>(start + chunk_size, disc.size()));
    Bytes chunk(disc.begin() + start, disc.begin() + end);
    if (std::ranges::all_of(chunk, [](u8 byte) { return byte == 0; }))
    {
      // A chunk of zeros has an entry of zeros and no stored bytes, but still counts as a group.
      groups.resize(groups.size() + 12);
      continue;
    }
    // Every other chunk is a row of records; every third is stored as it is.
    const bool packed = group_count % 2 == 0;
    // In a compressed image, chunks 0 and 4 are packed and compressed, 1 and 3 only compressed, 2
    // only packed, and 5 neither.
    const bool chunk_compressed = compressed && group_count % 3 != 2;
    if (packed)
      chunk = Pack(disc, start, end, seeds);
    const Bytes stored = Compress(chunk, chunk_compressed);
    // The entry holds the place divided by 4, so 0x125 is first rounded up to 0x128 and then
    // stored as 0x4A.
    image.resize((image.size() + 3) & ~std::size_t(3));
    Append32(&groups, u32(image.size() / 4));
    Append32(&groups, u32(stored.size()) | u32(chunk_compressed) << 31);
    Append32(&groups, packed ? u32(chunk.size()) : 0);
    Append(&image, stored);
  }

  Bytes area;
  Append64(&area, 0x80);
  Append64(&area, disc.size() - 0x80);
  Append32(&area, 0);
  Append32(&area, group_count);

  const u64 area_offset = image.size();
  const Bytes stored_area = Compress(area, compressed);
  Append(&image, stored_area);
  const u64 groups_offset = image.size();
  const Bytes stored_groups = Compress(groups, compressed);
  Append(&image, stored_groups);

  Bytes record;
  Append32(&record, 1);
  Append32(&record, compressed ? 5 : 0);
  Append32(&record, 5);
  Append32(&record, chunk_size);
  record.insert(record.end(), disc.begin(), disc.begin() + 0x80);
  record.resize(0xB4);  // no partitions
  Append32(&record, 1);
  Append64(&record, area_offset);
  Append32(&record, u32(stored_area.size()));
  Append32(&record, group_count);
  Append64(&record, groups_offset);
  Append32(&record, u32(stored_groups.size()));
  std::ranges::copy(record, &image[DISC_RECORD]);

  Bytes head;
  Append(&head, std::string_view("RVZ\x01"));
  Append32(&head, 0x01000000);
  Append32(&head, 0x00030000);
  Append32(&head, 0xDC);
  head.resize(0x24);
  Append64(&head, disc.size());
  Append64(&head, image.size());
  std::ranges::copy(head, image.data());
  Seal();
}

void TestRVZ::Seal()
{
  // This hash lies within the 0x34 bytes that the next one covers, so it has to be written first.
  std::ranges::copy(Common::ComputeSHA1({&image[DISC_RECORD], 0xDC}), &image[0x10]);
  std::ranges::copy(Common::ComputeSHA1({&image[0], 0x34}), &image[0x34]);
}
