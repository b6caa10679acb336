#pragma once

#include <memory>
#include <span>

#include "Common/Types.h"

namespace FileUtil
{
class DirectIOFile;
}

namespace DiscIO
{
/// As WIA and RVZ images number them.
enum class CompressionMethod : u32
{
  None = 0,
  Purge = 1,  // leaves out runs of zeros
  Bzip2 = 2,
  LZMA = 3,
  LZMA2 = 4,
  Zstandard = 5,
};

/// Unpacks compressed pieces of a file, one after the other. The packed side needs a small buffer
/// only, however long the piece is.
class Decompressor
{
public:
  virtual ~Decompressor() = default;

  /// Begins with the piece at `offset`.
  virtual bool Start(const FileUtil::DirectIOFile& file, u64 offset, u64 size) = 0;
  /// The next bytes of the piece: all of them, or false when it is damaged or has no more.
  virtual bool Read(std::span<u8> out) = 0;
  /// Where a checksum follows the data: decodes the rest of the piece, which has `most` bytes at
  /// most. False when the piece is damaged, and with it what `Read` gave.
  virtual bool Finish(u64 /*most*/) { return true; }
};

/// Null for an unknown method or impossible properties.
std::unique_ptr<Decompressor> CreateDecompressor(CompressionMethod method,
                                                 std::span<const u8> properties);
}  // namespace DiscIO
