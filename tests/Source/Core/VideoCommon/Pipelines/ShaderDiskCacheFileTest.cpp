/*
 * Writes small caches and reads them back after cutting them short, flipping a bit or opening them
 * twice. ReadAndAppend collects the sound records and appends one more; its file object ends with
 * the call, so the next call sees what this one left. That next call matters most: the new record
 * has to be readable behind whatever was kept.
 */
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"

#include <gtest/gtest.h>

#include "Common/Files/FileUtil.h"
#include "TemporaryFolder.h"

namespace
{
/// What the file holds, as "key=value " for each record, before one more is added.
std::string ReadAndAppend(const std::string& path, u16 key_size, std::string_view key,
                          std::string_view value)
{
  std::string found;
  ShaderDiskCacheFile file(key_size);
  file.OpenAndRead(path,
                   [&](std::span<const u8> k, std::span<const u8> v)
                   {
                     found.append(k.begin(), k.end()).append("=");
                     found.append(v.begin(), v.end()).append(" ");
                   });
  // The key goes in as a bare pointer, so it must have at least key_size bytes.
  file.Append(key.data(), {reinterpret_cast<const u8*>(value.data()), value.size()});
  return found;
}
}  // namespace

TEST(ShaderDiskCacheFile, LosesOnlyWhatIsDamaged)
{
  const TemporaryFolder folder;
  const std::string path = folder / "test.cache";
  EXPECT_EQ(ReadAndAppend(path, 2, "k1", "one"), "");
  EXPECT_EQ(ReadAndAppend(path, 2, "k2", "three"), "k1=one ");
  std::string whole;
  FileUtil::LoadFileContents(path, &whole);
  // The header, then length, key, value and closing check of the first record: 61 of 76 bytes.
  constexpr std::size_t FIRST_END = 48 + 4 + 2 + 3 + 4;

  for (std::size_t size = 0; size < whole.size(); size++)
  {
    folder.Write("test.cache", whole.substr(0, size));
    const std::string kept = size >= FIRST_END ? "k1=one " : "";
    EXPECT_EQ(ReadAndAppend(path, 2, "k3", ""), kept) << size;
    EXPECT_EQ(ReadAndAppend(path, 2, "k4", ""), kept + "k3= ") << size;
  }

  for (std::size_t at = 0; at < whole.size(); at++)
  {
    std::string damaged = whole;
    damaged[at] ^= 0x80;
    folder.Write("test.cache", damaged);
    // A damaged header or length leaves nothing of what follows.
    const bool first_is_sound = at >= FIRST_END;
    // With damage in bytes 52 to 60 the length of the first record still holds, so the reader can
    // step over it to the second.
    const bool second_is_found = at >= 48 + 4 && !first_is_sound;
    const std::string kept = first_is_sound ? "k1=one " : second_is_found ? "k2=three " : "";
    EXPECT_EQ(ReadAndAppend(path, 2, "k3", ""), kept) << at;
    EXPECT_EQ(ReadAndAppend(path, 2, "k4", ""), kept + "k3= ") << at;
  }
}

TEST(ShaderDiskCacheFile, BelongsToTheFirstWhoOpensIt)
{
  constexpr int RECORDS = 9;
  const TemporaryFolder folder;
  const std::string path = folder / "test.cache";
  const std::vector<u8> value(3000, 'v');
  std::string keys;
  const auto read = [&](std::span<const u8> key, std::span<const u8>) { keys += char(key[0]); };
  {
    ShaderDiskCacheFile first(1), second(1);
    first.OpenAndRead(path, read);
    second.OpenAndRead(path, read);
    for (int i = 0; i < RECORDS; ++i)
    {
      first.Append("1", value);
      second.Append("2", value);
    }
    // This would empty the file if the second had any hold on it, and some of the nine records
    // would be gone.
    second.Create(path);
  }
  ShaderDiskCacheFile(1).OpenAndRead(path, read);
  EXPECT_EQ(keys, std::string(RECORDS, '1'));
}
