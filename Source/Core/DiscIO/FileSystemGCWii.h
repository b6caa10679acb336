#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace DiscIO
{
/// The tree of files on a disc. Every name is a plain file name, so that a path made of them never
/// leaves the folder into which it is extracted.
class FileSystemGCWii
{
public:
  struct Entry
  {
    std::string_view name;
    u32 parent;  // index of the folder; the root is its own
    bool is_folder;
    u64 offset;  // on the disc; files only
    u64 size;
  };

  /// Checks the file table of a disc that ends at `disc_size`. Null with a text in `error`.
  static std::unique_ptr<FileSystemGCWii> Parse(std::vector<u8> table, u64 disc_size,
                                                std::string* error);

  /// The root, then each folder before what it holds.
  const std::vector<Entry>& GetEntries() const { return m_entries; }
  /// From the root, with "/" between names; empty for the root.
  std::string GetPath(const Entry& entry) const;

private:
  std::string Load(u64 disc_size);
  std::string CheckNames() const;

  std::vector<u8> m_table;  // the entries' names lie in it
  std::vector<Entry> m_entries;
};
}  // namespace DiscIO
