#include "Common/Crypto/SHA1.h"

#include <mbedtls/sha1.h>

// The library's calls return errors for hardware replacements only, which it is built without.
namespace Common
{
SHA1Digest ComputeSHA1(std::span<const u8> data)
{
  SHA1Digest digest;
  mbedtls_sha1_ret(data.data(), data.size(), digest.data());
  return digest;
}

struct SHA1Hasher::State
{
  State()
  {
    mbedtls_sha1_init(&context);
    mbedtls_sha1_starts_ret(&context);
  }
  ~State() { mbedtls_sha1_free(&context); }

  mbedtls_sha1_context context;
};

SHA1Hasher::SHA1Hasher() : m_state(std::make_unique<State>()) {}
SHA1Hasher::~SHA1Hasher() = default;
SHA1Hasher::SHA1Hasher(SHA1Hasher&&) noexcept = default;
SHA1Hasher& SHA1Hasher::operator=(SHA1Hasher&&) noexcept = default;

void SHA1Hasher::Update(std::span<const u8> data)
{
  mbedtls_sha1_update_ret(&m_state->context, data.data(), data.size());
}

SHA1Digest SHA1Hasher::Finish()
{
  SHA1Digest digest;
  mbedtls_sha1_finish_ret(&m_state->context, digest.data());
  mbedtls_sha1_starts_ret(&m_state->context);
  return digest;
}
}  // namespace Common
