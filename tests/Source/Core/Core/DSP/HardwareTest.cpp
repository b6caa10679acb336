/*
 * Drives the DSP's hardware registers directly, without running any DSP code, and checks what is
 * logged, transferred and hashed. The fixture registers itself as the core's observer, so
 * `Transfer` can tell a DMA that took place from one that was refused. The tests then compare that
 * length with the memory contents, the log or the alerts.
 */
#include <fmt/core.h>

#include "Common/Hash.h"
#include "Core/DSP/DSPHWInterface.h"
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/HW/Memmap.h"
#include "Source/Core/Core/DSP/TestDSP.h"

using namespace DSP;
using testing::HasSubstr;

namespace
{
class DSPHardware : public testing::Test, public TestDSP, HwAccessObserver
{
protected:
  DSPHardware() { dsp.GetCore().observer = this; }

  /// Returns the length that the observer has heard of.
  std::optional<u16> Transfer(u16 direction, u32 main_address, u16 dsp_word, u16 length)
  {
    // Clears the length of an earlier transfer, so that an empty result means that no DMA was
    // reported this time.
    m_length.reset();
    Write(HwAddress(DSCR), direction);
    Write(HwAddress(DSMAH), u16(main_address >> 16));
    Write(HwAddress(DSMAL), u16(main_address));
    Write(HwAddress(DSPA), dsp_word);
    // The length has to come last, because writing it starts the transfer with whatever the other
    // registers hold. It reads as 0 once the transfer is over.
    Write(HwAddress(DSBL), length);
    EXPECT_EQ(Read(HwAddress(DSBL)), 0);
    EXPECT_EQ(Read(HwAddress(DSCR)), direction);
    return m_length;
  }

private:
  void OnHwRegRead(u16, u16) override {}
  void OnHwRegWrite(u16, u16) override {}
  void OnDma(u16, u32, u16, u16 length, const u16*) override { m_length = length; }

  std::optional<u16> m_length;
};
}  // namespace

TEST_F(DSPHardware, LogsWhatItDoesNotKnow)
{
  LogRecorder log;
  g_dsp.pc = 0x12;
  Write(0x1000, 0x1234);
  // Unknown addresses read as 0, and the OR checks all three reads at once.
  EXPECT_EQ(Read(0x1000) | Read(0x2000) | DSPMemoryMap::ReadCodeMem(g_dsp, 0x1000), 0);
  Write(0xFFB0, 7);
  // The second hex digit of the address makes no difference here: 0xF0B0 reaches the register
  // written at 0xFFB0.
  EXPECT_EQ(Read(0xF0B0), 7);
  // This write and the 0 to DIRQ must log nothing, as the text expected at the end has no room for
  // them.
  Write(HwAddress(COEF_A1_0), 1);
  Write(HwAddress(DIRQ), 0);
  Write(HwAddress(DIRQ), 2);

  const std::string text = log.Take();
  EXPECT_THAT(text, testing::StartsWith("0012 DSP ERROR: Write to UNKNOWN (1000) memory\n"));
  EXPECT_THAT(text, HasSubstr("0012 DSP ERROR: Read from UNKNOWN (2000) memory\n"));
  EXPECT_THAT(text, HasSubstr("0012 DSP ERROR: Executing from invalid (1000) memory\n"));
  EXPECT_THAT(text, testing::EndsWith("0012 MW ffb0 (0007)\n0012 MR f0b0 (0007)\n"
                                      "Unknown Interrupt Request pc=0x0012 (0x0002)\n"));
}

TEST_F(DSPHardware, TransfersOnlyWhatFits)
{
  // These are 0x4002 bytes, enough for the longest transfer in the table.
  const std::vector<u16> words(0x2001, 0x1234);
  WriteMainRAM(0, words);
  const struct
  {
    u16 direction, dsp_word, length;
    // The length in bytes that goes through, or nothing if the DMA is refused. From word 0xFFE
    // only two words are left before 0x1000, so 0x20 bytes shrink to 4.
    std::optional<u16> transferred;
    const char* message = "";
    u16 mask = 0;
  } cases[] = {
      {0, 0, 3, 3},
      {0, 0, 0x4000, 0x2000},
      {0, 0xFFE, 0x20, 4},
      {2, 0xFFE, 0x20, 4, "*** Copy new UCode from 0x00000000 to 0x1ffc"},
      {0,
       0,
       0x4002,
       {},
       "DMA ERROR: PC: 0000, Control: 0004, Address: 00000000, DSP Address: 0000, Size: 4002"},
      {2, 0x1000, 2, {}, "DMA ERROR"},
      {3, 8, 2, {}, "*** idma_out IRAM_DSP (0x0008) -> RAM (0x00000000) : size (0x00000002)"},
      {0, 0, 2, {}, "Masked DMA skipped", 1},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(
        fmt::format("direction {}, {:#x} bytes at {:#x}", c.direction, c.length, c.dsp_word));
    dsp.GetCore().Reset();
    Write(HwAddress(AMDM), c.mask);
    LogRecorder log;
    EXPECT_EQ(Transfer(c.direction, 0, c.dsp_word, c.length), c.transferred);
    EXPECT_THAT(log.Take(), HasSubstr(c.message));

    const u16* const memory = c.direction < 2 ? g_dsp.dram : g_dsp.iram;
    const u16 length = c.transferred.value_or(0);
    // An odd length leaves its last byte out: 3 bytes fill one word.
    EXPECT_EQ(std::count(memory, memory + DRAM_SIZE, 0x1234), length / 2);
    const u8* const source = system.GetMemory().GetPointerForRange(0, length);
    // Only a transfer into the instruction RAM sets the hash, which covers the bytes in main RAM
    // and just the length that went through.
    EXPECT_EQ(g_dsp.iram_crc,
              c.direction == 2 && length ? Common::HashRotateXor(source, length) : 0);
  }
}

TEST_F(DSPHardware, SurvivesWildTransfers)
{
  const u32 ram_size = system.GetMemory().GetRAM().size;
  for (u16 direction = 0; direction < 4; ++direction)
  {
    // An odd address, a range across the end of the RAM, one right behind it and one at the top of
    // the address space.
    for (const u32 main_address : {1u, ram_size - 3, ram_size, 0xFFFFFFFFu})
    {
      for (const u16 dsp_word : {0x0FFF, 0x8001, 0xFFFF})
      {
        for (const u16 length : {0, 0x3FFF, 0xFFFF})
          Transfer(direction, main_address, dsp_word, length);
      }
    }
  }
  EXPECT_THAT(TakeAlerts(),
              testing::AllOf(HasSubstr("Unknown Pointer"), HasSubstr("Oversized range")));
}
