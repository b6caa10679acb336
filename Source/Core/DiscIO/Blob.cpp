/*
 * Opens a disc image by its first four bytes: WBFS, WIA and RVZ files go to readers of their own,
 * and a file with any other beginning is served byte for byte as the disc itself. The open file is
 * handed on by move.
 */
#include "DiscIO/Blob.h"

#include <cerrno>
#include <string_view>
#include <system_error>
#include <utility>

#include "Common/Files/DirectIOFile.h"
#include "DiscIO/WBFSBlob.h"
#include "DiscIO/WIABlob.h"

namespace DiscIO
{
namespace
{
/// The file is the disc.
class PlainBlob final : public BlobReader
{
public:
  explicit PlainBlob(FileUtil::DirectIOFile file)
      : m_file(std::move(file)), m_size(m_file.GetSize())
  {
  }

  BlobType GetBlobType() const override { return BlobType::Plain; }
  u64 GetDataSize() const override { return m_size; }
  u64 GetBlockSize() const override { return 0; }
  bool Read(u64 offset, u64 size, u8* out) override
  {
    // Written as a subtraction because `offset + size` could wrap. With `m_size` 100, a read of 20
    // at 90 fails, since 20 is more than the 10 left.
    return offset <= m_size && size <= m_size - offset && m_file.ReadAt(offset, out, size);
  }

private:
  FileUtil::DirectIOFile m_file;
  u64 m_size;
};
}  // namespace

std::unique_ptr<BlobReader> OpenBlob(const std::string& path, std::string* error)
{
  FileUtil::DirectIOFile file(path, FileUtil::DirectIOFile::Access::Read);
  char magic[4];
  if (!file.IsOpen() || !file.ReadAt(0, magic, sizeof(magic)))
  {
    *error = "can't read " + path + ": " +
             (file.IsOpen() && errno == ENODATA ? "the file is too short"
                                                : std::generic_category().message(errno));
    return nullptr;
  }

  // The length is given because `magic` has no terminating zero.
  const std::string_view name(magic, sizeof(magic));
  if (name == "WBFS")
    return OpenWBFS(std::move(file), path, error);
  if (name == "WIA\x01" || name == "RVZ\x01")
    return OpenWIA(std::move(file), error);
  return std::make_unique<PlainBlob>(std::move(file));
}
}  // namespace DiscIO
