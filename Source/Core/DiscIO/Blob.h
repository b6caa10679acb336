#pragma once

#include <memory>
#include <string>

#include "Common/Types.h"

namespace DiscIO
{
/// No disc is larger. Sizes in an image beyond it are damage, not data.
constexpr u64 MAX_DISC_SIZE = u64(9) << 30;

enum class BlobType : u8
{
  Plain,
  WBFS,
  WIA,
  RVZ,
};

/// The bytes of a disc, whatever container holds them. One thread at a time.
class BlobReader
{
public:
  virtual ~BlobReader() = default;

  virtual BlobType GetBlobType() const = 0;
  /// Where the stored disc ends.
  virtual u64 GetDataSize() const = 0;
  /// What the container stores as one piece; 0 when any read costs the same.
  virtual u64 GetBlockSize() const = 0;

  /// All of the bytes, or false past the end and for damaged data.
  virtual bool Read(u64 offset, u64 size, u8* out) = 0;
  /// Whether all that was read so far is sound. A container may keep its checksum far behind the
  /// bytes, so whoever hands them on asks this at the end.
  virtual bool ConfirmReads() { return true; }
};

/// Opens an image by its first bytes; its name does not matter. Null with a text in `error`.
std::unique_ptr<BlobReader> OpenBlob(const std::string& path, std::string* error);
}  // namespace DiscIO
