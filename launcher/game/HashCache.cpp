/*
 * Gives a folder one fingerprint of its files and spares reading them again while nothing changed.
 * The files are listed with their sizes and write times, and the hash of that listing is the key
 * under which the fingerprint is kept in a small text file. When the key matches, the kept
 * fingerprint is returned; otherwise the contents are hashed and the text file is replaced.
 */
#include "launcher/game/HashCache.h"

#include <algorithm>
#include <chrono>
#include <sstream>
#include <vector>

#include "Common/Files/FileUtil.h"
#include "Common/Swap.h"
#include "launcher/game/Sha256.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

struct FileListingEntry
{
  std::string relative_path;
  fs::path full_path;
  u64 size;
  s64 last_write_time;  // nanoseconds since 1970
};

/// Text and big-endian numbers one after another, to be hashed.
class HashInput
{
public:
  void Add(u64 number)
  {
    // With 3 bytes held, the vector grows to 11 and the number goes to index 3. data() is asked
    // after the resize, which may move the bytes.
    m_bytes.resize(m_bytes.size() + sizeof(number));
    Common::WriteBigEndian<u64>(m_bytes.data() + m_bytes.size() - sizeof(number), number);
  }
  void Add(std::string_view text) { m_bytes.insert(m_bytes.end(), text.begin(), text.end()); }
  std::string Hash() const { return Sha256Hex(m_bytes); }

private:
  std::vector<u8> m_bytes;
};

std::optional<std::vector<FileListingEntry>> ListFiles(const fs::path& folder)
{
  std::error_code error;
  if (!fs::is_directory(folder, error))
    return std::nullopt;

  std::vector<FileListingEntry> files;
  fs::recursive_directory_iterator walk(folder, fs::directory_options::skip_permission_denied,
                                        error);
  for (; !error && walk != fs::end(walk); walk.increment(error))
  {
    std::error_code no_status;
    // An entry whose status can't be read is left out, whereas a regular file without a readable
    // size or time fails the whole listing.
    if (!walk->is_regular_file(no_status))
      continue;

    const u64 size = walk->file_size(error);
    if (error)
      return std::nullopt;
    const fs::file_time_type time = walk->last_write_time(error);
    if (error)
      return std::nullopt;
    const auto since_1970 = std::chrono::file_clock::to_sys(time).time_since_epoch();
    files.push_back({walk->path().lexically_relative(folder).generic_string(), walk->path(), size,
                     std::chrono::duration_cast<std::chrono::nanoseconds>(since_1970).count()});
  }
  // An error ends the loop just as the last file does, and a listing cut short must not get a
  // fingerprint.
  if (error)
    return std::nullopt;

  // By bytes: paths as such would compare folder by folder and put "a/b" before "a-b".
  std::ranges::sort(files, {}, &FileListingEntry::relative_path);
  return files;
}

std::string HashListing(const std::vector<FileListingEntry>& files)
{
  HashInput input;
  for (const FileListingEntry& file : files)
  {
    // The length goes first, so that the end of a path can't be mistaken for the start of the
    // number after it.
    input.Add(file.relative_path.size());
    input.Add(file.relative_path);
    input.Add(file.size);
    input.Add(u64(file.last_write_time));
  }
  return input.Hash();
}

// Write times are left out here, so two copies of a game made at different times get the same
// fingerprint.
std::optional<std::string> HashContents(const std::vector<FileListingEntry>& files,
                                        const ByteProgress& progress)
{
  u64 total = 0;
  for (const FileListingEntry& file : files)
    total += file.size;

  u64 done = 0;
  const auto on_read = [&](u64 size)
  {
    done += size;
    return !progress || progress(done, total);
  };

  HashInput input;
  for (const FileListingEntry& file : files)
  {
    const std::optional<std::string> digest = HashFileSha256(file.full_path, on_read);
    if (!digest)
      return std::nullopt;
    input.Add(file.relative_path.size());
    input.Add(file.relative_path);
    input.Add(file.size);
    input.Add(*digest);
  }
  return input.Hash();
}

std::optional<std::string> ReadCache(const fs::path& cache_file, const std::string& listing_key)
{
  std::string text;
  if (!FileUtil::LoadFileContents(cache_file, &text))
    return std::nullopt;

  std::istringstream words(text);
  std::string version, key, fingerprint;
  if (!(words >> version >> key >> fingerprint))
    return std::nullopt;
  // A mismatch means hashing anew. A SHA-256 digest has 32 bytes and so 64 hex digits; a text of
  // another length isn't one.
  if (version != "v1" || key != listing_key || fingerprint.size() != 64)
    return std::nullopt;
  return fingerprint;
}
}  // namespace

std::optional<std::string> UpdateHashCache(const fs::path& folder, const ByteProgress& progress)
{
  // Listed before the contents are read: a file that is written to meanwhile has another time at
  // the next check, and the key no longer matches.
  const std::optional<std::vector<FileListingEntry>> files = ListFiles(folder);
  if (!files)
    return std::nullopt;
  const std::string listing_key = HashListing(*files);

  // A folder given with a trailing separator has no last component, and so no cache.
  const std::string name = folder.filename();
  // Beside the folder, not in it, where the cache would change the very listing that its key is
  // made from.
  const fs::path cache_file = folder.parent_path() / ("." + name + ".sha256-cache");
  if (!name.empty())
  {
    if (const std::optional<std::string> fingerprint = ReadCache(cache_file, listing_key))
      return fingerprint;
  }

  const std::optional<std::string> fingerprint = HashContents(*files, progress);
  // A cache that can't be written costs time at the next start, nothing else.
  if (fingerprint && !name.empty())
    FileUtil::ReplaceFileContents(cache_file, "v1 " + listing_key + " " + *fingerprint + "\n");
  return fingerprint;
}
}  // namespace Launcher
