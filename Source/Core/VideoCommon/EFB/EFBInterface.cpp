/*
 * Answers the CPU's reads of single pixels after checking the setting and the bounds.
 */
#include "VideoCommon/EFB/EFBInterface.h"

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoCommon/Fifo/PixelEngine.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/VideoSettings.h"

bool EFBInterfaceBase::MayAccess(u16 x, u16 y)
{
  return IsEFBAccessEnabled() && x < EFB_WIDTH && y < EFB_HEIGHT;
}

u32 EFBInterfaceBase::PeekColor(u16 x, u16 y)
{
  if (!MayAccess(x, y))
    return 0;
  const u32 color = PeekColorInternal(x, y);
  const u32 mode = Core::System::GetInstance().GetPixelEngine().m_alpha_read & 3;
  // Mode 2 keeps the stored alpha, 1 makes it opaque and 0 clears it: 0x80123456 reads as
  // 0x80123456, 0xFF123456 or 0x00123456. Mode 3 warns and then reads as 0.
  if (mode == 2)
    return color;
  if (mode == 1)
    return color | 0xFF000000;
  if (mode != 0)
    Common::ShowWarning(LogType::Video, "Invalid PE alpha read mode: {}", mode);
  return color & 0x00FFFFFF;
}

u32 EFBInterfaceBase::PeekDepth(u16 x, u16 y)
{
  return MayAccess(x, y) ? PeekDepthInternal(x, y) : 0;
}
