#include "Common/Crypto/SHA1.h"

#include <mbedtls/sha1.h>

namespace Common
{
SHA1Digest ComputeSHA1(std::span<const u8> data)
{
  SHA1Digest digest;
  mbedtls_sha1_ret(data.data(), data.size(), digest.data());
  return digest;
}
}  // namespace Common
