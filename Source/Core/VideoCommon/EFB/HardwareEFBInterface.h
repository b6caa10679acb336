#pragma once

#include "VideoCommon/EFB/EFBInterface.h"

/// For the backends that draw on a GPU: converts between the guest's pixels and the texels that the
/// framebuffer manager holds.
class HardwareEFBInterface final : public EFBInterfaceBase
{
public:
  void ReinterpretPixelData(EFBReinterpretType type) override;
  void PokeColor(u16 x, u16 y, u32 color) override;
  void PokeDepth(u16 x, u16 y, u32 depth) override;

private:
  u32 PeekColorInternal(u16 x, u16 y) override;
  u32 PeekDepthInternal(u16 x, u16 y) override;
};
