/*
 * Gives access to a GameCube disc through a blob that hides the image format. OpenVolume opens the
 * blob and lets LoadHeader decide whether it is such a disc. FindSystemAreas works out where the
 * parts before the files lie and checks their bounds; LoadFileSystem relies on that check and
 * passes the last area, the file table, to the parser.
 */
#include "DiscIO/Volume.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "Common/Swap.h"
#include "DiscIO/Blob.h"
#include "DiscIO/FileSystemGCWii.h"

namespace DiscIO
{
namespace
{
constexpr u32 GAMECUBE_MAGIC = 0xC2339F3D;
constexpr u32 HEADER_SIZE = 0x440;
constexpr u32 BOOT_SETTINGS_SIZE = 0x2000;
constexpr u32 LOADER_OFFSET = HEADER_SIZE + BOOT_SETTINGS_SIZE;
constexpr u32 LOADER_HEAD_SIZE = 0x20;
constexpr u32 EXECUTABLE_HEAD_SIZE = 0x100;
constexpr u32 EXECUTABLE_SECTIONS = 18;
// The console keeps loader, executable and file table in its memory; none can be larger.
constexpr u64 CONSOLE_MEMORY_SIZE = 24 << 20;
}  // namespace

Volume::Volume(std::unique_ptr<BlobReader> blob) : m_blob(std::move(blob)) {}
Volume::~Volume() = default;

bool Volume::LoadHeader()
{
  std::array<u8, HEADER_SIZE> header;
  if (!Read(0, header.size(), header.data()) ||
      Common::ReadBigEndian<u32>(&header[0x1C]) != GAMECUBE_MAGIC)
  {
    return false;
  }
  const char* text = reinterpret_cast<const char*>(header.data());
  m_game_id.assign(text, 6);
  // A name that fills all 0x40 bytes has no terminator, so the search for one is limited to the
  // field.
  m_internal_name.assign(text + 0x20, strnlen(text + 0x20, 0x40));
  return true;
}

bool Volume::Read(u64 offset, u64 size, u8* out)
{
  return m_blob->Read(offset, size, out);
}

std::vector<SystemArea> Volume::FindSystemAreas(std::string* error)
{
  const auto read32 = [this](u64 offset)
  {
    u8 bytes[4]{};
    Read(offset, sizeof(bytes), bytes);
    return Common::ReadBigEndian<u32>(bytes);
  };

  // The sum is widened to 64 bits, so two large 32-bit fields can't wrap to a small size that
  // would pass the check below.
  const u64 loader_size =
      LOADER_HEAD_SIZE + u64(read32(LOADER_OFFSET + 0x14)) + read32(LOADER_OFFSET + 0x18);

  const u64 executable = read32(0x420);
  u64 executable_size = EXECUTABLE_HEAD_SIZE;
  std::array<u8, EXECUTABLE_HEAD_SIZE> head{};
  Read(executable, head.size(), head.data());
  // The executable stores no total size, so it ends where its furthest section ends. Offsets count
  // from its own start: sections at 0x100 with 0x2000 bytes and at 0x2100 with 0x500 give 0x2600.
  // Sections of size 0 are passed over, and the head is the least size.
  for (u32 section = 0; section < EXECUTABLE_SECTIONS; ++section)
  {
    const u64 offset = Common::ReadBigEndian<u32>(&head[section * 4]);
    const u64 size = Common::ReadBigEndian<u32>(&head[0x90 + section * 4]);
    if (size != 0)
      executable_size = std::max(executable_size, offset + size);
  }

  // The file table must stay last, since LoadFileSystem takes it with `back()`.
  std::vector<SystemArea> areas{
      {"boot.bin", 0, HEADER_SIZE},
      {"bi2.bin", HEADER_SIZE, BOOT_SETTINGS_SIZE},
      {"apploader.img", LOADER_OFFSET, loader_size},
      {"main.dol", executable, executable_size},
      {"fst.bin", read32(0x424), read32(0x428)},
  };
  for (const SystemArea& area : areas)
  {
    const char* fault = area.size > CONSOLE_MEMORY_SIZE ? "the disc is damaged: "
                        : area.offset + area.size > m_blob->GetDataSize()
                            ? "the disc image is cut short: "
                            : nullptr;
    if (fault)
    {
      *error = std::string(fault) + area.name + " has an impossible size or place";
      return {};
    }
  }
  return areas;
}

std::unique_ptr<FileSystemGCWii> Volume::LoadFileSystem(std::string* error)
{
  const std::vector<SystemArea> areas = FindSystemAreas(error);
  if (areas.empty())
    return nullptr;
  // FindSystemAreas has limited this size to 24 MiB, so a damaged header can't ask for a huge
  // buffer.
  std::vector<u8> table(areas.back().size);
  if (!Read(areas.back().offset, table.size(), table.data()))
  {
    *error = "can't read the disc's file table";
    return nullptr;
  }
  return FileSystemGCWii::Parse(std::move(table), m_blob->GetDataSize(), error);
}

std::unique_ptr<Volume> OpenVolume(const std::string& path, std::string* error)
{
  std::unique_ptr<BlobReader> blob = OpenBlob(path, error);
  if (!blob)
    return nullptr;
  auto volume = std::make_unique<Volume>(std::move(blob));
  // Until this succeeds, the game ID and the internal name are empty.
  if (!volume->LoadHeader())
  {
    *error = "the file is no GameCube disc image";
    return nullptr;
  }
  return volume;
}
}  // namespace DiscIO
