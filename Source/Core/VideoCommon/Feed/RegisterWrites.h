#pragma once

#include <span>

#include "Common/Types.h"

// The guest's writes to the GPU, on the video thread. One that changes something first draws the
// pending batch, which belongs to the old state, and then tells all that depends on the register.
// A command draws it too, each time.

/// Stores the bits that the write mask lets through, and opens the mask again.
void WriteBP(u8 reg, u32 value);
/// To consecutive addresses. Words outside the transform unit are dropped.
void WriteXF(u32 address, std::span<const u32> words);
void WriteCP(u8 reg, u32 value);
/// Palettes and preloaded textures. Bytes past the end of the texture memory are dropped.
void WriteTextureMemory(u32 offset, std::span<const u8> bytes);

/// Tells everything as if each register had just been written. For the end of the video start,
/// where a write of 0 would change nothing, and for new settings. No batch may be pending.
void MarkAllRegistersChanged();
