/*
 * Reads WIA and RVZ images, which cut a disc into chunks that are stored one by one. Load checks
 * the hashed head and disc record, and LoadTables fills the lists of areas and groups. Read asks
 * FindBlock for decoded blocks; that looks in a small cache first and otherwise has DecodeBlock
 * run the single ChunkReader forwards through a chunk. A chunk is checked when it is finished,
 * which can be after some of its bytes were handed out, so callers have to ask ConfirmReads at the
 * end.
 */
#include "DiscIO/WIABlob.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "Common/Crypto/SHA1.h"
#include "Common/Files/DirectIOFile.h"
#include "Common/Swap.h"
#include "DiscIO/Decompressor.h"
#include "DiscIO/DiscPadding.h"

namespace DiscIO
{
namespace
{
constexpr u32 FILE_HEAD_SIZE = 0x48;
// The SHA-1 of these bytes follows them: 0x34 + 20 = 0x48, the whole head.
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
// The top bit of a 32-bit size. In an RVZ group it marks a compressed chunk, in a record of a
// packed chunk it marks padding.
constexpr u32 FLAG = 0x80000000;
// Chunks can be larger than the memory that reading them is worth, so they are decoded block by
// block. The last blocks are kept, since a file may end where the next one begins.
constexpr u64 MAX_BLOCK_SIZE = 1 << 20;
// Enough for 4 blocks of 1 MiB, or 128 blocks when chunks are 32 KiB.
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

/// Decoded bytes of the disc.
struct Block
{
  u64 disc_offset = 0;
  std::vector<u8> data;
};

/// The bytes of one chunk, in their order.
class ChunkReader
{
public:
  bool Start(const FileUtil::DirectIOFile& file, Decompressor* source, const Group& group,
             u64 disc_offset, u64 disc_end)
  {
    m_source = source;
    m_packed = group.packed;
    m_disc_offset = disc_offset;
    m_disc_end = disc_end;
    // With nothing left, the first read of a packed chunk begins with a record's head.
    m_record_left = 0;
    return m_source->Start(file, group.offset, group.size);
  }

  bool Read(std::span<u8> out)
  {
    if (!m_packed)
      return m_source->Read(out);
    // A record may span several calls, and a call several records; what is left of the current one
    // is kept between calls.
    while (!out.empty())
    {
      if (m_record_left == 0 && !StartRecord())
        return false;
      const std::span<u8> piece = out.first(std::min<std::size_t>(out.size(), m_record_left));
      if (m_padding)
        m_padding->Read(piece);
      else if (!m_source->Read(piece))
        return false;
      m_record_left -= u32(piece.size());
      m_disc_offset += piece.size();
      out = out.subspan(piece.size());
    }
    return true;
  }

  /// Records make a chunk longer by their heads, but never twice as long.
  bool Finish(u64 chunk_size) { return m_source->Finish(2 * chunk_size); }

private:
  /// Each record is data as it is, or the seed of padding.
  bool StartRecord()
  {
    std::array<u8, 4> head;
    if (!m_source->Read(head))
      return false;
    const u32 record = Common::ReadBigEndian<u32>(head.data());
    // The low 31 bits are the length: 0x80001000 stands for 4096 bytes of padding and is followed
    // by a seed, 0x00001000 for 4096 bytes stored as they are.
    m_record_left = record & ~FLAG;
    m_padding.reset();
    if (record & FLAG)
    {
      std::array<u8, DiscPadding::SEED_SIZE> seed;
      if (!m_source->Read(seed))
        return false;
      // The padding depends on its place on the disc, which is why the reader keeps count of the
      // disc offset.
      m_padding.emplace(seed, m_disc_offset);
    }
    // An empty record would let Read loop without progress, and one that passes the chunk's end
    // can't be right.
    return m_record_left != 0 && m_record_left <= m_disc_end - m_disc_offset;
  }

  Decompressor* m_source = nullptr;
  bool m_packed = false;
  u64 m_disc_offset = 0;
  u64 m_disc_end = 0;
  u32 m_record_left = 0;
  std::optional<DiscPadding> m_padding;  // when the record is padding
};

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
  bool ConfirmReads() override;

private:
  std::string LoadTables(const u8* disc_record);
  bool ReadTable(u64 offset, u32 stored_size, std::span<u8> table);
  const Block* FindBlock(u64 offset);
  bool DecodeBlock(const Group& group, u64 chunk_offset, u64 chunk_end, Block* block);

  FileUtil::DirectIOFile m_file;
  BlobType m_type = BlobType::WIA;
  u64 m_disc_size = 0;
  u32 m_chunk_size = 0;
  std::array<u8, DISC_HEAD_SIZE> m_disc_head{};
  std::vector<RawArea> m_areas;
  std::vector<Group> m_groups;
  // One object serves the tables and all compressed chunks, so just one chunk can be open at a
  // time.
  std::unique_ptr<Decompressor> m_decompressor;
  std::unique_ptr<Decompressor> m_uncompressed;
  ChunkReader m_reader;
  // The address identifies the chunk, which works because the list of groups does not change after
  // loading.
  const Group* m_open_group = nullptr;  // whose chunk is being read
  // Once set, this stays set for the life of the blob.
  bool m_gave_damaged_bytes = false;
  // Where the next byte from the reader belongs.
  u64 m_reader_offset = 0;      // on the disc
  std::vector<Block> m_blocks;  // the one used last comes first
};

std::string WIABlob::Load()
{
  u8 head[FILE_HEAD_SIZE];
  if (!m_file.ReadAt(0, head, sizeof(head)))
    return "the image is cut short";
  // The fields used below all lie in the hashed part; the last of them, the file size at 0x2C,
  // ends exactly at 0x34.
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
  // A file longer than the head says is accepted.
  if (m_file.GetSize() < Common::ReadBigEndian<u64>(head + 0x2C))
    return "the image is cut short";

  const u32 record_size = Common::ReadBigEndian<u32>(head + 0x0C);
  // A longer record is allowed and hashed as a whole, but its additional bytes are not used.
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
  // The property bytes start at 0xD5, so 7 of them end at 0xDC, the least size of a record. Purge
  // is accepted in WIA only and Zstandard in RVZ only.
  if (property_count > 7 || (method == CompressionMethod::Purge && m_type == BlobType::RVZ) ||
      (method == CompressionMethod::Zstandard && m_type == BlobType::WIA))
  {
    return "the image's compression is unknown";
  }
  m_decompressor = CreateDecompressor(method, {disc_record + 0xD5, property_count});
  // RVZ can store single chunks uncompressed, whatever the image's method is; those are read
  // through this one.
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
  // For a disc of 1459978240 bytes in chunks of 128 KiB with one area, the limit is 11138 + 1 + 2
  // = 11141 groups. The area count is tested first, so doubling it can't overflow.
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
    // An area that starts at 0x80, behind the separately stored disc head, becomes one that starts
    // at 0 and is 0x80 longer. Read still takes those first bytes from the head.
    area.offset -= before;
    area.size += before;
    // These checks let FindBlock index the groups without one of its own. The count is rounded up:
    // 5 MiB in chunks of 2 MiB need 3 groups.
    if (area.first_group > group_count || area.group_count > group_count - area.first_group ||
        area.group_count != (area.size + m_chunk_size - 1) / m_chunk_size)
    {
      return "the image's area table is damaged";
    }
    m_areas.push_back(area);
  }

  // An RVZ entry has a third word, which is not 0 when the chunk is packed.
  const u32 entry_size = m_type == BlobType::RVZ ? 12 : 8;
  table.resize(group_count * entry_size);
  if (!ReadTable(read64(0xC8), read32(0xD0), table))
    return "the image's group table is damaged";
  m_groups.reserve(group_count);
  for (const u8* entry = table.data(); m_groups.size() < group_count; entry += entry_size)
  {
    // Offsets are stored in units of 4 bytes, so 32 bits reach up to 16 GiB. WIA has no mark for
    // single chunks, so its groups all count as compressed.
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

// Tables are stored with the same compression as chunks, so the decompressor must exist before
// this is called. An empty table succeeds without touching the file.
bool WIABlob::ReadTable(u64 offset, u32 stored_size, std::span<u8> table)
{
  return table.empty() || (offset <= m_file.GetSize() && stored_size <= m_file.GetSize() - offset &&
                           m_decompressor->Start(m_file, offset, stored_size) &&
                           m_decompressor->Read(table) && m_decompressor->Finish(m_chunk_size));
}

bool WIABlob::ConfirmReads()
{
  // The open chunk is finished here even if it was not read to its end. Clearing the pointer keeps
  // a second call from finishing it again; a later read of that chunk starts it anew.
  if (std::exchange(m_open_group, nullptr) && !m_reader.Finish(m_chunk_size))
    m_gave_damaged_bytes = true;
  return !m_gave_damaged_bytes;
}

bool WIABlob::Read(u64 offset, u64 size, u8* out)
{
  if (offset > m_disc_size || size > m_disc_size - offset)
    return false;
  while (size != 0)
  {
    std::span<const u8> source;
    // The first 0x80 bytes come from the disc record, so a read across that border takes at least
    // two rounds.
    if (offset < DISC_HEAD_SIZE)
    {
      source = std::span(m_disc_head).subspan(offset);
    }
    else
    {
      // The block is valid until the next call, which may reuse its memory, so its bytes are
      // copied at once. It always contains `offset`, so each round makes progress.
      const Block* block = FindBlock(offset);
      if (!block)
        return false;
      source = std::span(block->data).subspan(offset - block->disc_offset);
    }
    const u64 count = std::min<u64>(size, source.size());
    std::copy_n(source.data(), count, out);
    offset += count;
    out += count;
    size -= count;
  }
  return true;
}

const Block* WIABlob::FindBlock(u64 offset)
{
  for (auto block = m_blocks.begin(); block != m_blocks.end(); ++block)
  {
    if (offset >= block->disc_offset && offset - block->disc_offset < block->data.size())
    {
      // The block that was hit moves to the front and those before it move back by one: a hit on C
      // turns A B C D into C A B D.
      std::rotate(m_blocks.begin(), block, block + 1);
      return &m_blocks.front();
    }
  }

  const auto area = std::ranges::find_if(
      m_areas, [&](const RawArea& candidate)
      { return offset >= candidate.offset && offset - candidate.offset < candidate.size; });
  // An offset that no area covers makes the read fail instead of giving zeros.
  if (area == m_areas.end())
    return nullptr;

  // The block that was not used for longest gives its memory.
  const u64 block_size = std::min<u64>(m_chunk_size, MAX_BLOCK_SIZE);
  if (m_blocks.size() < CACHE_SIZE / block_size)
    m_blocks.emplace_back();
  // The last place holds either the block just added or the one to be replaced. Moving it to the
  // front lets its buffer be used again.
  std::rotate(m_blocks.begin(), m_blocks.end() - 1, m_blocks.end());
  Block* block = &m_blocks.front();

  const u64 chunk = (offset - area->offset) / m_chunk_size;
  const u64 chunk_offset = area->offset + chunk * m_chunk_size;
  const u64 chunk_end = std::min(chunk_offset + m_chunk_size, area->offset + area->size);
  // Blocks are counted from the start of their chunk. With an area at 0 and chunks of 2 MiB,
  // offset 0x350000 is in the chunk at 0x200000 and in the block at 0x300000.
  block->disc_offset = offset - (offset - chunk_offset) % block_size;
  if (!DecodeBlock(m_groups[area->first_group + chunk], chunk_offset, chunk_end, block))
  {
    // An empty block matches no offset in the search above, so bytes that failed to decode are not
    // served later.
    block->data.clear();
    // Earlier blocks of the chunk are as suspect.
    m_gave_damaged_bytes |= std::exchange(m_open_group, nullptr) != nullptr;
    return nullptr;
  }
  return block;
}

bool WIABlob::DecodeBlock(const Group& group, u64 chunk_offset, u64 chunk_end, Block* block)
{
  const u64 full_size = std::min<u64>(m_chunk_size, MAX_BLOCK_SIZE);
  // The last block of a chunk can be shorter, as when a chunk of 1.5 MiB gives blocks of 1 and 0.5
  // MiB.
  const u64 size = std::min(full_size, chunk_end - block->disc_offset);
  // A chunk of zeros needs no reader, so another chunk that is open stays open.
  if (group.size == 0)
  {
    block->data.assign(size, 0);
    return true;
  }
  // The reader can't go back. A block that it has already passed means starting the same chunk
  // again.
  if (m_open_group != &group || m_reader_offset > block->disc_offset)
  {
    // Starting another chunk would drop the state of the open one, so that one is finished first.
    // If it or an earlier chunk was damaged, this read fails too, and so does each later one that
    // has to open a new chunk.
    if (m_open_group != &group && !ConfirmReads())
      return false;
    Decompressor* source = group.compressed ? m_decompressor.get() : m_uncompressed.get();
    if (!m_reader.Start(m_file, source, group, chunk_offset, chunk_end))
      return false;
    m_open_group = &group;
    m_reader_offset = chunk_offset;
  }
  // The blocks before this one have to be decoded too.
  block->data.resize(full_size);
  // Their bytes are written to this block's buffer and overwritten. Blocks lie at multiples of
  // `full_size` from the chunk's start, so the loop stops exactly at this one; the third block of
  // a chunk just opened takes two rounds.
  for (; m_reader_offset < block->disc_offset; m_reader_offset += full_size)
  {
    if (!m_reader.Read(block->data))
      return false;
  }
  block->data.resize(size);
  m_reader_offset += size;
  // When the block reaches the chunk's end, the chunk is finished at once, so its check still
  // decides whether this block is handed out.
  return m_reader.Read(block->data) && (m_reader_offset < chunk_end || ConfirmReads());
}
}  // namespace

std::unique_ptr<BlobReader> OpenWIA(FileUtil::DirectIOFile file, std::string* error)
{
  auto blob = std::make_unique<WIABlob>(std::move(file));
  *error = blob->Load();
  // An empty text means success, so `error` is overwritten in either case.
  if (!error->empty())
    return nullptr;
  return blob;
}
}  // namespace DiscIO
