#include "VideoCommon/GraphicsModSystem/Config/FramebufferKey.h"

#include "Common/Hash.h"

static_assert(sizeof(FramebufferKey) == 12, "It is hashed as bytes");

std::size_t FramebufferKeyHash::operator()(const FramebufferKey& key) const
{
  return Common::ComputeAdler32(reinterpret_cast<const u8*>(&key), sizeof(key));
}
