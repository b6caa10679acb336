#pragma once

#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;
class System;
}  // namespace Core
namespace Memory
{
class MemoryManager;
}

namespace PowerPC
{
class PowerPCManager;
struct PowerPCState;

/// For each block of 128 KiB of the effective address space: the physical block and these flags, or
/// 0 where no BAT maps it. Recompiled code reads the entries.
using BatTable = std::array<u32, 0x8000>;
constexpr u32 BAT_BLOCK_SHIFT = 17;
constexpr u32 BAT_VALID = 1;
constexpr u32 BAT_PLAIN_RAM = 2;  // accesses need no check and can use the host's view
constexpr u32 BAT_UNCACHED = 4;   // write-through or inhibited
constexpr u32 BAT_ADDRESS_MASK = 0xFFFFFFF8;

/// The kinds of translation. Peeks change no state.
enum class TranslationFlag : u32
{
  DataPeek = 0,
  DataRead = 1,
  DataWrite = 2,
  Fetch = 3,
  FetchPeek = 4,
};

struct TranslationOutcome
{
  enum class Kind : u8
  {
    Block = 0,  // translated by a BAT
    Page = 1,   // translated by the page table
    DirectStore = 2,
    PageFault = 3,
  };

  u32 address = 0;
  Kind kind = Kind::PageFault;
  bool uncached = false;  // write-through or inhibited

  bool Success() const { return kind <= Kind::Page; }
};

enum class TLBLookupResult
{
  Found = 0,
  NotFound = 1,
  UpdateC = 2,  // the first write to the page: the change bit must reach the page table
};

struct ICacheTranslation
{
  bool valid = false;
  bool translated = false;
  bool from_bat = false;
  u32 physical_address = 0;
};

struct InstructionFetch
{
  bool valid = false;
  bool from_bat = false;  // also without translation
  u32 word = 0;
  u32 physical_address = 0;
};

enum class AddressSpaceKind : u32
{
  Effective = 0,  // translated when the MSR says so
  Physical = 1,
  Virtual = 2,  // translated; nothing is RAM while translation is off
};

/// Translates the guest's addresses and performs its memory accesses. CPU thread only; the `Host`
/// operations are for whoever holds a guard.
class MMU
{
public:
  MMU(Core::System& system, Memory::MemoryManager& memory, PowerPCManager& power_pc);
  ~MMU();

  // The guest's accesses. They may raise exceptions, reach the hardware and stop the CPU.
  u8 ReadU8(u32 address);
  u16 ReadU16(u32 address);
  u32 ReadU32(u32 address);
  u64 ReadU64(u32 address);
  void WriteU8(u32 value, u32 address);
  void WriteU16(u32 value, u32 address);
  void WriteU32(u32 value, u32 address);
  void WriteU64(u64 value, u32 address);
  void WriteU16Swapped(u32 value, u32 address);
  void WriteU32Swapped(u32 value, u32 address);
  void WriteU64Swapped(u64 value, u32 address);

  /// Raises an ISI on a fault.
  u32 FetchInstruction(u32 address);
  /// Raises nothing.
  InstructionFetch TryFetchInstruction(u32 address);

  void ClearDataCacheBlock(u32 address);
  void FlushDataCacheBlock(u32 address);
  void InvalidateDataCacheBlock(u32 address);
  void StoreDataCacheBlock(u32 address);
  void CopyMemoryToLockedCache(u32 l1_address, u32 memory_address, u32 block_count);
  void CopyLockedCacheToMemory(u32 memory_address, u32 l1_address, u32 block_count);

  // A debugger's accesses: no exceptions, no memory checks, no hardware. Faults read as 0.
  u8 HostReadU8(const Core::CPUThreadGuard& guard, u32 address);
  u16 HostReadU16(const Core::CPUThreadGuard& guard, u32 address);
  u32 HostReadU32(const Core::CPUThreadGuard& guard, u32 address);
  u64 HostReadU64(const Core::CPUThreadGuard& guard, u32 address);
  u32 HostReadInstruction(const Core::CPUThreadGuard& guard, u32 address);
  void HostWriteU8(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU16(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU32(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU64(const Core::CPUThreadGuard& guard, u64 value, u32 address);
  std::string HostReadString(const Core::CPUThreadGuard& guard, u32 address,
                             std::size_t max_length = 0);
  std::u16string HostReadU16String(const Core::CPUThreadGuard& guard, u32 address,
                                   std::size_t max_length = 0);

  bool IsPhysicalRAMAddress(u32 address);
  bool IsDataRAMAddress(u32 address);
  bool IsInstructionRAMAddress(u32 address);

  // To be called after the guest has changed the registers.
  void RebuildDataBATTable();
  void RebuildInstructionBATTable();
  void ApplySDR1();
  void SegmentRegistersChanged();
  void InvalidateTLBEntry(u32 address);

  /// Brings the host's views of pages up to date with the guest's page table.
  void RefreshPageTableMappings();

  TranslationOutcome TranslateForDataPeek(u32 address);
  TranslationOutcome TranslateForDataWrite(u32 address);
  TranslationOutcome TranslateForFetch(u32 address);
  std::optional<u32> HostTranslateDataAddress(u32 address);

  // What the recompiler asks to choose its fast paths.
  bool CanUseDirectGatherPipeWrite(u32 address) const;
  u32 GetDirectMMIOAddress(u32 address, u32 access_bits) const;  // 0 for no
  bool CanUseFastRAMAccess(u32 address, u32 access_bits) const;
  ICacheTranslation TranslateForInstructionCache(u32 address);
  const BatTable& GetInstructionBATTable() const { return m_instruction_bat_table; }
  const BatTable& GetDataBATTable() const { return m_data_bat_table; }

private:
  void RebuildBATTable(BatTable& table, u32 first_spr, u32 second_bats_spr);
  void FillBATTable(BatTable& table, u32 first_spr);
  u32 MakePlainBATEntry(u32 logical_address, u32 physical_address) const;
  void ReparsePageTable();

  Core::System& m_system;
  Memory::MemoryManager& m_memory;
  PowerPCManager& m_power_pc;
  PowerPCState& m_state;

  // The host's views of pages. The copy of the guest's page table tells what has changed.
  std::vector<u8> m_page_table, m_spare_page_table;
  std::map<u32, u32> m_page_mappings;  // effective page to physical page, flags and priority
  std::set<u32> m_pages_to_unmap;
  std::map<u32, u32> m_readonly_pages_to_map, m_writeable_pages_to_map;

  BatTable m_instruction_bat_table{};
  BatTable m_data_bat_table{};
};

bool HostIsRAMAddress(const Core::CPUThreadGuard& guard, u32 address,
                      AddressSpaceKind space = AddressSpaceKind::Effective);
bool HostIsInstructionRAMAddress(const Core::CPUThreadGuard& guard, u32 address,
                                 AddressSpaceKind space = AddressSpaceKind::Effective);
}  // namespace PowerPC
