#include "Common/Crypto/SHA1.h"

#include <new>

#include <mbedtls/md.h>

// Only the set-up can fail, for want of memory: the other calls return errors for hardware
// replacements, which the library is built without.
namespace Common
{
static const mbedtls_md_info_t* GetAlgorithm()
{
  return mbedtls_md_info_from_type(MBEDTLS_MD_SHA1);
}

SHA1Digest ComputeSHA1(std::span<const u8> data)
{
  SHA1Digest digest;
  mbedtls_md(GetAlgorithm(), data.data(), data.size(), digest.data());
  return digest;
}

struct SHA1Hasher::State
{
  State()
  {
    mbedtls_md_init(&context);
    if (mbedtls_md_setup(&context, GetAlgorithm(), false) != 0)
      throw std::bad_alloc();
    mbedtls_md_starts(&context);
  }
  ~State() { mbedtls_md_free(&context); }

  mbedtls_md_context_t context;
};

SHA1Hasher::SHA1Hasher() : m_state(std::make_unique<State>()) {}
SHA1Hasher::~SHA1Hasher() = default;
SHA1Hasher::SHA1Hasher(SHA1Hasher&&) noexcept = default;
SHA1Hasher& SHA1Hasher::operator=(SHA1Hasher&&) noexcept = default;

void SHA1Hasher::Update(std::span<const u8> data)
{
  mbedtls_md_update(&m_state->context, data.data(), data.size());
}

SHA1Digest SHA1Hasher::Finish()
{
  SHA1Digest digest;
  mbedtls_md_finish(&m_state->context, digest.data());
  mbedtls_md_starts(&m_state->context);
  return digest;
}
}  // namespace Common
