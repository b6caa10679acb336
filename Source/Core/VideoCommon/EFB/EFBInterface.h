#pragma once

#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"

enum class EFBReinterpretType : u32;

/// The CPU's window into the embedded frame buffer, one pixel at a time. A video backend brings the
/// implementation; coordinates are those of the emulated buffer. Video thread: others come here
/// through `g_gpu_request_queue`.
class EFBInterfaceBase
{
public:
  virtual ~EFBInterfaceBase() = default;

  /// The pixel format has changed, and the buffer's bits stay.
  virtual void ReinterpretPixelData(EFBReinterpretType type) = 0;
  virtual void PokeColor(u16 x, u16 y, u32 color) = 0;  // 0xAARRGGBB
  virtual void PokeDepth(u16 x, u16 y, u32 depth) = 0;  // 24 bits

  /// With the alpha that the pixel engine's read mode says. 0 outside the buffer, and while
  /// the settings forbid the access.
  u32 PeekColor(u16 x, u16 y);
  u32 PeekDepth(u16 x, u16 y);

  /// Any thread.
  static bool MayAccess(u16 x, u16 y);

private:
  virtual u32 PeekColorInternal(u16 x, u16 y) = 0;
  virtual u32 PeekDepthInternal(u16 x, u16 y) = 0;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<EFBInterfaceBase> g_efb_interface;
