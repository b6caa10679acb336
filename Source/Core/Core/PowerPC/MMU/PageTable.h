#pragma once

#include "Common/Types.h"

// The guest's page table, as its processor reads it: groups of eight entries of two big-endian
// words.
namespace PowerPC
{
constexpr u32 PTE_SIZE = 8;
constexpr u32 PTES_IN_GROUP = 8;
constexpr u32 PTE_GROUP_SIZE = PTE_SIZE * PTES_IN_GROUP;

constexpr u32 PTE1_VALID = 0x80000000;
constexpr u32 PTE1_SECONDARY = 0x40;  // stands in the group of the complemented hash
constexpr u32 PTE1_PAGE_INDEX = 0x3F;

constexpr u32 PTE2_PAGE = 0xFFFFF000;
constexpr u32 PTE2_REFERENCED = 0x100;
constexpr u32 PTE2_CHANGED = 0x80;
constexpr u32 PTE2_UNCACHED = 0x60;  // write-through or inhibited; the same bits in a BAT register

constexpr u32 SEGMENT_DIRECT_STORE = 0x80000000;
constexpr u32 SEGMENT_NO_EXECUTE = 0x10000000;
constexpr u32 SEGMENT_VSID = 0x00FFFFFF;

// Beside the physical page in `MMU::m_page_mappings`. Of two entries for a page the one with the
// smaller priority counts: primary before secondary, then the lower slot.
constexpr u32 PAGE_MAPPABLE = 0x800;  // the host may have a view of the page
constexpr u32 PAGE_PRIORITY = 0x7FF;
}  // namespace PowerPC
