#include "DiscIO/WIABlob.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "Common/Crypto/SHA1.h"
#include "Common/DirectIOFile.h"
#include "Common/Swap.h"
#include "DiscIO/Decompressor.h"
#include "DiscIO/DiscPadding.h"

namespace DiscIO
{
namespace
{
constexpr u32 FILE_HEAD_SIZE = 0x48;
constexpr u32 HASHED_HEAD_SIZE = 0x34;
constexpr u32 DISC_RECORD_SIZE = 0xDC;
constexpr u32 DISC_HEAD_SIZE = 0x80;
constexpr u32 READABLE_VERSION = 0x01000000;
constexpr u32 GAMECUBE_DISC = 1;
constexpr u32 RAW_AREA_SIZE = 24;
constexpr u32 AREA_ALIGNMENT = 0x8000;
constexpr u32 MIN_CHUNK_SIZE = 0x8000;
constexpr u32 MAX_CHUNK_SIZE = 128 << 20;
constexpr u32 MAX_AREAS = 256;
constexpr u32 FLAG = 0x80000000;
// Small chunks are kept for a while, since a file may end where the next one begins.
constexpr u64 CACHE_SIZE = 4 << 20;

/// A part of the disc that is stored as a row of chunks.
struct RawArea
{
  u64 offset;
  u64 size;
  u32 first_group;
  u32 group_count;
};

/// Where a chunk is stored.
struct Group
{
  u64 offset;
  u32 size;  // 0: nothing but zeros
  bool compressed;
  bool packed;  // padding is stored as its seed
};

struct Chunk
{
  u64 disc_offset = 0;
  std::vector<u8> data;
};

/// Takes the padding that a chunk holds as seeds and writes it out.
bool Unpack(Decompressor* packed, u64 disc_offset, std::span<u8> out)
{
  while (!out.empty())
  {
    std::array<u8, 4> head;
    if (!packed->Read(head))
      return false;
    const u32 record = Common::ReadBigEndian<u32>(head.data());
    const u32 size = record & ~FLAG;
    if (size == 0 || size > out.size())
      return false;

    if (record & FLAG)
    {
      std::array<u8, DiscPadding::SEED_SIZE> seed;
      if (!packed->Read(seed))
        return false;
      DiscPadding(seed, disc_offset).Read(out.first(size));
    }
    else if (!packed->Read(out.first(size)))
    {
      return false;
    }
    disc_offset += size;
    out = out.subspan(size);
  }
  return true;
}

class WIABlob final : public BlobReader
{
public:
  explicit WIABlob(FileUtil::DirectIOFile file) : m_file(std::move(file)) {}

  /// An empty text, or what is wrong with the image.
  std::string Load();

  BlobType GetBlobType() const override { return m_type; }
  u64 GetDataSize() const override { return m_disc_size; }
  u64 GetBlockSize() const override { return m_chunk_size; }

  bool Read(u64 offset, u64 size, u8* out) override;

private:
  std::string LoadTables(const u8* disc_record);
  bool ReadTable(u64 offset, u32 stored_size, std::span<u8> table);
  const Chunk* FindChunk(u64 offset);
  bool DecodeChunk(const Group& group, Chunk* chunk);

  FileUtil::DirectIOFile m_file;
  BlobType m_type = BlobType::WIA;
  u64 m_disc_size = 0;
  u32 m_chunk_size = 0;
  std::array<u8, DISC_HEAD_SIZE> m_disc_head{};
  std::vector<RawArea> m_areas;
  std::vector<Group> m_groups;
  std::unique_ptr<Decompressor> m_decompressor;
  std::unique_ptr<Decompressor> m_uncompressed;
  std::vector<Chunk> m_chunks;  // the one used last comes first
};

std::string WIABlob::Load()
{
  u8 head[FILE_HEAD_SIZE];
  if (!m_file.ReadAt(0, head, sizeof(head)))
    return "the image is cut short";
  if (!std::ranges::equal(Common::ComputeSHA1({head, HASHED_HEAD_SIZE}),
                          std::span(head).subspan(HASHED_HEAD_SIZE)))
  {
    return "the image's head is damaged";
  }
  m_type = head[0] == 'R' ? BlobType::RVZ : BlobType::WIA;
  if (Common::ReadBigEndian<u32>(head + 0x08) > READABLE_VERSION)
    return "the image was made by a newer program, in a version that can't be read";
  m_disc_size = Common::ReadBigEndian<u64>(head + 0x24);
  if (m_disc_size < DISC_HEAD_SIZE || m_disc_size > MAX_DISC_SIZE)
    return "the image has an impossible disc size";
  if (m_file.GetSize() < Common::ReadBigEndian<u64>(head + 0x2C))
    return "the image is cut short";

  const u32 record_size = Common::ReadBigEndian<u32>(head + 0x0C);
  if (record_size < DISC_RECORD_SIZE || record_size > 0x1000)
    return "the image's disc record is damaged";
  std::vector<u8> disc_record(record_size);
  if (!m_file.ReadAt(FILE_HEAD_SIZE, disc_record.data(), record_size) ||
      !std::ranges::equal(Common::ComputeSHA1(disc_record), std::span(head).subspan(0x10, 20)))
  {
    return "the image's disc record is damaged";
  }
  return LoadTables(disc_record.data());
}

std::string WIABlob::LoadTables(const u8* disc_record)
{
  const auto read32 = [&](u32 offset) { return Common::ReadBigEndian<u32>(disc_record + offset); };
  const auto read64 = [&](u32 offset) { return Common::ReadBigEndian<u64>(disc_record + offset); };

  if (read32(0x00) != GAMECUBE_DISC)
    return "the image holds no GameCube disc";
  const auto method = CompressionMethod(read32(0x04));
  const u8 property_count = disc_record[0xD4];
  if (property_count > 7 || (method == CompressionMethod::Purge && m_type == BlobType::RVZ) ||
      (method == CompressionMethod::Zstandard && m_type == BlobType::WIA))
  {
    return "the image's compression is unknown";
  }
  m_decompressor = CreateDecompressor(method, {disc_record + 0xD5, property_count});
  m_uncompressed = CreateDecompressor(CompressionMethod::None, {});
  if (!m_decompressor)
    return "the image's compression is unknown";

  m_chunk_size = read32(0x0C);
  if (m_chunk_size < MIN_CHUNK_SIZE || m_chunk_size > MAX_CHUNK_SIZE ||
      m_chunk_size % MIN_CHUNK_SIZE != 0)
  {
    return "the image has an impossible chunk size";
  }
  std::copy_n(disc_record + 0x10, DISC_HEAD_SIZE, m_disc_head.data());

  // Only the ends of an area may leave a chunk partly filled, so the disc's size bounds the groups.
  const u32 area_count = read32(0xB4);
  const u32 group_count = read32(0xC4);
  if (area_count > MAX_AREAS || group_count > m_disc_size / m_chunk_size + 1 + 2 * area_count)
    return "the image's tables are larger than its disc";

  std::vector<u8> table(area_count * RAW_AREA_SIZE);
  if (!ReadTable(read64(0xB8), read32(0xC0), table))
    return "the image's area table is damaged";
  for (const u8* entry = table.data(); m_areas.size() < area_count; entry += RAW_AREA_SIZE)
  {
    RawArea area{Common::ReadBigEndian<u64>(entry), Common::ReadBigEndian<u64>(entry + 8),
                 Common::ReadBigEndian<u32>(entry + 16), Common::ReadBigEndian<u32>(entry + 20)};
    if (area.offset > m_disc_size || area.size > m_disc_size - area.offset)
      return "the image's area table is damaged";
    // Chunks begin at whole sectors, also where the area's first bytes are stored elsewhere.
    const u64 before = area.offset % AREA_ALIGNMENT;
    area.offset -= before;
    area.size += before;
    if (area.first_group > group_count || area.group_count > group_count - area.first_group ||
        area.group_count != (area.size + m_chunk_size - 1) / m_chunk_size)
    {
      return "the image's area table is damaged";
    }
    m_areas.push_back(area);
  }

  const u32 entry_size = m_type == BlobType::RVZ ? 12 : 8;
  table.resize(group_count * entry_size);
  if (!ReadTable(read64(0xC8), read32(0xD0), table))
    return "the image's group table is damaged";
  m_groups.reserve(group_count);
  for (const u8* entry = table.data(); m_groups.size() < group_count; entry += entry_size)
  {
    Group group{u64(Common::ReadBigEndian<u32>(entry)) * 4, Common::ReadBigEndian<u32>(entry + 4),
                true, false};
    if (m_type == BlobType::RVZ)
    {
      group.compressed = (group.size & FLAG) != 0;
      group.size &= ~FLAG;
      group.packed = Common::ReadBigEndian<u32>(entry + 8) != 0;
    }
    if (group.size != 0 && group.offset + group.size > m_file.GetSize())
      return "the image is cut short";
    m_groups.push_back(group);
  }
  return {};
}

bool WIABlob::ReadTable(u64 offset, u32 stored_size, std::span<u8> table)
{
  return table.empty() ||
         (offset <= m_file.GetSize() && stored_size <= m_file.GetSize() - offset &&
          m_decompressor->Start(m_file, offset, stored_size) && m_decompressor->Read(table));
}

bool WIABlob::Read(u64 offset, u64 size, u8* out)
{
  if (offset > m_disc_size || size > m_disc_size - offset)
    return false;
  while (size != 0)
  {
    std::span<const u8> source;
    if (offset < DISC_HEAD_SIZE)
    {
      source = std::span(m_disc_head).subspan(offset);
    }
    else
    {
      const Chunk* chunk = FindChunk(offset);
      if (!chunk)
        return false;
      source = std::span(chunk->data).subspan(offset - chunk->disc_offset);
    }
    const u64 count = std::min<u64>(size, source.size());
    std::copy_n(source.data(), count, out);
    offset += count;
    out += count;
    size -= count;
  }
  return true;
}

const Chunk* WIABlob::FindChunk(u64 offset)
{
  for (auto chunk = m_chunks.begin(); chunk != m_chunks.end(); ++chunk)
  {
    if (offset >= chunk->disc_offset && offset - chunk->disc_offset < chunk->data.size())
    {
      std::rotate(m_chunks.begin(), chunk, chunk + 1);
      return &m_chunks.front();
    }
  }

  const auto area = std::ranges::find_if(
      m_areas, [&](const RawArea& candidate)
      { return offset >= candidate.offset && offset - candidate.offset < candidate.size; });
  if (area == m_areas.end())
    return nullptr;

  // The chunk that was not used for longest gives its memory.
  if (m_chunks.empty() || (m_chunks.size() + 1) * m_chunk_size <= CACHE_SIZE)
    m_chunks.emplace_back();
  std::rotate(m_chunks.begin(), m_chunks.end() - 1, m_chunks.end());
  Chunk* chunk = &m_chunks.front();

  const u32 index = u32((offset - area->offset) / m_chunk_size);
  const u64 start = u64(index) * m_chunk_size;
  chunk->disc_offset = area->offset + start;
  chunk->data.resize(std::min<u64>(m_chunk_size, area->size - start));
  if (!DecodeChunk(m_groups[area->first_group + index], chunk))
  {
    chunk->data.clear();
    return nullptr;
  }
  return chunk;
}

bool WIABlob::DecodeChunk(const Group& group, Chunk* chunk)
{
  if (group.size == 0)
  {
    std::ranges::fill(chunk->data, 0);
    return true;
  }
  Decompressor* source = group.compressed ? m_decompressor.get() : m_uncompressed.get();
  if (!source->Start(m_file, group.offset, group.size))
    return false;
  return group.packed ? Unpack(source, chunk->disc_offset, chunk->data) : source->Read(chunk->data);
}
}  // namespace

std::unique_ptr<BlobReader> OpenWIA(FileUtil::DirectIOFile file, std::string* error)
{
  auto blob = std::make_unique<WIABlob>(std::move(file));
  *error = blob->Load();
  if (!error->empty())
    return nullptr;
  return blob;
}
}  // namespace DiscIO
