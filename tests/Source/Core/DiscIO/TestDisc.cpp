/*
 * Builds small disc images in memory from a map of paths to contents. Build lays out the headers
 * and the executable below FIRST_FILE, then FileTable walks the sorted paths, appends contents to
 * the disc and records entries and names. The table is copied into its place last, when its size
 * is known. Noise comes from fixed seeds, so each build gives the same bytes.
 */
#include "Source/Core/DiscIO/TestDisc.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <string_view>

#include "Common/Swap.h"

namespace
{
struct FileTable
{
  Bytes entries;
  std::string names;
  Bytes* disc;

  u32 GetCount() const { return u32(entries.size() / 12); }

  void AddEntry(bool folder, std::string_view name, u32 first, u32 second)
  {
    entries.resize(entries.size() + 12);
    u8* entry = &entries[entries.size() - 12];
    // The top byte marks a folder and the rest is the name's offset, taken before the name is
    // appended.
    Common::WriteBigEndian<u32>(entry, u32(folder) << 24 | u32(names.size()));
    Common::WriteBigEndian<u32>(entry + 4, first);
    Common::WriteBigEndian<u32>(entry + 8, second);
    names.append(name).push_back('\0');
  }

  /// `files` from `file` on lie below `folder` as long as their paths begin so.
  using Files = std::map<std::string, Bytes>;
  // Adds what lies below `folder`, whose own entry is `index`, and returns the first path outside
  // it. This relies on the map's order, which keeps the paths of a folder together.
  Files::const_iterator AddFolder(Files::const_iterator file, const Files& files,
                                  const std::string& folder, u32 index)
  {
    while (file != files.end() && file->first.starts_with(folder))
    {
      const std::size_t end = file->first.find('/', folder.size());
      const std::string name = file->first.substr(folder.size(), end - folder.size());
      // A path such as "nothing/" stands for an empty folder: its entry exists by now and no file
      // follows.
      if (name.empty())
      {
        ++file;
      }
      else if (end == std::string::npos)
      {
        AddEntry(false, name, u32(disc->size()), u32(file->second.size()));
        disc->insert(disc->end(), file->second.begin(), file->second.end());
        // The next file starts at a multiple of four: a size of 0x1235 is padded to 0x1238.
        disc->resize((disc->size() + 3) & ~std::size_t(3));
        ++file;
      }
      else
      {
        const u32 child = GetCount();
        AddEntry(true, name, index, 0);
        file = AddFolder(file, files, folder + name + "/", child);
        // A folder's last word is the index behind its contents, known only now. In the sample,
        // "course" is entry 2 and gets 8. The entry is looked up again because the vector may have
        // moved.
        Common::WriteBigEndian<u32>(&entries[child * 12 + 8], GetCount());
      }
    }
    return file;
  }
};
}  // namespace

Bytes TestDisc::Build() const
{
  Bytes disc(FIRST_FILE);
  const auto write = [&](u32 offset, u32 value)
  { Common::WriteBigEndian<u32>(&disc[offset], value); };

  std::memcpy(&disc[0], id.data(), 6);
  write(0x1C, 0xC2339F3D);
  std::strcpy(reinterpret_cast<char*>(&disc[0x20]), "Sample race");

  write(0x458, 1);  // region
  write(0x2440 + 0x14, 0x200);
  write(0x2440 + 0x18, 0x100);
  // The 0x300 bytes are the sum of the two sizes above, 0x200 and 0x100.
  std::ranges::copy(MakeNoise(0x300, 1), &disc[0x2460]);

  // One text section with the entry point at its start.
  write(0x420, EXECUTABLE);
  write(EXECUTABLE, 0x100);
  write(EXECUTABLE + 0x48, 0x80003100);
  write(EXECUTABLE + 0x90, 0x300);
  write(EXECUTABLE + 0xE0, 0x80003100);
  std::ranges::copy(MakeNoise(0x300, 2), &disc[EXECUTABLE + 0x100]);

  FileTable table{{}, {}, &disc};
  table.AddEntry(true, "", 0, 0);
  table.AddFolder(files.begin(), files, "", 0);
  // Has to come before the names are appended, because GetCount derives the count from the size of
  // `entries`.
  Common::WriteBigEndian<u32>(&table.entries[8], table.GetCount());
  table.entries.insert(table.entries.end(), table.names.begin(), table.names.end());
  write(0x424, FILE_TABLE);
  write(0x428, u32(table.entries.size()));
  write(0x42C, u32(table.entries.size()));
  // The table has to end before FIRST_FILE, or it would overwrite the first file.
  std::ranges::copy(table.entries, &disc[FILE_TABLE]);
  return disc;
}

Bytes MakeNoise(std::size_t size, u32 seed)
{
  std::mt19937 random(seed);
  // One word more than size / 4 covers a remainder: 0x1235 bytes need 0x48E words.
  std::vector<u32> words(size / 4 + 1);
  std::ranges::generate(words, random);
  Bytes noise(size);
  std::memcpy(noise.data(), words.data(), size);
  return noise;
}

// Covers odd sizes, an empty file, an empty folder, nested folders, a file of zeros and one of
// more than 2 MiB.
TestDisc MakeSampleDisc()
{
  return {"GXQE01",
          {
              {"_Main.rel", MakeNoise(0x1235, 3)},
              {"course/empty.dat", {}},
              {"course/night/deep/track.bin", MakeNoise(0x9001, 4)},
              {"course/night/wall.tex", Bytes(0x12000, 0)},
              {"movie.thp", MakeNoise(0x210003, 5)},
              {"nothing/", {}},
              {"xqe.customize.rel", MakeNoise(0x40, 6)},
          }};
}
