/*
 * Computes SHA-256 with OpenSSL, for bytes in memory or for a file read piece by piece. Both ways
 * feed one hash object, which remembers a failed step, skips the later ones and reports it when
 * the digest is asked for.
 */
#include "launcher/game/Sha256.h"

#include <array>
#include <fstream>
#include <memory>
#include <vector>

#include <openssl/evp.h>

namespace Launcher
{
namespace
{
constexpr std::size_t READ_SIZE = 1024 * 1024;

class Sha256
{
public:
  Sha256() : m_good(m_context && EVP_DigestInit_ex(m_context.get(), EVP_sha256(), nullptr) == 1) {}

  void Add(const void* data, std::size_t size)
  {
    m_good = m_good && EVP_DigestUpdate(m_context.get(), data, size) == 1;
  }

  std::optional<std::string> Finish()
  {
    std::array<u8, 32> digest;
    if (!m_good || EVP_DigestFinal_ex(m_context.get(), digest.data(), nullptr) != 1)
      return std::nullopt;

    std::string text;
    for (const u8 byte : digest)
    {
      // High half first: 0xA7 becomes "a7".
      text += "0123456789abcdef"[byte >> 4];
      text += "0123456789abcdef"[byte & 15];
    }
    return text;
  }

private:
  std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> m_context{EVP_MD_CTX_new(),
                                                                    &EVP_MD_CTX_free};
  // Must stay below `m_context`: members are initialised in this order, and the constructor reads
  // the context here.
  bool m_good;
};
}  // namespace

std::string Sha256Hex(std::span<const u8> data)
{
  Sha256 hash;
  hash.Add(data.data(), data.size());
  // Throws `std::bad_optional_access` if OpenSSL failed at some step.
  return hash.Finish().value();
}

std::optional<std::string> HashFileSha256(const std::filesystem::path& file,
                                          const std::function<bool(u64 size)>& on_read)
{
  std::ifstream stream(file, std::ios::binary);
  if (!stream)
    return std::nullopt;

  Sha256 hash;
  std::vector<char> buffer(READ_SIZE);
  while (stream)
  {
    // The last piece is usually short and sets the end and fail flags, yet `gcount` still counts
    // its bytes, so they are hashed before the loop ends.
    stream.read(buffer.data(), std::streamsize(buffer.size()));
    const std::size_t size = std::size_t(stream.gcount());
    hash.Add(buffer.data(), size);
    if (on_read && !on_read(size))
      return std::nullopt;
  }
  // A read error sets the bad flag, the end of the file only the other two.
  if (stream.bad())
    return std::nullopt;
  return hash.Finish();
}
}  // namespace Launcher
