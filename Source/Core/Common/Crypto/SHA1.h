#pragma once

#include <array>
#include <memory>
#include <span>

#include "Common/Types.h"

namespace Common
{
using SHA1Digest = std::array<u8, 20>;

/// The checksum of old formats; it guards against damage, not against intent.
SHA1Digest ComputeSHA1(std::span<const u8> data);

/// The same for data that arrives in pieces.
class SHA1Hasher
{
public:
  SHA1Hasher();
  ~SHA1Hasher();
  SHA1Hasher(SHA1Hasher&&) noexcept;
  SHA1Hasher& operator=(SHA1Hasher&&) noexcept;

  void Update(std::span<const u8> data);
  /// The digest of all pieces. The hasher then starts anew.
  SHA1Digest Finish();

private:
  struct State;
  std::unique_ptr<State> m_state;
};
}  // namespace Common
