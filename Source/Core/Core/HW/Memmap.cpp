/*
 * Reserves one stretch of host address space for the guest's 32-bit physical and logical ranges,
 * and lays views of a single arena into both, so that one guest byte can be seen at several host
 * addresses. Init maps the regions into the physical range; UpdateDBATMappings and
 * AddGuestPageMapping then show parts of them in the logical range by way of ForEachOverlap and
 * MapIntoLogicalRange. Each view is recorded, since it has to be unmapped with its own address and
 * size before the arena is released. The copy and read functions go through GetHostSpanForAddress
 * and use no logical view.
 */
#include "Core/HW/Memmap.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "Common/Alert.h"
#include "Common/Swap.h"
#include "Core/HW/MMIO.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace Memory
{
namespace
{
constexpr u64 ADDRESS_SPACE_SIZE = 0x100000000;
// Recompiled code adds a displacement of 16 bits to an address without wrapping it around, and then
// reads up to 8 bytes. Nothing may lie there.
constexpr u64 GUARD_SIZE = 0x10000;

// A process has some 65000 mappings, of which a page between unmapped ones takes two. The rest of
// the program needs some as well, and fails without.
constexpr std::size_t MAX_PAGE_VIEWS = 24000;

// Has low bits set that no page-aligned address has, so an unset slot never passes the checks in
// RecordGroupedPage.
constexpr u32 NO_PAGE = 0xFFFFFFFF;
}  // namespace

// With host pages of 0x1000 bytes each guest page gets its own view; with 0x4000, four guest pages
// must fit together first. m_page_mode is computed from m_host_page_size, which therefore has to
// be declared before it.
MemoryManager::MemoryManager(Core::System& system, std::size_t host_page_size)
    : m_host_page_size(u32(host_page_size)),
      m_page_mode(!std::has_single_bit(m_host_page_size) ? PageMode::Unsupported
                  : m_host_page_size > GUEST_PAGE_SIZE   ? PageMode::Grouped
                                                         : PageMode::OneToOne),
      m_system(system)
{
}

MemoryManager::~MemoryManager()
{
  Shutdown();
}

bool MemoryManager::Init()
{
  Shutdown();

  // In the order of m_physical_regions, which is filled by index. The mask gives the backed size:
  // RAM owns 0x01800000 bytes, but 0x02000000 are mapped.
  struct
  {
    Region& region;
    u32 physical_address, size, mask;
    bool active;
  } const regions[] = {
      {m_ram, 0x00000000, 0x01800000, 0x01FFFFFF, true},
      {m_l1_cache, 0xE0000000, 0x00040000, 0x0003FFFF, true},
      // Games that manage their own virtual memory get some that needs no translation.
      {m_fake_vmem, 0x7E000000, 0x02000000, 0x01FFFFFF, !m_system.IsMMUMode()},
      {m_extra_ram, 0x10000000, 0x04000000, 0x03FFFFFF, m_system.IsWii()},
  };

  u32 arena_size = 0;
  for (std::size_t i = 0; i < m_physical_regions.size(); ++i)
  {
    const auto& region = regions[i];
    m_physical_regions[i] = {&region.region, region.physical_address, arena_size, region.active};
    // Inactive regions take no room in the arena. RAM lies at offset 0, the L1 cache at
    // 0x02000000, and the next active region at 0x02040000.
    if (region.active)
      arena_size += region.mask + 1;
  }

  u8* const reserved = m_arena.CreateSegment(arena_size)
                           ? m_arena.Reserve(2 * ADDRESS_SPACE_SIZE + 3 * GUARD_SIZE)
                           : nullptr;
  if (!reserved)
  {
    Shutdown();
    return false;
  }
  m_physical_base = reserved + GUARD_SIZE;
  m_logical_base = m_physical_base + ADDRESS_SPACE_SIZE + GUARD_SIZE;

  for (std::size_t i = 0; i < m_physical_regions.size(); ++i)
  {
    const auto& [region, address, size, mask, active] = regions[i];
    if (!active)
      continue;
    void* const data =
        m_arena.MapViewAt(m_physical_regions[i].arena_offset, mask + 1, m_physical_base + address);
    if (!data)
    {
      Shutdown();
      return false;
    }
    region = {static_cast<u8*>(data), size, mask};
    // Only what the guest owns gets block pointers: for RAM 0x01800000 / 0x20000 = 192 entries,
    // while those for the rest of its backing stay null.
    for (u32 offset = 0; offset < size; offset += BLOCK_SIZE)
      m_physical_blocks[(address + offset) / BLOCK_SIZE] = region.data + offset;
  }
  m_max_page_views = MAX_PAGE_VIEWS;
  m_mmio_mapping = std::make_unique<MMIO::Mapping>();
  return true;
}

// Views go before the arena that backs them. Init also calls this when it fails halfway, so each
// step has to accept what was never set up.
void MemoryManager::Shutdown()
{
  RemoveAllPageTableMappings();
  RemoveAllBlockMappings();
  for (PhysicalRegion& region : m_physical_regions)
  {
    if (region.region && region.region->data)
      m_arena.UnmapViewAt(region.region->data, std::size_t(region.region->mask) + 1);
    if (region.region)
      *region.region = {};
    region = {};
  }
  m_physical_blocks.fill(nullptr);
  m_physical_base = m_logical_base = nullptr;
  m_arena.Release();
  m_mmio_mapping.reset();
}

HostSpan MemoryManager::GetHostSpanForAddress(u32 address) const
{
  // Drops the top two bits, so that 0x80001234 and 0xC0001234 both give 0x00001234; 0x90000010
  // gives 0x10000010, which is offset 0x10 in the extra RAM.
  const u32 physical = address & 0x3FFFFFFF;
  if (physical < m_ram.size)
    return {m_ram.data + physical, m_ram.size - physical};

  const u32 offset = physical & 0x0FFFFFFF;
  if (physical >> 28 == 1 && offset < m_extra_ram.size)
    return {m_extra_ram.data + offset, m_extra_ram.size - offset};

  const PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  Common::ShowWarning(LogType::Alert, "Unknown Pointer {:#010x} PC {:#010x} LR {:#010x}", physical,
                      state.pc, state.spr[PowerPC::SPR_LR]);
  return {nullptr, 0};
}

// The span runs to the end of its region, so a range may not cross into another one. At 0x017FFFF0
// in RAM 0x10 bytes are left, and a size of 0x11 gives null.
u8* MemoryManager::GetPointerForRange(u32 address, std::size_t size) const
{
  const HostSpan span = GetHostSpanForAddress(address);
  if (span.data && span.size < size)
  {
    Common::ShowWarning(LogType::Alert,
                        "Oversized range in GetPointerForRange. {:x} bytes at {:#010x}", size,
                        address);
    return nullptr;
  }
  return span.data;
}

void MemoryManager::CopyFromEmu(void* destination, u32 address, std::size_t size) const
{
  if (size == 0)
    return;
  if (const u8* const source = GetPointerForRange(address, size))
  {
    std::memcpy(destination, source, size);
    return;
  }
  // The destination is left as it was, which is why the read functions start from 0.
  Common::ShowWarning(LogType::Alert, "Invalid range in CopyFromEmu. {:x} bytes from {:#010x}",
                      size, address);
}

void MemoryManager::CopyToEmu(u32 address, const void* source, std::size_t size)
{
  if (size == 0)
    return;
  if (u8* const destination = GetPointerForRange(address, size))
  {
    std::memcpy(destination, source, size);
    return;
  }
  Common::ShowWarning(LogType::Alert, "Invalid range in CopyToEmu. {:x} bytes to {:#010x}", size,
                      address);
}

u8 MemoryManager::ReadU8(u32 address) const
{
  u8 value = 0;
  CopyFromEmu(&value, address, sizeof(value));
  return value;
}

u32 MemoryManager::ReadU32(u32 address) const
{
  u32 value = 0;
  CopyFromEmu(&value, address, sizeof(value));
  // The guest is big-endian: the bytes 12 34 56 78 become 0x12345678 on a little-endian host.
  return Common::SwapBytes(value);
}

void MemoryManager::WriteU32(u32 value, u32 address)
{
  value = Common::SwapBytes(value);
  CopyToEmu(address, &value, sizeof(value));
}

// Clips a range against each active region and passes on what the guest owns of it, with the
// logical address moved by the same distance. Logical 0x80000000 for physical 0x017E0000 and size
// 0x40000 gives one overlap of 0x20000 bytes, as RAM ends at 0x01800000.
template <typename Function>
void MemoryManager::ForEachOverlap(u32 logical_address, u32 physical_address, u64 size,
                                   Function function) const
{
  for (const PhysicalRegion& region : m_physical_regions)
  {
    if (!region.active)
      continue;
    const u64 start = std::max(region.physical_address, physical_address);
    const u64 end =
        std::min(u64(region.physical_address) + region.region->size, u64(physical_address) + size);
    if (start < end)
    {
      function(Overlap{region, u32(start), logical_address + (u32(start) - physical_address),
                       u32(end - start)});
    }
  }
}

void* MemoryManager::MapIntoLogicalRange(const Overlap& overlap, bool writeable)
{
  const PhysicalRegion& region = overlap.region;
  return m_arena.MapViewAt(
      region.arena_offset + (overlap.physical_address - region.physical_address), overlap.size,
      m_logical_base + overlap.logical_address, writeable);
}

void MemoryManager::RemoveAllBlockMappings()
{
  for (const auto& [address, view] : m_block_views)
    m_arena.UnmapViewAt(view.data, view.size);
  m_block_views.clear();
  m_logical_blocks.fill(nullptr);
}

// The table describes the whole logical range anew, so page views go too; they lie in the same
// range and have to be added again afterwards.
void MemoryManager::UpdateDBATMappings(const u32* dbat_table)
{
  RemoveAllPageTableMappings();
  RemoveAllBlockMappings();

  const auto is_plain_ram = [&](u32 block) { return (dbat_table[block] & PowerPC::BAT_PLAIN_RAM); };
  // 64 bits keep the sum below from wrapping: the block after 0xFFFE0000 would be at 0x100000000,
  // which continues nothing.
  const auto get_physical = [&](u32 block)
  { return u64(dbat_table[block] & PowerPC::BAT_ADDRESS_MASK); };

  for (u32 first = 0, next; first < BLOCK_COUNT; first = next)
  {
    next = first + 1;
    if (!is_plain_ram(first))
      continue;
    // As few views as possible: blocks that continue each other share one.
    while (next < BLOCK_COUNT && is_plain_ram(next) &&
           get_physical(next) == get_physical(next - 1) + BLOCK_SIZE)
    {
      ++next;
    }
    MapBlocks(first * BLOCK_SIZE, u32(get_physical(first)), u64(next - first) * BLOCK_SIZE);
  }
}

void MemoryManager::MapBlocks(u32 logical_address, u32 physical_address, u64 size)
{
  ForEachOverlap(
      logical_address, physical_address, size,
      [&](const Overlap& overlap)
      {
        void* const view = MapIntoLogicalRange(overlap, true);
        if (!view)
        {
          Common::ShowWarning(
              LogType::Alert,
              "Memory::UpdateDBATMappings(): Failed to map memory region at 0x{:08X} "
              "(size 0x{:08X}) into logical fastmem region at 0x{:08X}.",
              overlap.physical_address, overlap.size, logical_address);
          return;
        }
        // By its own address: a range that touches two regions has two views.
        m_block_views[overlap.logical_address] = {view, overlap.size};

        const PhysicalRegion& region = overlap.region;
        // Points into the region's own mapping, which lasts until Shutdown, and not into the view.
        u8* const data = region.region->data + (overlap.physical_address - region.physical_address);
        for (u32 offset = 0; offset < overlap.size; offset += BLOCK_SIZE)
          m_logical_blocks[(overlap.logical_address + offset) / BLOCK_SIZE] = data + offset;
      });
}

void MemoryManager::AddGuestPageMapping(u32 logical_address, u32 physical_address, bool writeable)
{
  switch (m_page_mode)
  {
    case PageMode::OneToOne:
      AddPageTableMapping(logical_address, physical_address, writeable, GUEST_PAGE_SIZE);
      break;
    case PageMode::Grouped:
    {
      // Both records are updated before either result is used. The host protects whole host pages,
      // so one read-only guest page makes all of the view read-only.
      const bool complete = RecordGroupedPage(m_grouped_pages, logical_address, physical_address);
      // A page that has become read-only leaves the writeable ones.
      const bool complete_writeable = RecordGroupedPage(m_grouped_writeable_pages, logical_address,
                                                        writeable ? physical_address : NO_PAGE);
      const u32 mask = ~(m_host_page_size - 1);
      if (complete || complete_writeable)
      {
        AddPageTableMapping(logical_address & mask, physical_address & mask, complete_writeable,
                            m_host_page_size);
      }
      break;
    }
    case PageMode::Unsupported:
      break;
  }
}

/// Returns whether the guest pages of the host page now are one host page of physical memory.
bool MemoryManager::RecordGroupedPage(std::map<u32, std::vector<u32>>& pages, u32 logical_address,
                                      u32 physical_address) const
{
  const u32 offset_mask = m_host_page_size - 1;
  std::vector<u32>& group = pages[logical_address & ~offset_mask];
  group.resize(m_host_page_size / GUEST_PAGE_SIZE, NO_PAGE);
  group[(logical_address & offset_mask) / GUEST_PAGE_SIZE] = physical_address;

  // With host pages of 0x4000, logical 0x5000 is slot 1 of group 0x4000. If slot 0 holds 0x8000,
  // slot 1 must hold 0x9000; a slot 0 of 0x9000 fails here, since a view can start only at a host
  // page.
  if (group[0] & offset_mask)
    return false;
  for (u32 i = 1; i < group.size(); ++i)
  {
    if (group[i] != group[0] + i * GUEST_PAGE_SIZE)
      return false;
  }
  return true;
}

void MemoryManager::AddPageTableMapping(u32 logical_address, u32 physical_address, bool writeable,
                                        u32 size)
{
  ForEachOverlap(
      logical_address, physical_address, size,
      [&](const Overlap& overlap)
      {
        // An address that has a view only gets its protection changed; the view shows the memory
        // it was made for until it is removed.
        const auto existing = m_page_views.find(logical_address);
        if (existing != m_page_views.end())
        {
          const View& view = existing->second;
          if (view.data == m_logical_base + overlap.logical_address && view.size == overlap.size &&
              !m_arena.SetViewWritable(view.data, view.size, writeable))
          {
            Common::ShowWarning(
                LogType::Alert,
                "Memory::AddPageTableMapping(): Failed to change protection for memory region at "
                "0x{:08X} (size 0x{:08X}, logical fastmem region at 0x{:08X}).",
                overlap.physical_address, overlap.size, logical_address);
          }
          return;
        }

        // Without a view an access takes the slow way, which is no reason to bother anybody.
        if (m_page_views.size() >= m_max_page_views)
          return;
        if (void* const view = MapIntoLogicalRange(overlap, writeable))
        {
          m_page_views[logical_address] = {view, overlap.size};
          return;
        }
        // The host has no more to give, so there is no sense in asking for each further page.
        m_max_page_views = m_page_views.size();
        // From here on a page gets a view only when another has lost its own, until Init restores
        // the limit.
        Common::ShowWarning(
            LogType::Alert,
            "Memory::AddPageTableMapping(): Failed to map memory region at 0x{:08X} "
            "(size 0x{:08X}) into logical fastmem region at 0x{:08X}.",
            overlap.physical_address, overlap.size, logical_address);
      });
}

void MemoryManager::RemovePageTableMapping(u32 logical_address)
{
  const auto view = m_page_views.find(logical_address);
  if (view == m_page_views.end())
    return;
  m_arena.UnmapViewAt(view->second.data, view->second.size);
  m_page_views.erase(view);
}

void MemoryManager::RemovePageTableMappings(const std::set<u32>& logical_addresses)
{
  // Views are as large as the larger of the two page sizes, so their keys are aligned to it. With
  // host pages of 0x4000, 0x5000 and 0x6000 both become 0x4000, and the second finds nothing left
  // to remove.
  const u32 mask = ~(std::max(m_host_page_size, GUEST_PAGE_SIZE) - 1);
  if (m_page_mode == PageMode::Unsupported)
    return;
  for (const u32 address : logical_addresses)
  {
    // The other guest pages of the host page lose their view too.
    m_grouped_pages.erase(address & mask);
    m_grouped_writeable_pages.erase(address & mask);
    RemovePageTableMapping(address & mask);
  }
}

// Grouped records go with the views; otherwise an old entry could complete a host page after the
// guest's translation has changed.
void MemoryManager::RemoveAllPageTableMappings()
{
  for (const auto& [address, view] : m_page_views)
    m_arena.UnmapViewAt(view.data, view.size);
  m_page_views.clear();
  m_grouped_pages.clear();
  m_grouped_writeable_pages.clear();
}
}  // namespace Memory
