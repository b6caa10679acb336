#include "Common/Random.h"

#include <algorithm>

#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>

#include "Common/Alert.h"

namespace Common::Random
{
namespace
{
class Generator
{
public:
  Generator()
  {
    mbedtls_entropy_init(&m_entropy);
    mbedtls_ctr_drbg_init(&m_generator);
    const int error =
        mbedtls_ctr_drbg_seed(&m_generator, mbedtls_entropy_func, &m_entropy, nullptr, 0);
    ASSERT_MSG(LogType::Alert, error == 0, "The random generator got no seed: {}", error);
  }
  ~Generator()
  {
    mbedtls_ctr_drbg_free(&m_generator);
    mbedtls_entropy_free(&m_entropy);
  }
  Generator(const Generator&) = delete;
  Generator& operator=(const Generator&) = delete;

  void Generate(u8* buffer, std::size_t size)
  {
    while (size != 0)
    {
      const std::size_t part = std::min<std::size_t>(size, MBEDTLS_CTR_DRBG_MAX_REQUEST);
      const int error = mbedtls_ctr_drbg_random(&m_generator, buffer, part);
      ASSERT_MSG(LogType::Alert, error == 0, "The random generator failed: {}", error);
      buffer += part;
      size -= part;
    }
  }

private:
  mbedtls_entropy_context m_entropy;
  mbedtls_ctr_drbg_context m_generator;
};
}  // namespace

void Generate(void* buffer, std::size_t size)
{
  thread_local Generator generator;
  generator.Generate(static_cast<u8*>(buffer), size);
}
}  // namespace Common::Random
