#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace DiscIO
{
class BlobReader;
class FileSystemGCWii;

/// Where a GameCube disc keeps what the console reads before any file.
struct SystemArea
{
  const char* name;  // as a file of an extracted disc
  u64 offset;
  u64 size;
};

/// A GameCube disc. One thread at a time.
class Volume
{
public:
  explicit Volume(std::unique_ptr<BlobReader> blob);
  ~Volume();

  /// The six characters that name the game and its release.
  const std::string& GetGameID() const { return m_game_id; }
  const std::string& GetInternalName() const { return m_internal_name; }
  const BlobReader& GetBlob() const { return *m_blob; }
  BlobReader& GetBlob() { return *m_blob; }

  bool Read(u64 offset, u64 size, u8* out);

  /// Null with a text in `error` when the disc has no sound file table.
  std::unique_ptr<FileSystemGCWii> LoadFileSystem(std::string* error);
  /// Header, boot settings, loader, executable and file table. Empty with a text in `error`.
  std::vector<SystemArea> FindSystemAreas(std::string* error);

private:
  friend std::unique_ptr<Volume> OpenVolume(const std::string& path, std::string* error);
  bool LoadHeader();

  std::unique_ptr<BlobReader> m_blob;
  std::string m_game_id;
  std::string m_internal_name;
};

/// Opens the disc in an image of any supported kind. Null with a text in `error`.
std::unique_ptr<Volume> OpenVolume(const std::string& path, std::string* error);
}  // namespace DiscIO
