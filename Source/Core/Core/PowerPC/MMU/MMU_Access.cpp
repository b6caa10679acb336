/*
 * Carries the loads, stores and instruction fetches of the guest, and the reads and writes of a
 * debugger, from an address to the bytes or the device behind it. A guest load or store first
 * tries a plain pointer into host memory; otherwise it meets the memory checks, is translated if
 * the MSR asks for it, and goes to the physical layer, which picks hardware, data cache or memory.
 * The requester is handed down to that layer, since guest accesses may reach devices and raise
 * exceptions while a debugger's must not. Accesses are split at page borders before translation,
 * as neighbouring pages may lie far apart.
 */
#include <bit>
#include <cstring>

#include "Common/Alert.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/Debugger/RemoteDebugLink.h"
#include "Core/HW/CPU.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/PowerPC/StaticRecompHooks.h"
#include "Core/System.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"

namespace PowerPC
{
namespace
{
constexpr u32 PAGE_MASK = Memory::GUEST_PAGE_SIZE - 1;
constexpr u32 CACHE_LINE_MASK = Cache::LINE_SIZE - 1;
constexpr u32 L1_ADDRESS = 0xE0000000;
constexpr u32 EXTRA_RAM_ADDRESS = 0x10000000;

// Hardware addresses below this belong to the frame buffer, those from here on to the registers
// and the gather pipe.
constexpr u32 FRAME_BUFFER_END = 0x0C000000;
// Bits inside a frame buffer address: this one picks depth instead of color, the next one asks for
// both at once, which is logged and not carried out.
constexpr u32 FRAME_BUFFER_DEPTH = 0x00400000;
constexpr u32 FRAME_BUFFER_DEPTH_AND_COLOR = 0x00800000;

// The mask keeps the top five bits, so this holds from 0x08000000 to 0x0FFFFFFF.
bool IsHardwareAddress(u32 physical_address)
{
  return (physical_address & 0xF8000000) == 0x08000000;
}

bool IsFakeVMEMAddress(u32 physical_address)
{
  return (physical_address & 0xFE000000) == 0x7E000000;
}

// An access that ends right at the border stays inside. With pages of 0x1000 bytes, 4 bytes at
// 0xFFC give 0x1000 and don't cross; at 0xFFE they give 0x1002 and do.
bool CrossesPage(u32 address, u32 size)
{
  return (address & PAGE_MASK) + size > Memory::GUEST_PAGE_SIZE;
}

/// An access that crosses into another page is done byte by byte, since each page has its own
/// place.
template <typename T, typename ReadByte>
T JoinBytes(u32 address, ReadByte read_byte)
{
  T value = 0;
  // The guest is big-endian, so the byte at the lowest address ends up on top: 0x12 and then 0x34
  // make 0x1234.
  for (u32 i = 0; i < sizeof(T); ++i)
    value = T(u64(value) << 8 | read_byte(address + i));
  return value;
}

// A single observer turns the quick writes off for all regions, since a bare host pointer doesn't
// tell which region it belongs to.
bool HasWriteObserver()
{
  return g_ram_write_observer.function || g_l1_write_observer.function ||
         g_fake_vmem_write_observer.function;
}
}  // namespace

/// The quick way: RAM that the host sees in one piece, with no cache, check or observer in between.
/// Null when the access has to take the long way.
template <typename T>
u8* MMU::FindPlainRAM(u32 address) const
{
  // With the cache on, the newest bytes may be in a cache line and not yet in RAM.
  if (m_state.data_cache_on)
    return nullptr;
  const u32 offset = address & (Memory::BLOCK_SIZE - 1);
  // Blocks that are neighbours for the guest need not be so on the host, so the whole access has
  // to fit into one. For a u32 the last offset let through is BLOCK_SIZE - 4.
  if (offset > Memory::BLOCK_SIZE - sizeof(T))
    return nullptr;
  u8* block;
  // Only the untranslated branch asks about memory checks. The logical table therefore has to hold
  // null for a block with a check in it, or the access would miss the check.
  if (m_state.msr & MSR_DR)
    block = m_memory.GetLogicalPageMappingsBase()[address / Memory::BLOCK_SIZE];
  else if (!m_memory_checks.HasAny())
    block = m_memory.GetPhysicalPageMappingsBase()[address / Memory::BLOCK_SIZE];
  else
    return nullptr;
  return block ? block + offset : nullptr;
}

template <typename T>
T MMU::Read(u32 address)
{
  if (const u8* const data = FindPlainRAM<T>(address)) [[likely]]
    return Common::ReadBigEndian<T>(data);
  return ReadTheLongWay<T>(address);
}

// Apart, so that the quick way needs no registers saved.
template <typename T>
[[gnu::noinline]] T MMU::ReadTheLongWay(u32 address)
{
  // The read comes first because the check is given the value. Its answer isn't needed here: on a
  // stop the exception is already pending.
  const T value = ReadTranslated<T>(address);
  IsStoppedByMemoryCheck(address, value, false, sizeof(T));
  return value;
}

// The template is defined in this source file, so other sources can link only to the widths
// instantiated here.
template u8 MMU::Read(u32);
template u16 MMU::Read(u32);
template u32 MMU::Read(u32);
template u64 MMU::Read(u32);

template <typename T>
void MMU::Write(T value, u32 address)
{
  // FindPlainRAM knows nothing of write observers, so they are asked about here. Otherwise memory
  // would change without the observer hearing of it.
  u8* const data = FindPlainRAM<T>(address);
  if (data && !HasWriteObserver()) [[likely]]
    Common::WriteBigEndian<T>(data, value);
  else
    WriteTheLongWay<T>(value, address);
}

template <typename T>
[[gnu::noinline]] void MMU::WriteTheLongWay(T value, u32 address)
{
  // A watched write waits until the CPU goes on, or the hardware would see it twice.
  if (IsStoppedByMemoryCheck(address, value, true, sizeof(T)))
    return;
  // WriteTranslated takes at most 4 bytes, so a 64-bit value goes as two words, the high one at
  // the lower address. The check above has seen it once, as a whole.
  if constexpr (sizeof(T) == 8)
  {
    WriteTranslated(Requester::Guest, address, u32(value >> 32), 4);
    WriteTranslated(Requester::Guest, address + 4, u32(value), 4);
  }
  else
  {
    WriteTranslated(Requester::Guest, address, value, sizeof(T));
  }
}

template void MMU::Write(u8, u32);
template void MMU::Write(u16, u32);
template void MMU::Write(u32, u32);
template void MMU::Write(u64, u32);

/// Returns whether the debugger wants the CPU to stand at this access.
bool MMU::IsStoppedByMemoryCheck(u32 address, u64 value, bool write, u32 size)
{
  // During a single step no check stops the CPU, so a step can complete an access that was stopped
  // before.
  if (!m_memory_checks.HasAny() || m_system.GetCPU().IsInSingleStep() ||
      !m_memory_checks.IsStopping(value, address, write, size, m_state.pc))
  {
    return false;
  }
  m_system.GetCPU().BreakAt(m_state.pc);
  if (RemoteDebugLink::IsActive())
    RemoteDebugLink::TakeControl();
  m_state.pending_exceptions |= EXCEPTION_MEMORY_CHECK | EXCEPTION_DSI;
  return true;
}

template <typename T>
T MMU::ReadTranslated(u32 address)
{
  // Each byte is translated by itself, so the two pages may lead to different regions, and a fault
  // names the byte that met it.
  if (CrossesPage(address, sizeof(T)))
    return JoinBytes<T>(address, [&](u32 byte) { return ReadTranslated<u8>(byte); });
  if (!(m_state.msr & MSR_DR))
    return ReadPhysical<Requester::Guest, T>(address);
  const TranslationOutcome outcome = Translate<TranslationFlag::DataRead>(address);
  if (outcome.Success())
    return ReadPhysical<Requester::Guest, T>(outcome.address, outcome.uncached);
  RaiseDataStorageFault(address, false);
  return 0;
}

/// Writes the low `size` bytes of the value, 1 to 4 of them, the most significant first.
void MMU::WriteTranslated(Requester requester, u32 address, u32 value, u32 size)
{
  if (CrossesPage(address, size))
  {
    // The rotation brings the leading bytes to the bottom, where the callee looks for them. For
    // 0x11223344 at 0xFFE, first_size is 2 and the rotation by 16 bits gives 0x33441122, so 0x1122
    // goes to 0xFFE. The second call takes the low half of the unrotated value and puts 0x3344 at
    // 0x1000.
    const u32 next_page = (address | PAGE_MASK) + 1;
    const u32 first_size = next_page - address;
    WriteTranslated(requester, address, std::rotr(value, int(size - first_size) * 8), first_size);
    WriteTranslated(requester, next_page, value, size - first_size);
    return;
  }
  if (!(m_state.msr & MSR_DR))
  {
    WritePhysical(requester, address, value, size);
    return;
  }
  // A debugger's write is translated as a peek and dropped when that fails. A fault would land in
  // a guest that has done nothing.
  const TranslationOutcome outcome = requester == Requester::Guest
                                         ? Translate<TranslationFlag::DataWrite>(address)
                                         : Translate<TranslationFlag::DataPeek>(address);
  if (outcome.Success())
    WritePhysical(requester, outcome.address, value, size, outcome.uncached);
  else if (requester == Requester::Guest)
    RaiseDataStorageFault(address, true);
}

MMU::Place MMU::FindPlace(u32 address) const
{
  const Memory::Region& l1 = m_memory.GetL1Cache();
  // The unsigned subtraction tests both ends at once: an address below the base wraps to a huge
  // number and fails, and a region of size 0 matches nothing. The extra RAM is tested the same
  // way.
  if (address - L1_ADDRESS < l1.size)
  {
    const u32 offset = address - L1_ADDRESS;
    return {.data = l1.data + offset, .offset = offset, .observer = &g_l1_write_observer};
  }
  const Memory::Region& ram = m_memory.GetRAM();
  // The mask folds higher addresses back onto the RAM. The folded offset also serves as the
  // cache's address, so all mirrors of a byte share one line.
  if (address < 0x08000000 && ram.data)
  {
    // What lies between the RAM's size and its mask exists, but the cache has no place for it.
    const u32 offset = address & ram.mask;
    return {ram.data + offset, offset, offset < ram.size, offset, &g_ram_write_observer};
  }
  const Memory::Region& extra_ram = m_memory.GetExtraRAM();
  if (address - EXTRA_RAM_ADDRESS < extra_ram.size)
  {
    // Here the cache gets the full address, which keeps these lines apart from those of the main
    // RAM, whose addresses start at 0.
    const u32 offset = address - EXTRA_RAM_ADDRESS;
    return {extra_ram.data + offset, offset, true, address};
  }
  const Memory::Region& fake_vmem = m_memory.GetFakeVMEM();
  if (IsFakeVMEMAddress(address) && fake_vmem.data)
  {
    const u32 offset = address & fake_vmem.mask;
    return {
        .data = fake_vmem.data + offset, .offset = offset, .observer = &g_fake_vmem_write_observer};
  }
  return {};
}

// Guest accesses to hardware are taken out before FindPlace, which has no place for them. A
// debugger's read of such an address therefore ends as unresolved with 0, and doesn't set off what
// a guest's read of a register would.
template <MMU::Requester requester, typename T>
T MMU::ReadPhysical(u32 address, bool uncached)
{
  if (CrossesPage(address, sizeof(T)))
    return JoinBytes<T>(address, [&](u32 byte) { return ReadPhysical<requester, u8>(byte); });
  if (requester == Requester::Guest && IsHardwareAddress(address))
    return ReadHardware<T>(address);

  const Place place = FindPlace(address);
  if (!place.data)
  {
    ReportUnresolved(requester, false, address);
    return 0;
  }
  if (m_state.data_cache_on && place.cacheable && !uncached)
  {
    // A debugger must not make the guest lose a line.
    const bool locked = requester == Requester::Host || m_state.spr[SPR_HID0] & HID0_DLOCK;
    T value;
    // The cache fills the value with bytes in guest order, hence the swap after it.
    m_state.data_cache.Read(m_memory, place.cached_address, &value, sizeof(T), locked);
    return Common::SwapBytes(value);
  }
  return Common::ReadBigEndian<T>(place.data);
}

template u32 MMU::ReadPhysical<MMU::Requester::Guest, u32>(u32, bool);
template u32 MMU::ReadPhysical<MMU::Requester::Host, u32>(u32, bool);

void MMU::WritePhysical(Requester requester, u32 address, u32 value, u32 size, bool uncached)
{
  if (CrossesPage(address, size))
  {
    const u32 next_page = (address | PAGE_MASK) + 1;
    const u32 first_size = next_page - address;
    WritePhysical(requester, address, std::rotr(value, int(size - first_size) * 8), first_size);
    WritePhysical(requester, next_page, value, size - first_size);
    return;
  }
  // Hardware comes before the widening of small uncached writes below, so that a device sees the
  // width that the guest used.
  if (requester == Requester::Guest && WriteHardware(address, value, size))
    return;

  const bool in_l1 = address - L1_ADDRESS < m_memory.GetL1Cache().size;
  // An aligned word already fills its lanes. It is also what WriteUncachedUnits sends back here,
  // so this test ends the recursion. The L1 region takes small writes as they are.
  if (uncached && !in_l1 && (size < 4 || address & 3))
  {
    WriteUncachedUnits(requester, address, value, size);
    return;
  }
  const Place place = FindPlace(address);
  if (!place.data)
  {
    ReportUnresolved(requester, true, address);
    return;
  }
  // The observer runs before memory changes, so the old bytes are still there for it to see.
  if (requester == Requester::Guest && place.observer && place.observer->function)
    place.observer->function(place.offset, size, place.observer->context);

  // The shift puts the wanted bytes on top and drops what stood above them. For size 2, 0xAAAA1122
  // becomes 0x11220000, and after the swap a little-endian host has 0x11 and 0x22 as the first two
  // bytes, which are the ones copied.
  const u32 bytes = Common::SwapBytes(value << (4 - size) * 8);
  if (m_state.data_cache_on && place.cacheable && !uncached)
  {
    const bool locked = m_state.spr[SPR_HID0] & HID0_DLOCK;
    m_state.data_cache.Write(m_memory, place.cached_address, &bytes, size, locked);
    if (requester == Requester::Guest)
      return;
    // A debugger changes the cache and memory, so that both agree.
  }
  std::memcpy(place.data, &bytes, size);
}

/// The bus has no enables for single bytes: a small write past the cache puts the bytes into their
/// lanes of a word, and that word into every place of the 8-byte units that it touches. A
/// debugger's writes follow the same rule.
void MMU::WriteUncachedUnits(Requester requester, u32 address, u32 value, u32 size)
{
  m_system.GetProcessorInterface().SetInterrupt(HW::ProcessorInterfaceUnit::INTERRUPT_ERROR, true);
  // The value is turned until its last byte sits in the lane where the write ends. For the byte
  // 0xAB at 0x1001, (0x1001 + 1) & 3 is 2, the rotation by 16 bits gives 0x00AB0000, and both
  // 0x1000 and 0x1004 get that word.
  const u32 word = std::rotr(value, int((address + size) & 3) * 8);
  const u32 end = (address + size + 7) & ~7u;
  // A write over the border of a unit touches two: 4 bytes at 0x1006 fill 0x1000 to 0x100F. The
  // test is for inequality because the end wraps to 0 at the top of the address space.
  for (u32 unit = address & ~7u; unit != end; unit += 8)
  {
    WritePhysical(requester, unit, word, 4, true);
    WritePhysical(requester, unit + 4, word, 4, true);
  }
}

template <typename T>
T MMU::ReadHardware(u32 address)
{
  // A hook stands in for the frame buffer and the registers alike, so neither is touched while one
  // is set.
  if (g_hardware_read_hook.function)
    return T(g_hardware_read_hook.function(address, sizeof(T), g_hardware_read_hook.context));
  if (address < FRAME_BUFFER_END)
    return T(PeekFrameBuffer(address));
  if constexpr (sizeof(T) == 8)
    return 0;
  else
    return m_memory.GetMMIOMapping()->Read<T>(m_system, address);
}

/// False when the address is not the hardware's.
bool MMU::WriteHardware(u32 address, u32 value, u32 size)
{
  if (!IsHardwareAddress(address))
    return false;
  if (g_hardware_write_hook.function)
  {
    g_hardware_write_hook.function(address, value, size, g_hardware_write_hook.context);
    return true;
  }
  if (address < FRAME_BUFFER_END)
  {
    // The size isn't passed on: a write of any width pokes one whole pixel.
    PokeFrameBuffer(value, address);
    return true;
  }

  const auto write = [&]<typename T>(T part, u32 part_address)
  {
    // The whole page counts as the gather pipe. The offset inside it is lost, and the data is
    // queued by width alone.
    if ((part_address & ~PAGE_MASK) != GPFifo::GATHER_PIPE_PHYSICAL_ADDRESS)
      m_memory.GetMMIOMapping()->Write<T>(m_system, part_address, part);
    else if constexpr (sizeof(T) == 1)
      m_system.GetGPFifo().WriteU8(part);
    else if constexpr (sizeof(T) == 2)
      m_system.GetGPFifo().WriteU16(part);
    else
      m_system.GetGPFifo().WriteU32(part);
  };
  switch (size)
  {
    case 1:
      write(u8(value), address);
      break;
    case 2:
      write(u16(value), address);
      break;
    case 4:
      write(value, address);
      break;
    // Four bytes at offset 0xFFD of a page leave 3 before the border. For 0x112233 the shifts are
    // 16, 8 and 0, which sends 0x11, 0x22 and 0x33 to rising addresses.
    default:  // what is left of a write that crosses a page
      for (u32 i = 0; i < size; ++i)
        write(u8(value >> (size - 1 - i) * 8), address + i);
      break;
  }
  return true;
}

u32 MMU::PeekFrameBuffer(u32 address)
{
  if (address & FRAME_BUFFER_DEPTH_AND_COLOR)
  {
    LogError(LogType::Debugging, "Unimplemented Z+Color EFB read @ {:#010x}", address);
    return 0;
  }
  // A pixel takes 4 bytes and a row 0x1000, so 0x08005010 means x = 4 and y = 5.
  const u16 x = address >> 2 & 0x3FF, y = address >> 12 & 0x3FF;
  if (!EFBInterfaceBase::MayAccess(x, y))
    return 0;
  // The CPU needs the answer, so it waits for it here, whereas PokeFrameBuffer just leaves its
  // request in the queue.
  const u32 value = g_gpu_request_queue.Ask(
      [=]
      {
        return address & FRAME_BUFFER_DEPTH ? g_efb_interface->PeekDepth(x, y)
                                            : g_efb_interface->PeekColor(x, y);
      });
  // That may have taken a frame, and whoever stops the CPU waits for the end of the slice.
  if (m_system.GetCPU().GetState() != CPU::State::Running)
    m_system.GetCoreTiming().ShortenCurrentSlice(0);
  return value;
}

void MMU::PokeFrameBuffer(u32 value, u32 address)
{
  if (address & FRAME_BUFFER_DEPTH_AND_COLOR)
  {
    LogError(LogType::Debugging, "Unimplemented Z+Color EFB write. {:08x} @ {:#010x}", value,
             address);
    return;
  }
  const u16 x = address >> 2 & 0x3FF, y = address >> 12 & 0x3FF;
  if (!EFBInterfaceBase::MayAccess(x, y))
    return;
  // The request holds copies of the coordinates and the value, so it doesn't depend on this call's
  // locals when it runs.
  g_gpu_request_queue.Push(
      [=]
      {
        if (address & FRAME_BUFFER_DEPTH)
          g_efb_interface->PokeDepth(x, y, value);
        else
          g_efb_interface->PokeColor(x, y, value);
      });
}

/// The guest notices only what it has done itself.
void MMU::ReportUnresolved(Requester requester, bool write, u32 address)
{
  const bool by_guest = requester == Requester::Guest;
  if (by_guest)
  {
    m_system.GetProcessorInterface().SetInterrupt(HW::ProcessorInterfaceUnit::INTERRUPT_ERROR,
                                                  true);
  }
  // The early return for the probe below comes after the interrupt has been set, so a guest still
  // gets its signal. What is left out is the warning and the break.
  if (write)
  {
    Common::ShowWarning(LogType::Alert, "Unable to resolve write address {:x} PC {:x}", address,
                        m_state.pc);
  }
  else
  {
    // Programs look here to learn whether there is extra RAM.
    if (address == EXTRA_RAM_ADDRESS && m_state.pc < EXTRA_RAM_ADDRESS)
      return;
    Common::ShowWarning(LogType::Alert, "Unable to resolve read address {:x} PC {:x}", address,
                        m_state.pc);
  }
  if (by_guest)
    BreakOnPanic();
}

// With translation off, the address is physical already and counts as coming from a BAT. A failed
// translation gives an empty result and raises nothing, which leaves the fault to the caller, as
// in FetchFromNewLine.
InstructionFetch MMU::TryFetchInstruction(u32 address)
{
  InstructionFetch fetch{.valid = true, .from_bat = true, .physical_address = address};
  if (m_state.msr & MSR_IR)
  {
    const TranslationOutcome outcome = TranslateForFetch(address);
    if (!outcome.Success())
      return {};
    fetch.from_bat = outcome.kind == TranslationOutcome::Kind::Block;
    fetch.physical_address = outcome.address;
  }
  fetch.word = m_state.instruction_cache.ReadWord(m_memory, m_state, fetch.physical_address);
  return fetch;
}

// Apart, so that the usual way needs no registers saved.
[[gnu::noinline]] u32 MMU::FetchFromNewLine(u32 address)
{
  const InstructionFetch fetch = TryFetchInstruction(address);
  if (fetch.valid) [[likely]]
  {
    // The line is remembered by its effective address, so it is good only while the translation
    // stays the same. That is why SegmentRegistersChanged makes the cache forget it.
    m_state.instruction_cache.RememberLine(address);
    return fetch.word;
  }
  RaiseInstructionStorageFault(address);
  return 0;
}

void MMU::RaiseInstructionStorageFault(u32 address)
{
  m_state.next_pc = address;
  m_state.pending_exceptions |= EXCEPTION_ISI;
  LogWarning(LogType::PowerPC, "ISI exception at {:#010x}", m_state.pc);
}

// Clears a line with word writes through the usual path, so that cache and observers are served as
// for any store. The address isn't rounded down and is translated just once, so it has to be the
// start of a line: from elsewhere the words could run past the translated page.
void MMU::ClearDataCacheBlock(u32 address)
{
  bool uncached = false;
  if (m_state.msr & MSR_DR)
  {
    const TranslationOutcome outcome = TranslateForDataWrite(address);
    // Only a page fault becomes an exception. After other failures, such as a direct-store
    // segment, nothing is written and nothing raised.
    if (outcome.kind == TranslationOutcome::Kind::PageFault)
      RaiseDataStorageFault(address, true);
    if (!outcome.Success())
      return;
    address = outcome.address;
    uncached = outcome.uncached;
  }
  for (u32 offset = 0; offset < Cache::LINE_SIZE; offset += 4)
    WritePhysical(Requester::Guest, address + offset, 0, 4, uncached);
}

/// The address by which the data cache knows a line. Nothing for a direct-store segment, a fault,
/// or memory that isn't cached.
std::optional<u32> MMU::TranslateCacheBlock(u32 address, bool raise_fault)
{
  address &= ~CACHE_LINE_MASK;
  if (m_state.msr & MSR_DR)
  {
    const TranslationOutcome outcome = TranslateForDataWrite(address);
    if (raise_fault && outcome.kind == TranslationOutcome::Kind::PageFault)
      RaiseDataStorageFault(address, true);
    if (!outcome.Success())
      return std::nullopt;
    address = outcome.address;
  }
  const Place place = FindPlace(address);
  return place.cacheable ? std::optional(place.cached_address) : std::nullopt;
}

// The translation comes before the question whether the cache is on, so a page fault is raised
// even when there is nothing to flush. StoreDataCacheBlock works alike.
void MMU::FlushDataCacheBlock(u32 address)
{
  const std::optional<u32> physical = TranslateCacheBlock(address, true);
  if (physical && m_state.data_cache_on)
    m_state.data_cache.Flush(m_memory, *physical);
}

void MMU::StoreDataCacheBlock(u32 address)
{
  const std::optional<u32> physical = TranslateCacheBlock(address, true);
  if (physical && m_state.data_cache_on)
    m_state.data_cache.Store(m_memory, *physical);
}

// Unlike a flush or a store, this passes over an address that doesn't translate, without a fault.
void MMU::InvalidateDataCacheBlock(u32 address)
{
  const std::optional<u32> physical = TranslateCacheBlock(address, false);
  if (physical && m_state.data_cache_on)
    m_state.data_cache.Invalidate(m_memory, *physical);
}

/// Calls `copy` (L1 bytes, memory address, size) for the pieces of a transfer of 32-byte blocks.
/// The L1 region's addresses wrap at its end.
template <typename Copy>
static void ForEachLockedCachePiece(const Memory::Region& l1, u32 l1_address, u32 memory_address,
                                    u32 size, Copy copy)
{
  while (size != 0)
  {
    // With a mask of 0x3FFF, 0x40 bytes from offset 0x3FE0 make two pieces: 0x20 bytes up to the
    // end and 0x20 from offset 0, while the memory address simply runs on.
    const u32 offset = l1_address & l1.mask;
    const u32 piece = std::min(size, l1.mask + 1 - offset);
    copy(l1.data + offset, memory_address, piece);
    l1_address += piece;
    memory_address += piece;
    size -= piece;
  }
}

void MMU::CopyLockedCacheToMemory(u32 memory_address, u32 l1_address, u32 block_count)
{
  ForEachLockedCachePiece(m_memory.GetL1Cache(), l1_address, memory_address,
                          block_count * Cache::LINE_SIZE,
                          [&](const u8* l1, u32 address, u32 size)
                          {
                            // The mask drops the top four bits, so 0x0C006000 and 0xCC006000 both
                            // count as registers. Plain memory has the same byte order as L1 and
                            // is copied as it is; the frame buffer and the registers take numbers,
                            // so each word is converted first.
                            const u32 target = address & 0x0F000000;
                            if (target != 0x08000000 && target != 0x0C000000)
                            {
                              m_memory.CopyToEmu(address, l1, size);
                              return;
                            }
                            for (u32 i = 0; i < size; i += 4)
                            {
                              const u32 word = Common::ReadBigEndian<u32>(l1 + i);
                              if (target == 0x08000000)
                                PokeFrameBuffer(word, address + i);
                              else
                                m_memory.GetMMIOMapping()->Write<u32>(m_system, address + i, word);
                            }
                          });
}

void MMU::CopyMemoryToLockedCache(u32 l1_address, u32 memory_address, u32 block_count)
{
  ForEachLockedCachePiece(
      m_memory.GetL1Cache(), l1_address, memory_address, block_count * Cache::LINE_SIZE,
      [&](u8* l1, u32 address, u32 size)
      {
        const u32 source = address & 0x0F000000;
        if (source != 0x08000000 && source != 0x0C000000)
        {
          m_memory.CopyFromEmu(l1, address, size);
          return;
        }
        for (u32 i = 0; i < size; i += 4)
        {
          // Each word arrives as a host number and has to be put back into guest byte order for
          // L1.
          const u32 word = source == 0x08000000
                               ? PeekFrameBuffer(address + i)
                               : m_memory.GetMMIOMapping()->Read<u32>(m_system, address + i);
          Common::WriteBigEndian<u32>(l1 + i, word);
        }
      });
}

template <typename T>
T MMU::HostRead(const Core::CPUThreadGuard& guard, u32 address)
{
  if (CrossesPage(address, sizeof(T)))
    return JoinBytes<T>(address, [&](u32 byte) { return HostRead<u8>(guard, byte); });
  if (!(m_state.msr & MSR_DR))
    return ReadPhysical<Requester::Host, T>(address);
  // A failed translation gives 0, which looks just like a zero in memory. Whoever needs the
  // difference asks HostIsRAMAddress first, as ReadText does.
  const TranslationOutcome outcome = TranslateForDataPeek(address);
  return outcome.Success() ? ReadPhysical<Requester::Host, T>(outcome.address, outcome.uncached)
                           : T(0);
}

template u8 MMU::HostRead(const Core::CPUThreadGuard&, u32);
template u16 MMU::HostRead(const Core::CPUThreadGuard&, u32);
template u32 MMU::HostRead(const Core::CPUThreadGuard&, u32);
template u64 MMU::HostRead(const Core::CPUThreadGuard&, u32);

// Reads by way of ReadPhysical and not the instruction cache, so the result may differ from the
// word that the guest runs if its cache still holds an older line.
u32 MMU::HostReadInstruction(const Core::CPUThreadGuard& guard, u32 address)
{
  // The second parameter serves only to pick T, so that one lambda reads both whole words and
  // single bytes.
  const auto read = [&]<typename T>(u32 part, T) -> T
  {
    if (!(m_state.msr & MSR_IR))
      return ReadPhysical<Requester::Host, T>(part);
    const TranslationOutcome outcome = Translate<TranslationFlag::FetchPeek>(part);
    return outcome.Success() ? ReadPhysical<Requester::Host, T>(outcome.address, outcome.uncached)
                             : T(0);
  };
  static_cast<void>(guard);
  if (CrossesPage(address, 4))
    return JoinBytes<u32>(address, [&](u32 byte) { return read(byte, u8()); });
  return read(address, u32());
}

void MMU::HostWriteU8(const Core::CPUThreadGuard&, u32 value, u32 address)
{
  WriteTranslated(Requester::Host, address, value, 1);
}

void MMU::HostWriteU16(const Core::CPUThreadGuard&, u32 value, u32 address)
{
  WriteTranslated(Requester::Host, address, value, 2);
}

void MMU::HostWriteU32(const Core::CPUThreadGuard&, u32 value, u32 address)
{
  WriteTranslated(Requester::Host, address, value, 4);
}

// Each half is translated on its own, so one may be written while the other is dropped.
void MMU::HostWriteU64(const Core::CPUThreadGuard& guard, u64 value, u32 address)
{
  HostWriteU32(guard, u32(value >> 32), address);
  HostWriteU32(guard, u32(value), address + 4);
}

// Takes the address as physical, whatever the MSR says about translation.
u8 MMU::HostPhysicalReadU8(const Core::CPUThreadGuard&, u32 address)
{
  return ReadPhysical<Requester::Host, u8>(address);
}

void MMU::HostPhysicalWriteU8(const Core::CPUThreadGuard&, u8 value, u32 address)
{
  WritePhysical(Requester::Host, address, value, 1);
}

/// Units of a text up to a zero, the end of RAM or the length.
template <typename Text>
static Text ReadText(const Core::CPUThreadGuard& guard, MMU& mmu, u32 address,
                     std::size_t max_length)
{
  using Unit = typename Text::value_type;
  constexpr u32 size = sizeof(Unit);
  Text text;
  // Both ends of a unit are tested, so a 16-bit unit that sticks out of RAM is not read.
  while (HostIsRAMAddress(guard, address) && HostIsRAMAddress(guard, address + size - 1))
  {
    // HostRead is instantiated for unsigned integers only, so the character type is read as the
    // integer of its size.
    const Unit unit = Unit(mmu.HostRead<std::conditional_t<size == 1, u8, u16>>(guard, address));
    if (unit == 0)
      break;
    text += unit;
    address += size;
    // The length is compared after a unit has been added, so the size is at least 1 here and a
    // max_length of 0 means no limit.
    if (text.size() == max_length)
      break;
  }
  return text;
}

std::string MMU::HostReadString(const Core::CPUThreadGuard& guard, u32 address,
                                std::size_t max_length)
{
  return ReadText<std::string>(guard, *this, address, max_length);
}

std::u16string MMU::HostReadU16String(const Core::CPUThreadGuard& guard, u32 address,
                                      std::size_t max_length)
{
  return ReadText<std::u16string>(guard, *this, address, max_length);
}

// L1 and fake VMEM count as RAM too. Mirrors of the main RAM don't, although FindPlace resolves
// them.
bool MMU::IsPhysicalRAMAddress(u32 address)
{
  return address < m_memory.GetRAM().size ||
         address - EXTRA_RAM_ADDRESS < m_memory.GetExtraRAM().size ||
         (m_memory.GetFakeVMEM().data && IsFakeVMEMAddress(address)) ||
         address - L1_ADDRESS < m_memory.GetL1Cache().size;
}

// Translates without a look at the MSR, so it makes sense only while data translation is on.
// IsRAMIn sees to that.
bool MMU::IsDataRAMAddress(u32 address)
{
  const TranslationOutcome outcome = TranslateForDataPeek(address);
  return outcome.Success() && IsPhysicalRAMAddress(outcome.address);
}

bool MMU::IsInstructionRAMAddress(u32 address)
{
  const TranslationOutcome outcome = Translate<TranslationFlag::FetchPeek>(address);
  return outcome.Success() && IsPhysicalRAMAddress(outcome.address);
}

// An effective address is judged as the CPU would use it now, while a virtual one is never RAM
// with translation off. The callback runs only with translation on.
template <typename IsTranslatedRAM>
static bool IsRAMIn(AddressSpaceKind space, bool translated, MMU& mmu, u32 address,
                    IsTranslatedRAM is_translated_ram)
{
  switch (space)
  {
    case AddressSpaceKind::Effective:
      return translated ? is_translated_ram() : mmu.IsPhysicalRAMAddress(address);
    case AddressSpaceKind::Physical:
      return mmu.IsPhysicalRAMAddress(address);
    case AddressSpaceKind::Virtual:
      return translated && is_translated_ram();
  }
  ASSERT(LogType::Alert, false);
  return false;
}

bool HostIsRAMAddress(const Core::CPUThreadGuard& guard, u32 address, AddressSpaceKind space)
{
  MMU& mmu = guard.GetSystem().GetMMU();
  const bool translated = guard.GetSystem().GetPowerPC().GetState().msr & MSR_DR;
  return IsRAMIn(space, translated, mmu, address, [&] { return mmu.IsDataRAMAddress(address); });
}

bool HostIsInstructionRAMAddress(const Core::CPUThreadGuard& guard, u32 address,
                                 AddressSpaceKind space)
{
  // Instructions are words at multiples of 4, so other addresses can't hold one, whatever memory
  // is there.
  if (address & 3)
    return false;
  MMU& mmu = guard.GetSystem().GetMMU();
  // Fetches have a translation switch of their own, so this asks for MSR_IR where the data variant
  // asks for MSR_DR.
  const bool translated = guard.GetSystem().GetPowerPC().GetState().msr & MSR_IR;
  return IsRAMIn(space, translated, mmu, address,
                 [&] { return mmu.IsInstructionRAMAddress(address); });
}
}  // namespace PowerPC
