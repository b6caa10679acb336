#pragma once

#include "VideoBackends/Software/TextureEncoder.h"
#include "VideoCommon/Textures/EFBCopy.h"
#include "VideoCommon/Textures/TextureCacheBase.h"

namespace SW
{
/// The sampler reads guest memory, so that is all that a copy has to reach.
class TextureCache final : public TextureCacheBase
{
  bool CopyEFBToRAM(AbstractStagingTexture& staging, const EFBCopy& copy) override
  {
    return TextureEncoder::Encode(staging, copy);
  }
  void CopyEFBToTexture(TCacheEntry&, const EFBCopy&) override {}
};
}  // namespace SW
