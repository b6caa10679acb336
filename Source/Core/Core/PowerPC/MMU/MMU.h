#pragma once

#include <array>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Common/Swap.h"
#include "Common/Types.h"
#include "Core/PowerPC/PowerPCState.h"

struct WriteObserver;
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
class MemoryBreakPoints;
class PowerPCManager;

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

  /// Forgets the guest's translation, for the machine's stop.
  void Shutdown();

  // The guest's accesses, of u8, u16, u32 and u64. They may raise exceptions, reach the hardware
  // and stop the CPU; the caller tells by the pending exceptions. A failed read gives 0.
  template <typename T>
  T Read(u32 address);
  template <typename T>
  void Write(T value, u32 address);

  u8 ReadU8(u32 address) { return Read<u8>(address); }
  u16 ReadU16(u32 address) { return Read<u16>(address); }
  u32 ReadU32(u32 address) { return Read<u32>(address); }
  u64 ReadU64(u32 address) { return Read<u64>(address); }
  void WriteU8(u32 value, u32 address) { Write(u8(value), address); }
  void WriteU16(u32 value, u32 address) { Write(u16(value), address); }
  void WriteU32(u32 value, u32 address) { Write(value, address); }
  void WriteU64(u64 value, u32 address) { Write(value, address); }
  void WriteU16Swapped(u32 value, u32 address) { Write(Common::SwapBytes(u16(value)), address); }
  void WriteU32Swapped(u32 value, u32 address) { Write(Common::SwapBytes(value), address); }
  void WriteU64Swapped(u64 value, u32 address) { Write(Common::SwapBytes(value), address); }

  /// Raises an ISI on a fault.
  u32 FetchInstruction(u32 address)
  {
    if (const u8* const word = m_state.instruction_cache.FindInLastLine(address)) [[likely]]
      return Common::ReadBigEndian<u32>(word);
    return FetchFromNewLine(address);
  }
  /// Raises nothing.
  InstructionFetch TryFetchInstruction(u32 address);
  void RaiseInstructionStorageFault(u32 address);

  void ClearDataCacheBlock(u32 address);
  void FlushDataCacheBlock(u32 address);
  void InvalidateDataCacheBlock(u32 address);
  void StoreDataCacheBlock(u32 address);
  void CopyMemoryToLockedCache(u32 l1_address, u32 memory_address, u32 block_count);
  void CopyLockedCacheToMemory(u32 memory_address, u32 l1_address, u32 block_count);

  // A debugger's accesses: no exceptions, no memory checks, no hardware. Faults read as 0.
  template <typename T>
  T HostRead(const Core::CPUThreadGuard& guard, u32 address);
  u8 HostReadU8(const Core::CPUThreadGuard& guard, u32 a) { return HostRead<u8>(guard, a); }
  u16 HostReadU16(const Core::CPUThreadGuard& guard, u32 a) { return HostRead<u16>(guard, a); }
  u32 HostReadU32(const Core::CPUThreadGuard& guard, u32 a) { return HostRead<u32>(guard, a); }
  u64 HostReadU64(const Core::CPUThreadGuard& guard, u32 a) { return HostRead<u64>(guard, a); }
  u32 HostReadInstruction(const Core::CPUThreadGuard& guard, u32 address);
  void HostWriteU8(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU16(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU32(const Core::CPUThreadGuard& guard, u32 value, u32 address);
  void HostWriteU64(const Core::CPUThreadGuard& guard, u64 value, u32 address);
  u8 HostPhysicalReadU8(const Core::CPUThreadGuard& guard, u32 address);
  void HostPhysicalWriteU8(const Core::CPUThreadGuard& guard, u8 value, u32 address);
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
  /// Whether the host gets a view of the address's page once the guest has used it.
  bool MayHavePageView(u32 address) const;

  /// Through the BATs, else through the page table. Whether the MSR has translation on is the
  /// caller's question.
  template <TranslationFlag flag>
  TranslationOutcome Translate(u32 address);
  TranslationOutcome TranslateForDataPeek(u32 address);
  TranslationOutcome TranslateForDataWrite(u32 address);
  TranslationOutcome TranslateForFetch(u32 address);
  std::optional<u32> HostTranslateDataAddress(u32 address);

  // What the recompiler asks to choose its fast paths.
  bool CanUseDirectGatherPipeWrite(u32 address) const;
  u32 GetDirectMMIOAddress(u32 address, u32 access_bits) const;  // 0 for no
  bool CanUseFastRAMAccess(u32 address, u32 access_bits) const;
  ICacheTranslation TranslateForInstructionCache(u32 address);
  /// The address of a cache instruction, `icbi` included, is one of data.
  ICacheTranslation TranslateForCacheInstruction(u32 address);
  const BatTable& GetInstructionBATTable() const { return m_instruction_bat_table; }
  const BatTable& GetDataBATTable() const { return m_data_bat_table; }

private:
  /// Who accesses memory. A debugger never reaches the hardware, and leaves the caches' lines as
  /// they are.
  enum class Requester
  {
    Guest,
    Host,
  };

  /// Where a physical address stands, outside the hardware's range.
  struct Place
  {
    u8* data = nullptr;
    u32 offset = 0;
    bool cacheable = false;
    u32 cached_address = 0;
    const WriteObserver* observer = nullptr;
  };

  // Translation.
  void FillBATTable(BatTable& table, u32 first_spr);
  void FillFakeVMEMBATs(BatTable& table, u32 start);
  void RebuildBATTable(BatTable& table, u32 first_spr, u32 first_spr_of_second_set);
  template <TranslationFlag flag>
  TranslationOutcome WalkPageTable(u32 address);
  template <TranslationFlag flag>
  u32 UpdatePageTableEntry(u32 entry_address, u32 pte1, u32 pte2);
  void RaiseDataStorageFault(u32 address, bool write);

  // Accesses, from the outermost layer to the innermost.
  template <typename T>
  u8* FindPlainRAM(u32 address) const;
  u32 FetchFromNewLine(u32 address);
  template <typename T>
  T ReadTheLongWay(u32 address);
  template <typename T>
  void WriteTheLongWay(T value, u32 address);
  template <typename T>
  T ReadTranslated(u32 address);
  void WriteTranslated(Requester requester, u32 address, u32 value, u32 size);
  template <Requester requester, typename T>
  T ReadPhysical(u32 address, bool uncached = false);
  void WritePhysical(Requester requester, u32 address, u32 value, u32 size, bool uncached = false);
  void WriteUncachedUnits(Requester requester, u32 address, u32 value, u32 size);
  template <typename T>
  T ReadHardware(u32 address);
  bool WriteHardware(u32 address, u32 value, u32 size);
  u32 PeekFrameBuffer(u32 address);
  void PokeFrameBuffer(u32 value, u32 address);
  Place FindPlace(u32 physical_address) const;
  void ReportUnresolved(Requester requester, bool write, u32 address);
  bool IsStoppedByMemoryCheck(u32 address, u64 value, bool write, u32 size);
  void BreakOnPanic();
  std::optional<u32> TranslateCacheBlock(u32 address, bool raise_fault);

  // The host's views of pages.
  template <typename Function>
  void ForEachPageOfEntry(u32 pte1, u32 offset, Function function) const;
  void MapPageTableEntry(u32 pte1, u32 pte2, u32 offset);
  void UpdatePageViews(u32 offset, u32 pte1, u32 pte2);
  void ForgetPageTableEntry(std::span<const u8> table, u32 offset, bool* second_pass);
  void UpdatePageTableMappings(std::span<const u8> table);
  void ReparsePageTable();
  void DropPageTableMappings();

  Core::System& m_system;
  Memory::MemoryManager& m_memory;
  PowerPCManager& m_power_pc;
  PowerPCState& m_state;
  MemoryBreakPoints& m_memory_checks;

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
