/*
 * Reads the first disc of a WBFS image, which stores only the used pieces of a disc. OpenWBFS
 * joins the image's files into a FileChain, checks the sector sizes and loads the table that maps
 * each piece of the disc to a sector of the image. WBFSBlob then serves reads by looking up each
 * piece there and reading it through the chain, which hides where one file ends and the next
 * begins.
 */
#include "DiscIO/WBFSBlob.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Files/DirectIOFile.h"
#include "Common/Swap.h"
#include "Common/Text.h"

namespace DiscIO
{
namespace
{
// The table covers the largest disc, in pieces of the sector size.
constexpr u32 DISC_SECTORS = 143432 * 2;
constexpr u32 DISC_SECTOR_SHIFT = 15;
constexpr u32 DISC_HEADER_COPY_SIZE = 0x100;

/// Files that continue each other.
class FileChain
{
public:
  // The new part starts where the chain has ended so far, so files must be appended in their
  // order.
  void Append(FileUtil::DirectIOFile file)
  {
    const u64 size = file.GetSize();
    m_parts.push_back({std::move(file), m_size, size});
    m_size += size;
  }

  u64 GetSize() const { return m_size; }

  // With parts of 100 and 50 bytes, reading 20 bytes at 90 takes 10 from the end of the first and
  // 10 from the start of the second. False if the chain ends before `size` bytes are found.
  bool Read(u64 offset, u64 size, u8* out) const
  {
    for (const Part& part : m_parts)
    {
      if (size == 0)
        break;
      if (offset >= part.start + part.size)
        continue;
      const u64 count = std::min(size, part.start + part.size - offset);
      if (!part.file.ReadAt(offset - part.start, out, count))
        return false;
      offset += count;
      out += count;
      size -= count;
    }
    return size == 0;
  }

private:
  struct Part
  {
    FileUtil::DirectIOFile file;
    u64 start;
    u64 size;
  };
  std::vector<Part> m_parts;
  u64 m_size = 0;
};

class WBFSBlob final : public BlobReader
{
public:
  WBFSBlob(FileChain files, u32 sector_shift, std::vector<u16> sectors)
      : m_files(std::move(files)), m_sector_shift(sector_shift), m_sectors(std::move(sectors))
  {
  }

  BlobType GetBlobType() const override { return BlobType::WBFS; }
  u64 GetDataSize() const override { return u64(m_sectors.size()) << m_sector_shift; }
  u64 GetBlockSize() const override { return u64(1) << m_sector_shift; }

  bool Read(u64 offset, u64 size, u8* out) override
  {
    // Subtracting instead of adding keeps a huge `offset` or `size` from wrapping past the check.
    if (offset > GetDataSize() || size > GetDataSize() - offset)
      return false;
    while (size != 0)
    {
      const u64 within = offset & (GetBlockSize() - 1);
      // A read is split at piece borders, because neighbouring pieces of the disc can lie far
      // apart in the image.
      const u64 count = std::min(size, GetBlockSize() - within);
      const u64 sector = m_sectors[offset >> m_sector_shift];
      if (sector == 0)
        std::memset(out, 0, count);
      else if (!m_files.Read((sector << m_sector_shift) + within, count, out))
        return false;
      offset += count;
      out += count;
      size -= count;
    }
    return true;
  }

private:
  FileChain m_files;
  u32 m_sector_shift;
  std::vector<u16>
      m_sectors;  // where each piece of the disc lies; 0 is not stored and reads as zeros
};
}  // namespace

std::unique_ptr<BlobReader> OpenWBFS(FileUtil::DirectIOFile file, const std::string& path,
                                     std::string* error)
{
  FileChain files;
  files.Append(std::move(file));
  if (path.size() > 5 &&
      Common::EqualsIgnoringCase(std::string_view(path).substr(path.size() - 5), ".wbfs"))
  {
    std::string next = path;
    for (char number = '1'; number <= '9'; ++number)
    {
      // The last letter becomes a digit, so `game.wbfs` goes on in `game.wbf1`, `game.wbf2` and so
      // on. The first one that can't be opened ends the chain.
      next.back() = number;
      FileUtil::DirectIOFile part(next, FileUtil::DirectIOFile::Access::Read);
      if (!part.IsOpen())
        break;
      files.Append(std::move(part));
    }
  }

  u8 head[13];
  if (!files.Read(0, sizeof(head), head))
  {
    *error = "the WBFS image is cut short";
    return nullptr;
  }
  const u32 disk_sector_shift = head[8];
  const u32 sector_shift = head[9];
  // The lower bound of 15 keeps the shift that sizes the table below from going negative.
  if (disk_sector_shift < 9 || disk_sector_shift > sector_shift ||
      sector_shift < DISC_SECTOR_SHIFT || sector_shift > 30)
  {
    *error = "the WBFS image has impossible sector sizes";
    return nullptr;
  }
  if (head[12] == 0)
  {
    *error = "the WBFS image holds no disc";
    return nullptr;
  }

  // For sectors of 2 MiB the shift is 21, which gives 286864 >> 6 = 4482 entries.
  std::vector<u16> sectors(DISC_SECTORS >> (sector_shift - DISC_SECTOR_SHIFT));
  // The table follows one disk sector and the copy of the disc's header: with a shift of 9 it
  // begins at 512 + 256 = 768.
  if (!files.Read((u64(1) << disk_sector_shift) + DISC_HEADER_COPY_SIZE,
                  sectors.size() * sizeof(u16), reinterpret_cast<u8*>(sectors.data())))
  {
    *error = "the WBFS image is cut short";
    return nullptr;
  }
  for (u16& sector : sectors)
  {
    sector = Common::SwapBytes(sector);
    if (u64(sector) << sector_shift >= std::max<u64>(files.GetSize(), 1))
    {
      *error = "the WBFS image is cut short";
      return nullptr;
    }
  }
  // The disc's length is not stored; it ends with its last stored piece.
  while (!sectors.empty() && sectors.back() == 0)
    sectors.pop_back();
  // If no piece is stored, the table is empty by now and the disc has size 0.
  return std::make_unique<WBFSBlob>(std::move(files), sector_shift, std::move(sectors));
}
}  // namespace DiscIO
