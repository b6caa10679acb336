#include "VideoCommon/Registers/CPMemory.h"

CPState g_cp_state;

CoordinateFormat AttributeGroup::TexCoord(u32 coordinate) const
{
  if (coordinate == 0)
    return {a >> 21 & 0x1FF};

  // The other seven follow each other through word B, less its top bit, and word C.
  const u64 formats = u64(c) << 31 | (b & 0x7FFFFFFF);
  return {u32(formats >> (9 * (coordinate - 1))) & 0x1FF};
}
