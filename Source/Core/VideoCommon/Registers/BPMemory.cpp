/*
 * Keeps the pixel pipeline's registers as one block of 256 words, reached by field name or by
 * register number. The two views agree only while a field lies at four times its number, so the
 * asserts stop the build when a checked one moves.
 */
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/EFBSize.h"

#include <cstddef>
#include <cstring>

static_assert(offsetof(BPMemory, tev_indirect) == 4 * BP_TEV_INDIRECT);
static_assert(offsetof(BPMemory, indirect_reference) == 4 * BP_INDIRECT_REFERENCE);
static_assert(offsetof(BPMemory, depth_mode) == 4 * BP_DEPTH_MODE);
static_assert(offsetof(BPMemory, copy_source) == 4 * BP_COPY_SOURCE);
static_assert(offsetof(BPMemory, copy_stride) == 4 * BP_COPY_STRIDE);
static_assert(offsetof(BPMemory, copy_trigger) == 4 * BP_COPY_TRIGGER);
static_assert(offsetof(BPMemory, scissor_offset) == 4 * BP_SCISSOR_OFFSET);
static_assert(offsetof(BPMemory, texture_banks) == 4 * BP_TEX_MODE0);
static_assert(offsetof(BPMemory, combiners) == 4 * BP_TEV_COMBINERS);
static_assert(offsetof(BPMemory, alpha_test) == 4 * BP_ALPHA_TEST);
static_assert(sizeof(BPMemory) == 4 * 256);

BPMemory bpmem;

u32 BPMemory::Word(u8 reg) const
{
  u32 value;
  std::memcpy(&value, reinterpret_cast<const u8*>(this) + 4 * reg, sizeof(value));
  return value;
}

void BPMemory::SetWord(u8 reg, u32 value)
{
  std::memcpy(reinterpret_cast<u8*>(this) + 4 * reg, &value, sizeof(value));
}

Common::Rectangle<int> BPMemory::CopyRectangle() const
{
  const int left = int(copy_source.x), top = int(copy_source.y);
  // The registers hold the size less one, and the far edges are exclusive: x 600 with
  // `width_minus_1` 99 spans 600 to 700, which the clamp cuts to 640.
  const Common::Rectangle<int> rect{left, top, left + int(copy_size.width_minus_1) + 1,
                                    top + int(copy_size.height_minus_1) + 1};
  return rect.ClampedTo({0, 0, EFB_WIDTH, EFB_HEIGHT});
}

void InitBPMemory()
{
  bpmem = {};
  // The clear leaves the mask at zero, which would let no bit change, so this must follow it.
  bpmem.write_mask = BP_VALUE_MASK;
}
