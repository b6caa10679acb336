#pragma once

#include <bitset>

#include "Common/Types.h"

/// The emulated GPU caches texels in its texture memory. A unit whose texture fits there goes on
/// sampling it, whatever happens to main memory, and games rely on that. This keeps track of which
/// units are in that position. Video thread only.
namespace TextureMemoryState
{
/// The region of texture memory that one of a unit's two banks takes.
struct BankConfig
{
  u32 width_code = 0;
  u32 height_code = 0;
  u32 base = 0;
  u32 size = 0;  // 0: not in use

  bool Overlaps(const BankConfig& other) const;
};

void Init();
void InvalidateAll();
/// After a write to one of the unit's registers in `bpmem`: takes over its banks, and makes it
/// invalid.
void OnUnitChanged(u32 unit);

/// The unit's texture has been loaded.
void Bind(u32 unit, u32 blocks_wide, u32 blocks_high, bool mipmapped, bool is_32_bit);
/// After all textures of a draw are bound: units that share texture memory evict each other.
void FinalizeBinds(std::bitset<8> used_units);

/// The unit's registers still describe the texture that was last bound to it.
bool IsValid(u32 unit);
/// And all of that texture stays in texture memory.
bool IsCached(u32 unit);
}  // namespace TextureMemoryState
