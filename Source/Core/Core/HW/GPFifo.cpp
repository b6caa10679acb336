/*
 * Buffers big-endian values until a burst is complete, then copies it into the FIFO ring in guest
 * memory and tells the command processor. Init must come before any write, since it sets the
 * pointers in the PowerPC state through which Append stores.
 */
#include "Core/HW/GPFifo.h"

#include <cstring>

#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "VideoCommon/Fifo/CommandProcessor.h"

namespace GPFifo
{
void GPFifoManager::Init()
{
  m_system.GetPowerPC().GetState().gather_buffer_base = m_buffer.data();
  ResetGatherPipe();
}

void GPFifoManager::ResetGatherPipe()
{
  // Bytes that have not been sent are dropped, since only this pointer says how many there are.
  m_system.GetPowerPC().GetState().gather_write_ptr = m_buffer.data();
}

void GPFifoManager::UpdateGatherPipe()
{
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  HW::ProcessorInterfaceUnit& ring = m_system.GetProcessorInterface();

  const u8* burst = m_buffer.data();
  for (; state.gather_write_ptr - burst >= GATHER_PIPE_SIZE; burst += GATHER_PIPE_SIZE)
  {
    m_system.GetMemory().CopyToEmu(ring.m_fifo_cpu_write_pointer, burst, GATHER_PIPE_SIZE);
    // The end is the address of the last burst, not one past it, so it is compared before
    // advancing. With base 0x1000 and end 0x1040, bursts go to 0x1000, 0x1020, 0x1040 and then
    // 0x1000 again.
    if (ring.m_fifo_cpu_write_pointer == ring.m_fifo_cpu_end)
      ring.m_fifo_cpu_write_pointer = ring.m_fifo_cpu_base;
    else
      ring.m_fifo_cpu_write_pointer += GATHER_PIPE_SIZE;
    m_system.GetCommandProcessor().GatherPipeBursted();
  }

  // With 70 bytes buffered, two bursts are sent and the last 6 bytes move to the front. Without a
  // complete burst, source and destination are equal, which memmove allows.
  const auto rest = std::size_t(state.gather_write_ptr - burst);
  std::memmove(m_buffer.data(), burst, rest);
  state.gather_write_ptr = m_buffer.data() + rest;
}

template <typename T>
void GPFifoManager::Append(T value)
{
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  Common::WriteBigEndian<T>(state.gather_write_ptr, value);
  state.gather_write_ptr += sizeof(T);
  // A value may straddle the limit: four bytes written at offset 30 make 34, of which 32 are sent
  // and 2 stay.
  if (state.gather_write_ptr - m_buffer.data() < GATHER_PIPE_SIZE)
    return;
  UpdateGatherPipe();
  // Reached only after a write that completed a burst.
  m_system.GetJitInterface().CompileExceptionCheck(JitInterface::CHECK_AFTER_GATHER_PIPE_WRITE);
}

void GPFifoManager::WriteU8(u8 value)
{
  Append(value);
}

void GPFifoManager::WriteU16(u16 value)
{
  Append(value);
}

void GPFifoManager::WriteU32(u32 value)
{
  Append(value);
}
}  // namespace GPFifo
