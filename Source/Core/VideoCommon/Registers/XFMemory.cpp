/*
 * Ties the layout of `XFMemory` to the word addresses at compile time, so that `Word` and
 * `SetWord` can reach matrices and registers alike by byte offset. Address 0x1009, for example, is
 * byte 0x4024, where `numChan` lies.
 */
#include "VideoCommon/Registers/XFMemory.h"

#include <cstddef>

static_assert(sizeof(XFLight) == 4 * 16);
static_assert(offsetof(XFMemory, clip_disable) == 4 * XF_CLIP_DISABLE);
static_assert(offsetof(XFMemory, dual_texture) == 4 * XF_DUAL_TEXTURE);
static_assert(offsetof(XFMemory, viewport) == 4 * XF_VIEWPORT);
static_assert(offsetof(XFMemory, numTexGen) == 4 * XF_NUM_TEXGENS);
static_assert(sizeof(XFMemory) == 4 * XF_END);

XFMemory xfmem;

u32 XFMemory::Word(u32 address) const
{
  u32 value;
  std::memcpy(&value, reinterpret_cast<const u8*>(this) + 4 * address, sizeof(value));
  return value;
}

void XFMemory::SetWord(u32 address, u32 value)
{
  std::memcpy(reinterpret_cast<u8*>(this) + 4 * address, &value, sizeof(value));
}
