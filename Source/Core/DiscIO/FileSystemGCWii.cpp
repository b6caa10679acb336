/*
 * Turns a disc's raw file table into a checked list of entries. Parse takes over the table's bytes
 * and has Load walk the entries once, with a stack of open folders that gives each entry its
 * parent; CheckNames then looks for duplicates. Names are views into the table, so it must stay
 * unchanged as long as the entries are used.
 */
#include "DiscIO/FileSystemGCWii.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <tuple>
#include <utility>

#include "Common/Swap.h"

namespace DiscIO
{
namespace
{
constexpr u32 ENTRY_SIZE = 12;
constexpr std::size_t MAX_DEPTH = 64;
constexpr std::size_t MAX_NAME_SIZE = 255;

/// Whether the name stays in its folder and can be shown.
bool IsPlainName(std::string_view name)
{
  // Without the cast, bytes from 0x80 up would be negative where char is signed and count as
  // control characters.
  return !name.empty() && name.size() <= MAX_NAME_SIZE && name != "." && name != ".." &&
         std::ranges::none_of(
             name, [](char c) { return u8(c) < 0x20 || c == 0x7F || c == '/' || c == '\\'; });
}
}  // namespace

std::unique_ptr<FileSystemGCWii> FileSystemGCWii::Parse(std::vector<u8> table, u64 disc_size,
                                                        std::string* error)
{
  auto file_system = std::make_unique<FileSystemGCWii>();
  file_system->m_table = std::move(table);
  *error = file_system->Load(disc_size);
  if (!error->empty())
    return nullptr;
  return file_system;
}

std::string FileSystemGCWii::Load(u64 disc_size)
{
  const u8* table = m_table.data();
  if (m_table.size() < ENTRY_SIZE || table[0] != 1)
    return "the disc's file table has no root folder";
  const u32 count = Common::ReadBigEndian<u32>(table + 8);
  // This bound comes before the name area is formed, since names start right behind the last
  // entry.
  if (count == 0 || count > m_table.size() / ENTRY_SIZE)
    return "the disc's file table is cut short";
  const std::string_view names(reinterpret_cast<const char*>(table) + u64(count) * ENTRY_SIZE,
                               m_table.size() - u64(count) * ENTRY_SIZE);

  struct OpenFolder
  {
    u32 index;
    u32 end;
  };
  std::vector<OpenFolder> folders{{0, count}};
  m_entries.reserve(count);
  m_entries.push_back({{}, 0, true, 0, 0});
  for (u32 i = 1; i < count; ++i)
  {
    // Several folders can end at the same entry, hence a loop: if folders 1 and 2 both end at 4,
    // entry 4 closes both. The root ends at `count`, which `i` does not reach, so the stack is
    // never empty.
    while (folders.back().end == i)
      folders.pop_back();
    const auto [parent, parent_end] = folders.back();

    const u8* raw = table + u64(i) * ENTRY_SIZE;
    const u32 name_offset = Common::ReadBigEndian<u32>(raw) & 0xFFFFFF;
    const u32 first = Common::ReadBigEndian<u32>(raw + 4);
    const u32 second = Common::ReadBigEndian<u32>(raw + 8);

    const std::size_t name_end =
        name_offset < names.size() ? names.find('\0', name_offset) : std::string_view::npos;
    if (name_end == std::string_view::npos)
      return "the disc's file table names a file outside itself";
    Entry entry{names.substr(name_offset, name_end - name_offset), parent, raw[0] != 0, 0, 0};
    if (!IsPlainName(entry.name))
      return "the disc holds a file whose name is not allowed";

    if (entry.is_folder)
    {
      // A folder must end behind itself and within its parent; an empty one at index 5 ends at 6.
      if (first != parent || second <= i || second > parent_end)
        return "the disc's folders don't lie inside each other";
      // The root takes one place on the stack, so 63 folders can be nested below it.
      if (folders.size() == MAX_DEPTH)
        return "the disc's folders are nested too deeply";
      folders.push_back({i, second});
    }
    else
    {
      entry.offset = first;
      entry.size = second;
      // The sum is made in 64 bits so that it can't wrap. An empty file may have any offset.
      if (second != 0 && u64(first) + second > disc_size)
        return "the disc image is cut short: " + GetPath(entry) + " lies behind its end";
    }
    m_entries.push_back(entry);
  }
  return CheckNames();
}

std::string FileSystemGCWii::CheckNames() const
{
  std::vector<u32> order(m_entries.size() - 1);
  std::iota(order.begin(), order.end(), 1);
  const auto key = [this](u32 index)
  { return std::tie(m_entries[index].parent, m_entries[index].name); };
  // Sorting by folder and then by name puts equal names in one folder next to each other.
  std::ranges::sort(order, {}, key);
  const auto twin = std::ranges::adjacent_find(order, {}, key);
  if (twin != order.end())
    return "the disc holds two files named " + GetPath(m_entries[*twin]);
  return {};
}

std::string FileSystemGCWii::GetPath(const Entry& entry) const
{
  std::string path(entry.name);
  // A parent's index is lower than its child's, so the walk ends at the root.
  for (u32 folder = entry.parent; folder != 0; folder = m_entries[folder].parent)
    path.insert(0, std::string(m_entries[folder].name) + "/");
  return path;
}
}  // namespace DiscIO
