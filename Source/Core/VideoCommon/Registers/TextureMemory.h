#pragma once

#include <array>

#include "Common/Types.h"

constexpr u32 TMEM_SIZE = 1024 * 1024;

/// The GPU's own memory for palettes and preloaded textures (TMEM). Video thread only.
extern std::array<u8, TMEM_SIZE> g_texture_memory;
