/*
 * Exports the same sample disc from several container formats and compares the files with those
 * that an external tool extracts. ExportImage opens an image, exports it to a temporary folder and
 * returns the files as a tree, or a tree with the single key "error" on failure. Tests of sound
 * images compare that tree with the reference, while the damage test wants the error. The last
 * test reads a blob directly, without a volume.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "Common/Crypto/SHA1.h"
#include "DiscIO/Blob.h"
#include "DiscIO/DiscExporter.h"
#include "DiscIO/FileSystemGCWii.h"
#include "DiscIO/Volume.h"
#include "FileTree.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "Source/Core/DiscIO/TestRVZ.h"
#include "TemporaryFolder.h"

namespace
{
using DiscIO::BlobType;

FileTree ExportImage(const std::filesystem::path& image, BlobType expected_type)
{
  std::string error;
  const auto volume = DiscIO::OpenVolume(image, &error);
  if (!volume)
    return {{"error", error}};
  EXPECT_EQ(volume->GetBlob().GetBlobType(), expected_type);
  EXPECT_EQ(volume->GetGameID(), "GXQE01");

  const TemporaryFolder out;
  DiscIO::DiscExporter exporter(volume.get());
  u64 written = 0;
  // Returning true lets the export go on. The sum of the sizes must match the total that the
  // exporter announced.
  const auto count = [&](u64 size)
  {
    written += size;
    return true;
  };
  if (!exporter.Load(&error) || !exporter.Export(out.Path(), count, &error))
    return {{"error", error}};
  EXPECT_EQ(written, exporter.GetTotalSize());
  return ReadFileTree(out.Path());
}

/// Runs the disc-image tool of the system, by which the images and files here are judged.
void RunWit(const std::string& arguments)
{
  // The assertion leaves only this function, so a caller goes on after a failure.
  ASSERT_EQ(std::system(("wit --quiet " + arguments + " >/dev/null").c_str()), 0) << arguments;
}

void ExpectSameTree(const FileTree& tree, const FileTree& expected)
{
  ASSERT_FALSE(tree.contains("error")) << tree.at("error");
  // Collects paths only, since printing the contents of differing files would flood the output.
  std::string differences;
  for (const auto& [path, contents] : expected)
  {
    const auto found = tree.find(path);
    if (found == tree.end() || found->second != contents)
      differences += path + "\n";
  }
  EXPECT_EQ(differences, "");
  // The loop finds missing and changed files; the size reveals extra ones.
  EXPECT_EQ(tree.size(), expected.size());
}
}  // namespace

TEST(DiscImage, EveryContainerGivesTheSameFiles)
{
  const TemporaryFolder folder;
  const Bytes disc = MakeSampleDisc().Build();
  const std::string iso = folder / "disc.iso";
  WriteWholeFile(iso, disc);

  RunWit("extract " + iso + " " + (folder / "reference"));
  FileTree expected = ReadFileTree(folder / "reference/P-GXQE");
  // The tool adds these files itself; they are not on the disc.
  for (const char* own : {"align-files.txt", "setup.bat", "setup.sh", "setup.txt"})
    expected.erase(own);
  ASSERT_EQ(expected.size(), 17u);

  ExpectSameTree(ExportImage(iso, BlobType::Plain), expected);

  const std::string wbfs = folder / "disc.wbfs";
  RunWit("copy " + iso + " " + wbfs);
  ExpectSameTree(ExportImage(wbfs, BlobType::WBFS), expected);
  // Large images go on in further files, wherever the first one ends.
  const std::string whole = ReadWholeFile(wbfs);
  // The odd offset makes the first file end in the middle of a block, so a read has to continue
  // across the border. The second part is 0x100000 bytes long and the third takes the rest.
  const std::size_t cut = 0x200000 + 0x8123;
  WriteWholeFile(wbfs, whole.substr(0, cut));
  WriteWholeFile(folder / "disc.wbf1", whole.substr(cut, 0x100000));
  WriteWholeFile(folder / "disc.wbf2", whole.substr(cut + 0x100000));
  ExpectSameTree(ExportImage(wbfs, BlobType::WBFS), expected);

  // The tool makes this kind from discs of full length only.
  std::filesystem::resize_file(iso, 1459978240);
  for (const char* method : {"NONE@1", "PURGE@1", "BZIP2@1", "LZMA@20", "LZMA2@1"})
  {
    SCOPED_TRACE(method);
    const std::string wia = folder / "disc.wia";
    RunWit("copy --overwrite --wia=" + std::string(method) + " " + iso + " " + wia);
    ExpectSameTree(ExportImage(wia, BlobType::WIA), expected);
  }

  for (const bool compressed : {false, true})
  {
    // The sample's largest file is longer than the largest chunk, 0x200000, so it spans chunks at
    // each of these sizes.
    for (const u32 chunk_size : {0x8000, 0x20000, 0x200000})
    {
      SCOPED_TRACE(chunk_size);
      WriteWholeFile(folder / "disc.rvz", TestRVZ(disc, compressed, chunk_size).image);
      ExpectSameTree(ExportImage(folder / "disc.rvz", BlobType::RVZ), expected);
    }
  }
}

// A chunk's checksum stands at its end, which may lie far behind the last byte of any file.
TEST(DiscImage, DamageThatOnlyAChecksumShowsFailsTheExport)
{
  const TemporaryFolder folder;
  Bytes disc = MakeSampleDisc().Build();
  const std::string iso = folder / "disc.iso";
  const std::string image = folder / "damaged";
  WriteWholeFile(iso, disc);
  std::filesystem::resize_file(iso, 1459978240);
  RunWit("copy --raw --wia=BZIP2@1 " + iso + " " + (folder / "disc.wia"));
  const std::string wia = ReadWholeFile(folder / "disc.wia");
  // Fills the disc with zeros up to 4 MiB, which makes two chunks of 2 MiB.
  disc.resize(4 << 20);
  const Bytes rvz = TestRVZ(disc, true, 2 << 20).image;

  for (const auto& [sound, type] : {std::pair(wia, BlobType::WIA),
                                    std::pair(std::string(rvz.begin(), rvz.end()), BlobType::RVZ)})
  {
    for (const std::size_t before_end : {0x4000, 0x5000, 0x6000, 0x7000})
    {
      std::string damaged = sound;
      // Flips a single bit. The export has to fail even if the bit belongs to no file's contents.
      damaged[damaged.size() - before_end] ^= 1;
      WriteWholeFile(image, damaged);
      EXPECT_TRUE(ExportImage(image, type).contains("error")) << int(type) << " " << before_end;
    }
  }
}

TEST(DiscImage, PaddingGrowsFromItsSeed)
{
  Bytes disc = MakeSampleDisc().Build();
  Bytes seed;
  // 68 bytes are the 17 words of 32 bits from which the format's generator starts.
  for (u8 i = 1; i <= 68; ++i)
    seed.push_back(i);
  const TemporaryFolder folder;
  // The padding starts at an odd offset and ends at 0x7001, inside the first chunk of 0x8000
  // bytes.
  WriteWholeFile(folder / "disc.rvz", TestRVZ(disc, true, 0x8000, {{0x5001, 0x2000, seed}}).image);

  std::string error;
  const auto blob = DiscIO::OpenBlob(folder / "disc.rvz", &error);
  ASSERT_TRUE(blob) << error;
  Bytes read(disc.size());
  ASSERT_TRUE(blob->Read(0, read.size(), read.data()));
  // Starts one byte later with the same size and so ends one byte behind the disc, which has to be
  // refused.
  EXPECT_FALSE(blob->Read(1, read.size(), read.data()));

  const std::span<u8> padding = std::span(read).subspan(0x5001, 0x2000);
  const Common::SHA1Digest digest = {0x59, 0xa8, 0x74, 0x89, 0x1d, 0xb1, 0xc6, 0x3f, 0xfd, 0xed,
                                     0xe8, 0xfe, 0x5b, 0x6c, 0x9d, 0x0b, 0x51, 0xe9, 0x02, 0x7b};
  EXPECT_EQ(Common::ComputeSHA1(padding), digest);
  // The generated bytes differ from the disc by design. With them replaced, the comparison shows
  // that everything around them is intact.
  std::ranges::copy(std::span(disc).subspan(0x5001, 0x2000), padding.begin());
  EXPECT_TRUE(read == disc);
}
