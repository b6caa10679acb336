/*
 * Copies blocks between big-endian main memory and the DSP's instruction or data RAM. The overload
 * without a request builds one from the hardware registers; the other checks it, shortens it to
 * fit, copies and then tells the observer. Refused requests return early, so the observer doesn't
 * hear of them.
 */
#include "Core/DSP/Dma.h"

#include <algorithm>

#include "Common/Log.h"
#include "Common/Swap.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/DSPHWInterface.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/HW/DSPLLE/DSPHost.h"
#include "Core/HW/Memmap.h"
#include "Core/System.h"

namespace DSP
{
namespace
{
constexpr u16 MAX_LENGTH = 0x4000;
constexpr u16 RAM_BYTES = DRAM_SIZE * sizeof(u16);
// Lets the single limit RAM_BYTES serve both RAMs.
static_assert(IRAM_SIZE == DRAM_SIZE);

void CopyFromMainMemory(Memory::MemoryManager& memory, u16* words, u32 address, u16 length)
{
  // A null pointer ends the loop before its first step and leaves the DSP's words as they were. An
  // odd length loses its last byte: 5 bytes copy two words.
  const u8* const source = memory.GetPointerForRange(address, length);
  for (u32 i = 0; source && i < length / 2u; ++i)
    words[i] = Common::ReadBigEndian<u16>(source + 2 * i);
}

void CopyToMainMemory(Memory::MemoryManager& memory, const u16* words, u32 address, u16 length)
{
  u8* const destination = memory.GetPointerForRange(address, length);
  for (u32 i = 0; destination && i < length / 2u; ++i)
    Common::WriteBigEndian<u16>(destination + 2 * i, words[i]);
}

void LoadCode(CoreState& state, u16* words, const DmaRequest& request)
{
  {
    // The inner block ends the guard's life before the host is notified of the new code.
    const DSPCore::WritableIRAM writable(state);
    CopyFromMainMemory(state.core.system.GetMemory(), words, request.main_address, request.length);
  }
  DSPHost::NotifyCodeLoaded(state.core, request.main_address, request.length);
  LogNotice(LogType::DSP, "*** Copy new UCode from {:#010x} to {:#06x} (crc: {:#08x})",
            request.main_address, request.dsp_address, state.iram_crc);
}
}  // namespace

void RunDma(CoreState& state, DmaRequest request)
{
  // These names refer into the request itself, so shortening length below also shortens what
  // LoadCode receives.
  auto& [control, main_address, dsp_address, length] = request;
  if (length > MAX_LENGTH || dsp_address >= RAM_BYTES)
  {
    LogError(LogType::DSP,
             "DMA ERROR: PC: {:04x}, Control: {:04x}, Address: {:08x}, DSP Address: {:04x}, "
             "Size: {:04x}",
             state.pc, control, main_address, dsp_address, length);
    return;
  }

  const u16 direction = control & 3;
  if (direction == DMA_FROM_IRAM)
  {
    LogError(LogType::DSP, "*** idma_out IRAM_DSP ({:#06x}) -> RAM ({:#010x}) : size ({:#010x})",
             dsp_address / 2, main_address, length);
    return;
  }

  // The check above keeps dsp_address below RAM_BYTES, so at least one byte remains. Starting 0x20
  // bytes before the end, a length of 0x40 becomes 0x20.
  length = std::min<u16>(length, RAM_BYTES - dsp_address);
  u16* const words = (direction == DMA_TO_IRAM ? state.iram : state.dram) + dsp_address / 2;
  if (direction == DMA_TO_IRAM)
    LoadCode(state, words, request);
  else if (direction == DMA_TO_DRAM)
    CopyFromMainMemory(state.core.system.GetMemory(), words, main_address, length);
  else
    CopyToMainMemory(state.core.system.GetMemory(), words, main_address, length);
  state.core.observer->OnDma(control, main_address, dsp_address, length, words);
}

void RunDma(CoreState& state)
{
  const auto& regs = state.hw_regs;
  // DSPA counts words and the request counts bytes: 0x0800 becomes 0x1000. The product is cut to
  // 16 bits, which drops the top bit of DSPA.
  RunDma(state, {.control = regs[DSCR],
                 .main_address = u32(regs[DSMAH]) << 16 | regs[DSMAL],
                 .dsp_address = u16(regs[DSPA] * 2),
                 .length = regs[DSBL]});
}
}  // namespace DSP
