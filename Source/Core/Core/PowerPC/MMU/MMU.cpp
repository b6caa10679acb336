/*
 * Turns the guest's effective addresses into physical ones. The BAT registers are unrolled into
 * two flat tables, for data and for instructions; `Translate` looks there first and, where no BAT
 * maps the address, goes on to the TLB and then to the hashed page table in guest memory. The
 * tables and the base and mask from SDR1 are derived from registers, so the rebuild and apply
 * methods have to run after the guest changes those. They also discard what rested on the old
 * mapping, such as the remembered instruction line, the recompiler's knowledge and the host's page
 * views. The queries at the end use the data table to tell the recompiler where a direct access
 * will do.
 */
#include "Core/PowerPC/MMU/MMU.h"

#include "Common/Alert.h"
#include "Core/HW/CPU.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/PageTable.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace PowerPC
{
namespace
{
constexpr u32 HID4_SECOND_BAT_SET = 0x02000000;
constexpr u32 FAKE_VMEM_ADDRESS = 0x7E000000;
constexpr u32 FAKE_VMEM_BLOCKS = 2048;  // 256 MiB
constexpr u32 LAST_BAT_BLOCK = 0xFFFE0000;

constexpr bool IsFetch(TranslationFlag flag)
{
  return flag == TranslationFlag::Fetch || flag == TranslationFlag::FetchPeek;
}

constexpr bool IsPeek(TranslationFlag flag)
{
  return flag == TranslationFlag::DataPeek || flag == TranslationFlag::FetchPeek;
}

template <TranslationFlag flag>
TLBEntry& GetTLBEntry(PowerPCState& state, u32 address)
{
  // The low bits of the page number choose the set, which needs `TLB_SETS` to be a power of two.
  return (IsFetch(flag) ? state.instruction_tlb : state.data_tlb)[address >> 12 & (TLB_SETS - 1)];
}

// Fills `outcome` only for `Found`. `UpdateC` means that the page is in the TLB but its change bit
// was still clear: the bit is set here, and the caller must walk the page table to set it there
// too.
template <TranslationFlag flag>
TLBLookupResult LookupTLB(PowerPCState& state, u32 address, u32 vsid, TranslationOutcome* outcome)
{
  TLBEntry& entry = GetTLBEntry<flag>(state, address);
  for (u32 way = 0; way < 2; ++way)
  {
    // The VSID is compared as well as the page, so an entry made under another segment value
    // doesn't match.
    if (entry.tag[way] != address >> 12 || entry.vsid[way] != vsid)
      continue;
    if (flag == TranslationFlag::DataWrite && !(entry.pte2[way] & PTE2_CHANGED))
    {
      entry.pte2[way] |= PTE2_CHANGED;
      return TLBLookupResult::UpdateC;
    }
    // A peek must not alter which way gets replaced next.
    if (!IsPeek(flag))
      entry.recent = way;
    *outcome = {entry.physical_page[way] | (address & 0xFFF), TranslationOutcome::Kind::Page,
                (entry.pte2[way] & PTE2_UNCACHED) != 0};
    return TLBLookupResult::Found;
  }
  return TLBLookupResult::NotFound;
}

template <TranslationFlag flag>
void FillTLB(PowerPCState& state, u32 pte2, u32 address, u32 vsid)
{
  TLBEntry& entry = GetTLBEntry<flag>(state, address);
  // Takes the way that wasn't used last, but way 0 whenever that is empty. From an empty set, the
  // first page goes to way 0 and the second to way 1; the third replaces way 0 unless a hit has
  // made it the recent one since.
  const u32 way = entry.recent != 0 || entry.tag[0] == TLBEntry::INVALID_TAG ? 0 : 1;
  entry.recent = way;
  entry.physical_page[way] = pte2 & PTE2_PAGE;
  entry.pte2[way] = pte2;
  entry.tag[way] = address >> 12;
  entry.vsid[way] = vsid;
}
}  // namespace

MMU::MMU(Core::System& system, Memory::MemoryManager& memory, PowerPCManager& power_pc)
    : m_system(system),
      m_memory(memory),
      m_power_pc(power_pc),
      m_state(power_pc.GetState()),
      m_memory_checks(power_pc.GetMemoryBreakPoints())
{
}

MMU::~MMU() = default;

void MMU::Shutdown()
{
  // An empty copy of the page table also tells `RebuildDataBATTable` that there are no page views
  // to redo.
  m_page_table.clear();
  m_spare_page_table.clear();
  m_page_mappings.clear();
  m_pages_to_unmap.clear();
  m_readonly_pages_to_map.clear();
  m_writeable_pages_to_map.clear();
  m_instruction_bat_table.fill(0);
  m_data_bat_table.fill(0);
}

/// The last block is never plain RAM: an access can begin there and end at address 0, and the
/// host's view doesn't go round.
void MMU::FillBATTable(BatTable& table, u32 first_spr)
{
  // Eight registers make four pairs, the upper one first. Where pairs overlap, the later one
  // overwrites the earlier one's entries.
  for (u32 spr = first_spr; spr < first_spr + 8; spr += 2)
  {
    const u32 upper = m_state.spr[spr], lower = m_state.spr[spr + 1];
    if (!(upper & 3))  // valid for neither supervisor nor user
      continue;
    // The length is a mask of block number bits, not a count. An upper value of 0x80001FFF gives
    // length 0x7FF and effective block 0x4000, so entries 0x4000 to 0x47FF are filled: 2048 blocks
    // or 256 MiB.
    const u32 length = upper >> 2 & 0x7FF;
    const u32 effective = upper >> 17, physical = lower >> 17;
    // Bad setups are only reported. The blocks are still entered below, with the overlapping bits
    // ORed together.
    if (effective & length)
      LogWarning(LogType::PowerPC, "Bad BAT setup: BEPI overlaps BL");
    if (physical & length)
      LogWarning(LogType::PowerPC, "Bad BAT setup: BPRN overlaps BL");
    if ((length + 1) & length)
      LogWarning(LogType::PowerPC, "Bad BAT setup: invalid mask in BL");

    const bool uncached = (lower & PTE2_UNCACHED) != 0;
    for (u32 block = 0; block <= length; ++block)
    {
      // Matters only for a mask with gaps: a length of 0b101 maps blocks 0, 1, 4 and 5 and skips 2
      // and 3.
      if ((block & length) != block)
        continue;
      const u32 from = (effective | block) << BAT_BLOCK_SHIFT;
      const u32 to = (physical | block) << BAT_BLOCK_SHIFT;
      u32 flags = BAT_VALID;
      // Uncached blocks go without the plain RAM flag, so that their accesses take the path that
      // looks at `uncached`. Memory checks are built into the flag too: a change to them has no
      // effect on it until the table is rebuilt.
      if (uncached)
        flags |= BAT_UNCACHED;
      else if (from != LAST_BAT_BLOCK && IsPhysicalRAMAddress(to) &&
               !m_memory_checks.OverlapsRange(from, Memory::BLOCK_SIZE))
        flags |= BAT_PLAIN_RAM;
      table[from >> BAT_BLOCK_SHIFT] = to | flags;
    }
  }
}

// Maps 256 MiB from `start` onto the fake VMEM. The mask makes a smaller buffer repeat: with a
// mask of 0x01FFFFFF, block 256 at offset 0x02000000 gets the same physical block as block 0.
void MMU::FillFakeVMEMBATs(BatTable& table, u32 start)
{
  for (u32 i = 0; i < FAKE_VMEM_BLOCKS; ++i)
  {
    const u32 address = start + i * Memory::BLOCK_SIZE;
    u32 entry = FAKE_VMEM_ADDRESS | BAT_VALID;
    entry |= i * Memory::BLOCK_SIZE & m_memory.GetFakeVMEM().mask;
    if (!m_memory_checks.OverlapsRange(address, Memory::BLOCK_SIZE))
      entry |= BAT_PLAIN_RAM;
    table[address >> BAT_BLOCK_SHIFT] = entry;
  }
}

void MMU::RebuildBATTable(BatTable& table, u32 first_spr, u32 first_spr_of_second_set)
{
  // Starting from nothing removes the blocks of BATs that the guest has since changed or switched
  // off.
  table.fill(0);
  FillBATTable(table, first_spr);
  if (m_system.IsWii() && m_state.spr[SPR_HID4] & HID4_SECOND_BAT_SET)
    FillBATTable(table, first_spr_of_second_set);
  if (m_memory.GetFakeVMEM().data)
  {
    // Last, so that these ranges always win.
    FillFakeVMEMBATs(table, 0x40000000);
    FillFakeVMEMBATs(table, 0x70000000);
  }
}

void MMU::RebuildDataBATTable()
{
  RebuildBATTable(m_data_bat_table, SPR_DBAT0U, SPR_DBAT4U);
  // Needs the finished table. The page table comes after it because a BAT hides the pages beneath
  // it, so new BATs can change which pages count.
  m_memory.UpdateDBATMappings(m_data_bat_table.data());
  if (!m_page_table.empty())
    ReparsePageTable();
  // Recompiled code may contain fast paths that were chosen from the old table's entries.
  m_system.GetJitInterface().ClearBlockCache();
}

void MMU::RebuildInstructionBATTable()
{
  RebuildBATTable(m_instruction_bat_table, SPR_IBAT0U, SPR_IBAT4U);
  // The remembered line is found by effective address without a translation, so it would go on
  // serving the old mapping.
  m_state.instruction_cache.ForgetLastLine();
  m_system.GetJitInterface().ClearBlockCache();
}

void MMU::ApplySDR1()
{
  const u32 mask = m_state.spr[SPR_SDR1] & 0x1FF;
  const u32 origin = m_state.spr[SPR_SDR1] >> 16;
  if (mask & (mask + 1))
    LogWarning(LogType::PowerPC, "Invalid HTABMASK: 0b{:032b}", mask);
  if (origin & mask)
  {
    LogWarning(LogType::PowerPC, "Invalid HTABORG: htaborg=0x{:08x} htabmask=0x{:08x}", origin,
               mask);
  }
  // An SDR1 of 0x00300003 gives the base 0x00300000 and the hash mask 0x0003FFC0, a table of 256
  // KiB. The low six bits of the mask stay clear because a group takes 64 bytes.
  m_state.page_table_base = origin << 16;
  m_state.page_table_hash_mask = mask << 16 | 0xFFC0;
  m_state.instruction_cache.ForgetLastLine();
  m_system.GetJitInterface().ForgetPages(std::nullopt);
  RefreshPageTableMappings();
}

// Works on whole sets: the page's tag isn't compared, so other pages that share the set are
// dropped from both TLBs as well.
void MMU::InvalidateTLBEntry(u32 address)
{
  const u32 set = address >> 12 & (TLB_SETS - 1);
  m_state.data_tlb[set].Invalidate();
  m_state.instruction_tlb[set].Invalidate();
  m_state.instruction_cache.ForgetLastLine();
  m_system.GetJitInterface().ForgetPages(address);
  // With data translation off, the refresh is put off and only marked as due.
  if (m_state.msr & MSR_DR)
    RefreshPageTableMappings();
  else
    m_state.page_table_refresh_due = true;
}

template <TranslationFlag flag>
TranslationOutcome MMU::Translate(u32 address)
{
  const u32 entry =
      (IsFetch(flag) ? m_instruction_bat_table : m_data_bat_table)[address >> BAT_BLOCK_SHIFT];
  if (entry & BAT_VALID)
  {
    // The block comes from the entry without its flags, the low 17 bits from the address. With an
    // entry of 0x00020003, 0x80021234 becomes 0x00021234.
    return {(entry & BAT_ADDRESS_MASK) | (address & (Memory::BLOCK_SIZE - 1)),
            TranslationOutcome::Kind::Block, (entry & BAT_UNCACHED) != 0};
  }
  return WalkPageTable<flag>(address);
}

// The template's body is in this source file, so other files can link only against the kinds
// instantiated here.
template TranslationOutcome MMU::Translate<TranslationFlag::DataPeek>(u32);
template TranslationOutcome MMU::Translate<TranslationFlag::DataRead>(u32);
template TranslationOutcome MMU::Translate<TranslationFlag::DataWrite>(u32);
template TranslationOutcome MMU::Translate<TranslationFlag::Fetch>(u32);
template TranslationOutcome MMU::Translate<TranslationFlag::FetchPeek>(u32);

// Tries the TLB, then the two groups of the page table that can hold the page. Except for peeks, a
// match sets the entry's reference and change bits and is put in the TLB.
template <TranslationFlag flag>
TranslationOutcome MMU::WalkPageTable(u32 address)
{
  const u32 segment = m_state.sr[address >> 28];
  const u32 vsid = segment & SEGMENT_VSID;
  TranslationOutcome outcome;
  const TLBLookupResult lookup = LookupTLB<flag>(m_state, address, vsid, &outcome);
  if (lookup == TLBLookupResult::Found)
    return outcome;
  if (segment & SEGMENT_DIRECT_STORE)
    return {0, TranslationOutcome::Kind::DirectStore};
  if (IsFetch(flag) && segment & SEGMENT_NO_EXECUTE)
    return {0, TranslationOutcome::Kind::PageFault};

  // Peeks read the table as the host does, which leaves the caches' lines as they are.
  constexpr Requester requester = IsPeek(flag) ? Requester::Host : Requester::Guest;
  // The exact first word that a matching entry must have. Comparing it whole checks the valid bit,
  // VSID, page index and hash function at once.
  u32 wanted = PTE1_VALID | vsid << 7 | (address >> 22 & PTE1_PAGE_INDEX);
  u32 hash = (address >> 12 & 0xFFFF) ^ vsid;
  for (int pass = 0; pass < 2; ++pass)
  {
    // For address 0x12345678 and VSID 0x100, the hash is 0x2345 ^ 0x100 = 0x2245. Shifted by 6 it
    // is 0x89140; a hash mask of 0xFFC0 and a base of 0x00300000 then give the group at
    // 0x00309140.
    const u32 group = (m_state.page_table_hash_mask & hash << 6) | m_state.page_table_base;
    for (u32 slot = 0; slot < PTES_IN_GROUP; ++slot)
    {
      const u32 entry_address = group + slot * PTE_SIZE;
      if (ReadPhysical<requester, u32>(entry_address) != wanted)
        continue;
      u32 pte2 = ReadPhysical<requester, u32>(entry_address + 4);
      if constexpr (!IsPeek(flag))
      {
        pte2 = UpdatePageTableEntry<flag>(entry_address, wanted, pte2);
        // After `UpdateC` the page is already in the TLB with its change bit set. Filling again
        // could put it in both ways.
        if (lookup != TLBLookupResult::UpdateC)
          FillTLB<flag>(m_state, pte2, address, vsid);
      }
      return {(pte2 & PTE2_PAGE) | (address & 0xFFF), TranslationOutcome::Kind::Page,
              (pte2 & PTE2_UNCACHED) != 0};
    }
    // The second pass looks in the secondary group, whose hash is the complement of the first; its
    // entries are marked as secondary.
    hash = ~hash;
    wanted |= PTE1_SECONDARY;
  }
  return {0, TranslationOutcome::Kind::PageFault};
}

/// Sets the reference and change bits and returns the entry's new second word.
template <TranslationFlag flag>
u32 MMU::UpdatePageTableEntry(u32 entry_address, u32 pte1, u32 pte2)
{
  // A read leaves the change bit as it was, so that the first write to the page comes back here
  // through `UpdateC`.
  const u32 updated =
      pte2 | PTE2_REFERENCED | (flag == TranslationFlag::DataWrite ? PTE2_CHANGED : 0);
  if (updated == pte2)
    return pte2;
  // Into the cache and memory: the entry was read through the cache, and a line that is written
  // back later would take the bits away again.
  WritePhysical(Requester::Host, entry_address + 4, updated, 4);
  // Page views are keyed to the entry's offset in the table, not to its address.
  if (!m_page_mappings.empty())
    UpdatePageViews(entry_address - m_state.page_table_base, pte1, updated);
  return updated;
}

TranslationOutcome MMU::TranslateForDataPeek(u32 address)
{
  return Translate<TranslationFlag::DataPeek>(address);
}

TranslationOutcome MMU::TranslateForDataWrite(u32 address)
{
  return Translate<TranslationFlag::DataWrite>(address);
}

TranslationOutcome MMU::TranslateForFetch(u32 address)
{
  return Translate<TranslationFlag::Fetch>(address);
}

// Gives nothing for page faults and direct-store segments. It translates even while the MSR has
// translation off, so callers check that first.
std::optional<u32> MMU::HostTranslateDataAddress(u32 address)
{
  const TranslationOutcome outcome = TranslateForDataPeek(address);
  return outcome.Success() ? std::optional(outcome.address) : std::nullopt;
}

void MMU::RaiseDataStorageFault(u32 address, bool write)
{
  // Only MMU mode raises an exception. Otherwise the user is warned and no exception becomes
  // pending, so a caller that tests for one goes on as if the access had worked.
  if (m_system.IsMMUMode())
  {
    // An access in parts fails at the first that does.
    if (m_state.pending_exceptions & EXCEPTION_DSI)
      return;
    m_state.spr[SPR_DSISR] = write ? 0x42000000 : 0x40000000;
    m_state.spr[SPR_DAR] = address;
    m_state.pending_exceptions |= EXCEPTION_DSI;
    return;
  }
  if (write)
  {
    Common::ShowWarning(
        LogType::Alert,
        "Invalid write to {0:#010x}, PC = {1:#010x}.\n\nThe game probably would have crashed on "
        "real hardware. Enable MMU in advanced settings to accurately emulate game crashes.",
        address, m_state.pc);
  }
  else
  {
    Common::ShowWarning(
        LogType::Alert,
        "Invalid read from {0:#010x}, PC = {1:#010x}.\n\nThe game probably would have crashed on "
        "real hardware. Enable MMU in advanced settings to accurately emulate game crashes.",
        address, m_state.pc);
  }
  BreakOnPanic();
}

/// The instruction completes, with a value of 0 if it reads: stopping before it would bring the
/// same alert for ever.
void MMU::BreakOnPanic()
{
  if (m_system.IsPauseOnPanicMode())
    m_system.GetCPU().Break();
}

// Answers yes only for addresses mapped by a BAT; one that goes through the page table gets a no.
bool MMU::CanUseDirectGatherPipeWrite(u32 address) const
{
  if (m_memory_checks.HasAny() || !(m_state.msr & MSR_DR))
    return false;
  const u32 entry = m_data_bat_table[address >> BAT_BLOCK_SHIFT];
  const u32 physical = (entry & BAT_ADDRESS_MASK) | (address & (Memory::BLOCK_SIZE - 1));
  // The valid bit has to be tested as well: an unmapped block has an entry of 0, which would make
  // `physical` the mere offset in the block.
  return entry & BAT_VALID && physical == GPFifo::GATHER_PIPE_PHYSICAL_ADDRESS;
}

u32 MMU::GetDirectMMIOAddress(u32 address, u32 access_bits) const
{
  if (m_memory_checks.HasAny() || !(m_state.msr & MSR_DR) || m_state.data_cache_on)
    return 0;
  const u32 entry = m_data_bat_table[address >> BAT_BLOCK_SHIFT];
  if (!(entry & BAT_VALID))
    return 0;
  const u32 physical = (entry & BAT_ADDRESS_MASK) | (address & (Memory::BLOCK_SIZE - 1));
  // Refuses misaligned accesses: for 32 bits the mask is 3, so an address ending in 2 gets 0. The
  // gather pipe has its own query above.
  if (physical & (access_bits / 8 - 1) || physical == GPFifo::GATHER_PIPE_PHYSICAL_ADDRESS)
    return 0;
  // Compares units of 64 KiB: 0x0C003004 is in page 0x0C00 and qualifies, while 0x0C010000
  // doesn't. No accepted page is 0, so a result of 0 can stand for no.
  const u32 page = physical >> 16;
  const bool is_register =
      page == 0x0C00 || (m_system.IsWii() && (page == 0x0D00 || page == 0x0D80));
  return is_register ? physical : 0;
}

bool MMU::CanUseFastRAMAccess(u32 address, u32 access_bits) const
{
  // With the data cache on, a direct access to memory would miss newer data held in a modified
  // line.
  if (m_memory_checks.HasAny() || !(m_state.msr & MSR_DR) || m_state.data_cache_on)
    return false;
  // An access can straddle two blocks, and both must be plain RAM. For 32 bits at 0x8001FFFE the
  // last byte is at 0x80020001, in the next block.
  const u32 last = address + access_bits / 8 - 1;
  return m_data_bat_table[address >> BAT_BLOCK_SHIFT] & m_data_bat_table[last >> BAT_BLOCK_SHIFT] &
         BAT_PLAIN_RAM;
}

static ICacheTranslation DescribeForInstructionCache(const TranslationOutcome& outcome)
{
  if (!outcome.Success())
    return {};
  return {true, true, outcome.kind == TranslationOutcome::Kind::Block, outcome.address};
}

ICacheTranslation MMU::TranslateForInstructionCache(u32 address)
{
  // Without translation the address is already physical, so the result is valid but neither
  // translated nor from a BAT.
  if (!(m_state.msr & MSR_IR))
    return {true, false, false, address};
  // A peek, so that asking changes neither the TLB nor the page table's reference bits.
  return DescribeForInstructionCache(Translate<TranslationFlag::FetchPeek>(address));
}

ICacheTranslation MMU::TranslateForCacheInstruction(u32 address)
{
  // Depends on data translation, not instruction translation, so the two queries can differ for
  // the same address.
  if (!(m_state.msr & MSR_DR))
    return {true, false, false, address};
  return DescribeForInstructionCache(TranslateForDataPeek(address));
}
}  // namespace PowerPC
