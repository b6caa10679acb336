/*
 * Saves a DSP program twice, as the bytes it was given and as a readable listing. `DumpMicrocode`
 * prepares the folder and a shared base name, then writes the binary, and tries the listing only
 * if that has worked.
 */
#include "Core/DSP/DSPCodeUtil.h"

#include <filesystem>
#include <string>
#include <vector>

#include "Common/Alert.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/StdioFile.h"
#include "Common/Files/UserPaths.h"
#include "Common/Swap.h"
#include "Core/DSP/DSPDisassembler.h"

namespace DSP::DSPCodeUtil
{
namespace
{
bool WriteBinary(const std::string& path, std::span<const u8> code)
{
  FileUtil::StdioFile file(path, "wb");
  // Closing counts too, since buffered bytes may fail to reach the disk only then.
  if (file.IsOpen() && file.WriteBytes(code.data(), code.size()) && file.Close())
    return true;
  Common::ShowWarning(LogType::Alert, "Can't dump UCode to file '{}'!!", path);
  return false;
}

bool WriteListing(const std::string& path, std::span<const u8> code)
{
  // An odd last byte is left out: 5 bytes make 2 words. Without a whole word there is no listing,
  // and the dump reports failure.
  std::vector<u16> words(code.size() / 2);
  for (std::size_t i = 0; i < words.size(); ++i)
    words[i] = Common::ReadBigEndian<u16>(&code[2 * i]);

  std::string listing;
  return !words.empty() && DSPDisassembler().DisassembleWords(words, listing) &&
         FileUtil::StoreFileContents(path, listing);
}
}  // namespace

bool DumpMicrocode(std::span<const u8> code, u32 crc)
{
  const std::string folder = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::DSPDumps);
  std::error_code error;  // shows when the file is opened
  std::filesystem::create_directories(folder, error);

  const std::string base = folder + fmt::format("DSP_UC_{:08X}", crc);
  return WriteBinary(base + ".bin", code) && WriteListing(base + ".txt", code);
}
}  // namespace DSP::DSPCodeUtil
