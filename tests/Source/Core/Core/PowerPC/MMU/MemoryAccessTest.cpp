/*
 * Checks where the MMU's reads and writes go when they do not simply end in RAM: to pixels of the
 * frame buffer, through locked cache transfers, to hooks and observers, or nowhere, which raises
 * an interrupt cause and an alert. It also covers the debugger's accesses and the thunks for
 * recompiled code. The frame buffer, hooks and observers are globals that write into the fixture's
 * heard string, so tests install them as needed and TearDown takes them out again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/StaticRecompHooks.h"
#include "Source/Core/Core/TestMachine.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"
#include "VideoCommon/Fifo/PixelEngine.h"

using namespace PowerPC;

/// Notes what the CPU does to the frame buffer.
class ListeningFrameBuffer final : public EFBInterfaceBase
{
public:
  explicit ListeningFrameBuffer(std::string& heard) : m_heard(heard) {}

  void ReinterpretPixelData(EFBReinterpretType) override {}
  void PokeColor(u16 x, u16 y, u32 color) override { Note("color", x, y, color); }
  void PokeDepth(u16 x, u16 y, u32 depth) override { Note("depth", x, y, depth); }

private:
  // The pixel's own coordinates come back, so a value tells which pixel was asked for; 0x12 stands
  // in the place of alpha.
  u32 PeekColorInternal(u16 x, u16 y) override { return 0x12000000 | x << 12 | y; }
  u32 PeekDepthInternal(u16 x, u16 y) override { return x << 12 | y; }
  void Note(const char* what, u16 x, u16 y, u32 value)
  {
    m_heard += fmt::format("{} {},{} {:x};", what, x, y, value);
  }

  std::string& m_heard;
};

class MemoryAccess : public testing::Test
{
protected:
  // These globals outlive the fixture, and those that a test has set point to heard, so they must
  // be cleared before it is destroyed.
  void TearDown() override
  {
    g_gpu_request_queue.Close();
    g_efb_interface.reset();
    g_hardware_read_hook = {};
    g_hardware_write_hook = {};
    g_ram_write_observer = g_l1_write_observer = g_fake_vmem_write_observer = {};
  }

  void ListenToTheFrameBuffer()
  {
    g_efb_interface = std::make_unique<ListeningFrameBuffer>(heard);
    g_gpu_request_queue.Open();
  }

  TestMachine machine;
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  MMU& mmu = machine.system.GetMMU();
  Memory::MemoryManager& memory = machine.system.GetMemory();
  std::string heard;
};

TEST_F(MemoryAccess, ReachesPixelsOfTheFrameBuffer)
{
  constexpr u32 COLOR = 0x08000000, DEPTH = 0x08400000, BOTH = 0x08800000;
  // The column starts at bit 2 and the row at bit 12 of the address, so pixel 5,7 is at offset
  // 0x7014.
  constexpr u32 AT_5_7 = 7 << 12 | 5 << 2;
  // Without a video backend there is none.
  mmu.WriteU32(1, COLOR);
  EXPECT_EQ(mmu.ReadU32(COLOR), 0u);

  ListenToTheFrameBuffer();
  mmu.WriteU32(0xAABBCCDD, COLOR | AT_5_7);
  mmu.WriteU32(0x123456, DEPTH | AT_5_7);
  // The third address range takes writes without passing them on, so nothing is heard of this one.
  mmu.WriteU32(1, BOTH | AT_5_7);
  EXPECT_EQ(heard, "color 5,7 aabbccdd;depth 5,7 123456;");

  u16& alpha_mode = machine.system.GetPixelEngine().m_alpha_read;
  // For pixel 5,7 the buffer gives 0x12005007. Mode 0 makes its alpha 0, mode 1 makes it FF and
  // mode 2 leaves the 0x12. The last pixel is 639,527, or 27F,20F in hex; one column or row
  // further reads as 0.
  struct
  {
    u32 address;
    u16 alpha_mode;
    u32 value;
  } const cases[] = {
      {COLOR | AT_5_7, 0, 0x00005007},
      {COLOR | AT_5_7, 1, 0xFF005007},
      {COLOR | AT_5_7, 2, 0x12005007},
      {DEPTH | AT_5_7, 0, 0x00005007},
      {BOTH | AT_5_7, 0, 0},
      {COLOR | 639 << 2 | 527 << 12, 0, 0x0027F20F},
      {COLOR | 640 << 2 | 527 << 12, 0, 0},
      {COLOR | 639 << 2 | 528 << 12, 0, 0},
  };
  for (const auto& c : cases)
  {
    alpha_mode = c.alpha_mode;
    EXPECT_EQ(mmu.ReadU32(c.address), c.value) << std::hex << c.address;
    // A 64-bit read gives the same 32-bit value with a zero upper half.
    EXPECT_EQ(mmu.ReadU64(c.address), c.value) << std::hex << c.address;
  }
  alpha_mode = 0;
}

TEST_F(MemoryAccess, TransfersTheLockedCacheAroundItsEnd)
{
  constexpr u32 RAM = 0x00200000, L1 = 0xE0000000, LAST_BLOCK = 0x3FFE0;
  constexpr u32 TRIGGER = 2, LOAD = 0x10;
  const u8* const l1 = memory.GetL1Cache().data;
  // The number of 32-byte blocks is split: its upper five bits go into DMAU and its lower two into
  // DMAL. DMAU has to be written first, since DMAL holds the trigger that starts the transfer.
  const auto transfer = [&](u32 address, u32 l1_address, u32 blocks, u32 flags)
  {
    const auto set_spr = [&](u32 number, u32 value)
    {
      state.gpr[3] = value;
      machine.system.GetInterpreter().ExecuteInstruction(0x7C6003A6 | (number & 31) << 16 |
                                                         number >> 5 << 11);
    };
    set_spr(SPR_DMAU, address | (blocks >> 2 & 0x1F));
    set_spr(SPR_DMAL, l1_address | (blocks & 3) << 2 | flags);
  };
  for (u32 i = 0; i < 0x1000; i += 4)
    memory.WriteU32(i + 1, RAM + i);

  transfer(RAM, L1 + LAST_BLOCK, 0, TRIGGER | LOAD);  // 0 means 128 blocks
  // 128 blocks are 0x1000 bytes. The first 0x20 fill the last block of the locked cache, and the
  // other 0xFE0 go on at its beginning.
  EXPECT_EQ(std::memcmp(l1 + LAST_BLOCK, memory.GetRAM().data + RAM, 0x20), 0);
  EXPECT_EQ(std::memcmp(l1, memory.GetRAM().data + RAM + 0x20, 0xFE0), 0);
  EXPECT_EQ(state.spr[SPR_DMAL] & TRIGGER, 0u);

  // Without LOAD the blocks go from the locked cache to RAM. Three of them, 0x60 bytes, wrap
  // around in the same way and so match the start of the source, and the word after them stays 0.
  transfer(RAM + 0x10000, L1 + LAST_BLOCK, 3, TRIGGER);
  EXPECT_EQ(std::memcmp(memory.GetRAM().data + RAM + 0x10000, memory.GetRAM().data + RAM, 0x60), 0);
  EXPECT_EQ(memory.ReadU32(RAM + 0x10060), 0u);
  // Without the trigger the registers are only set, and nothing moves.
  transfer(RAM + 0x20000, L1, 1, 0);
  EXPECT_EQ(memory.ReadU32(RAM + 0x20000), 0u);

  // The frame buffer and the hardware take and give words.
  ListenToTheFrameBuffer();
  // One block is eight words, and neighbouring words are neighbouring pixels. The values are the i
  // + 1 from above, still in the last block since the first transfer.
  transfer(0x08000000, L1 + LAST_BLOCK, 1, TRIGGER);
  EXPECT_EQ(heard,
            "color 0,0 1;color 1,0 5;color 2,0 9;color 3,0 d;color 4,0 11;color 5,0 15;"
            "color 6,0 19;color 7,0 1d;");
  transfer(0x08400000, L1, 1, TRIGGER | LOAD);
  // The second word comes from the depth at 1,0, which is 1 << 12.
  EXPECT_EQ(mmu.ReadU32(L1 + 4), 0x1000u);
}

TEST_F(MemoryAccess, CanBeTakenOverOrWatched)
{
  // The hook's word is cut to the width of the read, 0x84 for a byte and 0x8384 for two, and
  // extended with zeros for 64 bits.
  g_hardware_read_hook = {[](u32 address, u32 size, void* context)
                          {
                            *static_cast<std::string*>(context) +=
                                fmt::format("r{:x}+{};", address, size);
                            return 0x81828384u;
                          },
                          &heard};
  g_hardware_write_hook = {[](u32 address, u32 value, u32 size, void* context) {
                             *static_cast<std::string*>(context) +=
                                 fmt::format("w{:x}+{}={:x};", address, size, value);
                           },
                           &heard};
  EXPECT_EQ(mmu.ReadU8(0x0C000001), 0x84);
  EXPECT_EQ(mmu.ReadU16(0x08000002), 0x8384);
  EXPECT_EQ(mmu.ReadU64(0x0FFFFFF0), 0x81828384u);
  mmu.WriteU16(0x1234, 0x0C008000);
  mmu.WriteU32(0x12345678, 0x08000000);
  EXPECT_EQ(heard, "rc000001+1;r8000002+2;rffffff0+8;wc008000+2=1234;w8000000+4=12345678;");

  heard.clear();
  const auto note = [](u32 offset, u32 size, void* context)
  { *static_cast<std::string*>(context) += fmt::format("{:x}+{};", offset, size); };
  // Observers get the offset within their own region, not the address, and a 64-bit write arrives
  // as two of 4 bytes. The debugger's write is not announced, yet it reaches RAM, as the last read
  // shows.
  g_ram_write_observer = {note, &heard};
  g_l1_write_observer = {note, &heard};
  g_fake_vmem_write_observer = {note, &heard};
  mmu.WriteU8(1, 0x00003001);
  mmu.WriteU64(2, 0xE0000010);
  mmu.WriteU16(3, 0x7E000020);
  mmu.HostWriteU32(guard, 4, 0x00003004);
  EXPECT_EQ(heard, "3001+1;10+4;14+4;20+2;");
  EXPECT_EQ(mmu.ReadU64(0x00003000), 0x0001000000000004u);
}

TEST_F(MemoryAccess, ThatLeadsNowhereIsReported)
{
  constexpr u32 ERROR_INTERRUPT = 1;
  // A reference to the emulated register, so each case can clear it and then see the access set it
  // again.
  u32& cause = machine.system.GetProcessorInterface().m_interrupt_cause;
  // All four set the interrupt cause, but a read at 0x10000000 from code elsewhere gives no alert.
  // It does give one when pc is that address itself.
  struct
  {
    const char* what;
    u32 pc, address;
    bool write;
    const char* alert;
  } const cases[] = {
      {"a look for extra RAM", 0x3000, 0x10000000, false, ""},
      {"the same from there", 0x10000000, 0x10000000, false,
       "Unable to resolve read address 10000000 PC 10000000\n"},
      {"read", 0x3000, 0x20000000, false, "Unable to resolve read address 20000000 PC 3000\n"},
      {"write", 0x3000, 0x10000000, true, "Unable to resolve write address 10000000 PC 3000\n"},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    cause = 0;
    state.pc = c.pc;
    if (c.write)
      mmu.WriteU32(1, c.address);
    else
      EXPECT_EQ(mmu.ReadU32(c.address), 0u);
    EXPECT_EQ(cause, ERROR_INTERRUPT);
    EXPECT_EQ(machine.TakeAlerts(), c.alert);
  }

  // A debugger's mistakes are not the guest's.
  cause = 0;
  EXPECT_EQ(mmu.HostReadU32(guard, 0x0C003000), 0u);
  mmu.HostWriteU32(guard, 1, 0x0C003000);
  EXPECT_EQ(cause, 0u);
  EXPECT_EQ(machine.TakeAlerts(),
            "Unable to resolve read address c003000 PC 3000\n"
            "Unable to resolve write address c003000 PC 3000\n");

  // Without the guest's own fault handling a fault is reported, and the instruction completes: a
  // pause must not bring it again and again.
  state.msr = MSR_DR;
  machine.system.SetPauseOnPanicMode(true);
  memory.WriteU32(0x80640000, 0x3000);  // lwz r3,0(r4)
  // The 1 must be gone afterwards, which shows that the failed load has still written its
  // register, with 0.
  state.gpr[3] = 1;
  state.gpr[4] = 0x20000000;
  machine.system.GetInterpreter().SingleStep();
  EXPECT_THAT(machine.TakeAlerts(), testing::StartsWith("Invalid read from 0x20000000, PC = 0x0"));
  EXPECT_EQ(state.pc, 0x3004u);
  EXPECT_EQ(state.gpr[3], 0u);
  EXPECT_TRUE(machine.system.GetCPU().IsStepping());
}

TEST_F(MemoryAccess, OfADebuggerGivesTexts)
{
  // The 11th byte is the terminating zero, which ends the first read; the second is ended by its
  // length of 4.
  memory.CopyToEmu(0x3000, "0123456789", 11);
  EXPECT_EQ(mmu.HostReadString(guard, 0x3000), "0123456789");
  EXPECT_EQ(mmu.HostReadString(guard, 0x3000, 4), "0123");
  EXPECT_EQ(mmu.HostReadU16String(guard, 0x3000, 1), u"\u3031");
  memory.WriteU32(0x41424344, 0x017FFFFC);  // the RAM's end ends it
  EXPECT_EQ(mmu.HostReadString(guard, 0x017FFFFD), "BCD");
  // Characters are big-endian pairs of bytes. After 0x42 0x43 a single byte is left before the end
  // of RAM, too little for another one.
  EXPECT_EQ(mmu.HostReadU16String(guard, 0x017FFFFD), u"\u4243");

  // Code needs an address that is a multiple of 4, so 0x3002 counts as data only. The virtual
  // space needs translation to be on, while the physical one ignores it.
  struct
  {
    u32 msr, address;
    AddressSpaceKind space;
    bool data, code;
  } const cases[] = {
      {0, 0x3000, AddressSpaceKind::Effective, true, true},
      {0, 0x3002, AddressSpaceKind::Effective, true, false},
      {0, 0x01800000, AddressSpaceKind::Effective, false, false},
      {0, 0x3000, AddressSpaceKind::Virtual, false, false},
      {MSR_DR | MSR_IR, 0x3000, AddressSpaceKind::Effective, false, false},
      {MSR_DR | MSR_IR, 0x3000, AddressSpaceKind::Physical, true, true},
      {MSR_DR | MSR_IR, 0x40003000, AddressSpaceKind::Virtual, true, true},
  };
  for (const auto& c : cases)
  {
    state.msr = c.msr;
    EXPECT_EQ(HostIsRAMAddress(guard, c.address, c.space), c.data) << std::hex << c.address;
    EXPECT_EQ(HostIsInstructionRAMAddress(guard, c.address, c.space), c.code)
        << std::hex << c.address;
  }
}

TEST_F(MemoryAccess, OfRecompiledCodeIsTheSame)
{
  WriteU64Thunk(mmu, 0x8182838485868788, 0x3000);
  EXPECT_EQ(ReadU8Thunk(mmu, 0x3001), 0x82u);
  EXPECT_EQ(ReadU16Thunk(mmu, 0x3002), 0x8384u);
  EXPECT_EQ(ReadU32Thunk(mmu, 0x3004), 0x85868788u);
  // The swapped thunks store the value with its bytes reversed, so the 0x88 comes first.
  WriteU64SwappedThunk(mmu, 0x8182838485868788, 0x3000);
  EXPECT_EQ(ReadU64Thunk(mmu, 0x3000), 0x8887868584838281u);
  // Only the low bits of a register count for a narrow store, so the FFs must not show up. Byte 1
  // is not written here and keeps the 0x87 of the store before.
  WriteU8Thunk(mmu, 0xFFFFFF11, 0x3000);
  WriteU16Thunk(mmu, 0xFFFF2233, 0x3002);
  WriteU32Thunk(mmu, 0x44556677, 0x3004);
  EXPECT_EQ(ReadU64Thunk(mmu, 0x3000), 0x1187223344556677u);
  // The swap stays within the narrow value: 0x2233 becomes 0x3322, without the FFs above it.
  WriteU16SwappedThunk(mmu, 0xFFFF2233, 0x3002);
  WriteU32SwappedThunk(mmu, 0x44556677, 0x3004);
  EXPECT_EQ(ReadU64Thunk(mmu, 0x3000), 0x1187332277665544u);
  ClearDataCacheBlockThunk(mmu, 0x3000);
  EXPECT_EQ(ReadU64Thunk(mmu, 0x3000), 0u);
}
