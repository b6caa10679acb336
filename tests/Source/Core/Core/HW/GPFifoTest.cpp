/*
 * Writes to the gather pipe of a test machine and checks what arrives in guest memory. Bytes
 * collect in a buffer until 32 of them make a burst, which goes to the ring at the processor
 * interface's write pointer. The command processor keeps a pointer of its own that has to move
 * along, so SetUp gives both sides the same ring.
 */
#include "Core/HW/GPFifo.h"

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Source/Core/Core/TestMachine.h"
#include "VideoCommon/Fifo/CommandProcessor.h"

class GatherPipe : public testing::Test
{
protected:
  // A ring of four bursts, which the command processor follows
  static constexpr u32 BASE = 0x1000;
  // The end is the address of the last burst, not of the byte after it: 0x1060, with the ring's
  // memory running to 0x107F.
  static constexpr u32 END = BASE + 3 * 32;

  void SetUp() override
  {
    command_processor.Init();
    command_processor.m_control_register = 0x11;
    fifo.CPBase = ring.m_fifo_cpu_base = BASE;
    fifo.CPEnd = ring.m_fifo_cpu_end = END;
    fifo.CPWritePointer = ring.m_fifo_cpu_write_pointer = BASE;
    fifo.CPHighWatermark = 4 * 32;
  }

  std::ptrdiff_t GetLevel() const
  {
    return machine.state.gather_write_ptr - machine.state.gather_buffer_base;
  }

  TestMachine machine;
  Core::System& system = machine.system;
  Core::CPUThreadGuard guard{system};
  GPFifo::GPFifoManager& pipe = system.GetGPFifo();
  HW::ProcessorInterfaceUnit& ring = system.GetProcessorInterface();
  CommandProcessor::CommandProcessorManager& command_processor = system.GetCommandProcessor();
  CommandProcessor::FifoDescription& fifo = command_processor.m_fifo;
  Memory::MemoryManager& memory = system.GetMemory();
};

TEST_F(GatherPipe, SendsFullBursts)
{
  for (u8 i = 0; i < 30; ++i)
    pipe.WriteU8(i);
  EXPECT_EQ(GetLevel(), 30);
  EXPECT_EQ(ring.m_fifo_cpu_write_pointer, BASE);

  // 30 + 4 bytes make one burst and leave 2. A0 A1 end the burst, while A2 A3 move to the front of
  // the buffer.
  pipe.WriteU32(0xA0A1A2A3);
  EXPECT_EQ(GetLevel(), 2);
  EXPECT_EQ(ring.m_fifo_cpu_write_pointer, BASE + 32);
  EXPECT_EQ(memory.ReadU32(BASE), 0x00010203u);
  EXPECT_EQ(memory.ReadU32(BASE + 28), 0x1C1DA0A1u);
  EXPECT_EQ(machine.state.gather_buffer_base[1], 0xA3);

  pipe.ResetGatherPipe();
  EXPECT_EQ(GetLevel(), 0);
}

TEST_F(GatherPipe, GoesRoundTheRingWithTheCommandProcessor)
{
  u32 value = 0;
  for (u32 burst = 0; burst < 11; ++burst)
  {
    SCOPED_TRACE(burst);
    // Burst 3 goes to 0x1060, burst 4 to 0x1000 again.
    const u32 address = BASE + burst % 4 * 32;
    EXPECT_EQ(ring.m_fifo_cpu_write_pointer, address);
    for (int i = 0; i < 8; ++i)
      pipe.WriteU32(++value);
    // Eight words fill a burst, so burst 1 holds 9 to 16.
    EXPECT_EQ(memory.ReadU32(address), value - 7);
    EXPECT_EQ(memory.ReadU32(address + 28), value);
    EXPECT_EQ(ring.m_fifo_cpu_write_pointer, fifo.CPWritePointer);
    EXPECT_EQ(fifo.CPReadWriteDistance, 32u);
    fifo.CPReadWriteDistance = 0;  // the graphics processor has read it
  }
  EXPECT_EQ(memory.ReadU32(END + 32), 0u);
}

TEST_F(GatherPipe, InterruptsFollowCausesAndMask)
{
  constexpr u32 DSP = HW::ProcessorInterfaceUnit::INTERRUPT_DSP;
  constexpr u32 ERROR = HW::ProcessorInterfaceUnit::INTERRUPT_ERROR;
  ring.m_interrupt_mask = DSP;
  // The steps build on each other: in the third, ERROR goes while DSP still holds the interrupt.
  struct
  {
    u32 cause;
    bool set, pending;
  } const steps[] = {{ERROR, true, false},
                     {DSP, true, true},
                     {ERROR, false, true},
                     {ERROR, true, true},
                     {DSP, false, false}};
  for (const auto& step : steps)
  {
    ring.SetInterrupt(step.cause, step.set);
    EXPECT_EQ(machine.state.pending_exceptions,
              step.pending ? PowerPC::EXCEPTION_EXTERNAL_INTERRUPT : 0);
  }
}
