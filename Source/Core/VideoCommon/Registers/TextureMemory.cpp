/*
 * Defines the megabyte of texture memory, aligned to 32 bytes.
 */
#include "VideoCommon/Registers/TextureMemory.h"

alignas(32) std::array<u8, TMEM_SIZE> g_texture_memory;
