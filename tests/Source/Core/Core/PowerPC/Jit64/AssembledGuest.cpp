/*
 * Turns assembly text into a memory image with the PowerPC cross tools, and sets up a machine that
 * can run it. The constructor copies the image to physical address 0, adds a few hardware
 * registers, fills the block and page translation, and leaves the CPU at START. Run() then lets it
 * go until something stops it, mostly the guest's own write to the stop register, and Describe()
 * turns the outcome into text that can be compared with that of another run. The addresses in the
 * prelude repeat constants of the class, so the two have to be changed together.
 */
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

#include <fmt/format.h>

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Eventually.h"
#include "TemporaryFolder.h"
#include "guest/CommandOutput.h"

using namespace PowerPC;

namespace
{
// The `stop` macro gets here by 0x0C010000 - 0x1000.
constexpr u32 STOP_REGISTER = 0x0C00F000;
constexpr u32 PAGE_TABLE = 0x30000;
// Low data addresses lead here while translation is on: DATA - BASE then reads 0x01020000, and
// 0x00020000 when it is off.
constexpr u32 LOW_FRAME = 0x01000000;

// With a VSID of 0 the page's entry is the table's first.
constexpr std::string_view PRELUDE = R"(
  .set BASE, 0x80000000;  .set DATA, BASE + 0x20000;  .set FRAME, 0x21000;  .set PAGE, 0x20000000
  .set HID0, 1008;  .set HID2, 920;  .set QUANT2, 914;  .set WPAR, 921
  .macro li32 d, value;  lis \d, \value@h;  ori \d, \d, \value@l;  .endm
  .macro stop;  lis r31, 0x0C01;  stw r31, -0x1000(r31);  b .;  .endm
  .macro map;  lis r31, 0x8000;  stw r31, 0(r2);  .endm
  .macro unmap;  li r31, 0;  stw r31, 0(r2);  lis r31, PAGE@h;  tlbie r31;  .endm
  .macro vector address;  .text 0;  .org \address;  .endm
  .macro translate_data rt;  mfmsr \rt;  ori \rt, \rt, 0x10;  mtmsr \rt;  .endm
  .text 2
start:
)";
}  // namespace

std::string AssembleGuest(std::string_view source)
{
  // The parts of the text section come in the order of their numbers.
  const TemporaryFolder folder;
  // The source goes into subsection 2 and the handlers into subsection 0. The closing `.org` pads
  // subsection 0 to 0x3000, so that the source begins exactly at START however many handlers there
  // are.
  folder.Write("guest.s", fmt::format("{}{}\n.text 0\n.org {}\n", PRELUDE, source,
                                      AssembledGuest::START - AssembledGuest::BASE));
  // The steps are chained, so a failed one keeps `cat` from running and no image comes out.
  // Linking at BASE makes absolute labels point into the translated range.
  return ReadCommandOutput(
      fmt::format("cd '{}' && powerpc-linux-gnu-as -m750cl -mregnames guest.s -o guest.o && "
                  "powerpc-linux-gnu-ld -Ttext={:#x} -e0 guest.o -o guest && "
                  "powerpc-linux-gnu-objcopy -O binary -j .text guest image && cat image",
                  folder.Path().string(), AssembledGuest::BASE));
}

AssembledGuest::AssembledGuest(const std::string& image, const Core::MachineOptions& options)
    : TestMachine(options)
{
  const Core::CPUThreadGuard guard(system);
  Memory::MemoryManager& memory = system.GetMemory();
  memory.CopyToEmu(0, image.data(), image.size());

  MMIO::Mapping& registers = *memory.GetMMIOMapping();
  // This handler and the read counter below capture `this`, so the object has to stay where it was
  // built.
  registers.Register<u32>(
      STOP_REGISTER, nullptr,
      MMIO::ComplexWrite<u32>([this](Core::System&, u32, u32) { system.GetCPU().Break(); }));
  registers.Register<u32>(
      0x0C002000,
      MMIO::ComplexRead<u32>([this](Core::System&, u32) { return 0x0C000000 + ++m_reads; }),
      nullptr);
  registers.Register<u16>(0x0C002004, MMIO::Constant<u16>(0x8001), nullptr);
  // A read gives 0xF234 & 0x80FF = 0x8034.
  registers.Register<u16>(0x0C002006, MMIO::DirectRead<u16>(&m_direct_register, 0x80FF), nullptr);

  HW::ProcessorInterfaceUnit& ring = system.GetProcessorInterface();
  ring.m_fifo_cpu_base = ring.m_fifo_cpu_write_pointer = DATA - BASE;
  // The ring ends one burst of 32 bytes below FRAME, so the gather pipe doesn't write into the
  // memory of the mapped page.
  ring.m_fifo_cpu_end = FRAME - 32;

  const struct
  {
    u32 spr, effective, physical, length;
  } blocks[] = {
      {SPR_IBAT0U, BASE, 0, 0x7FF},
      {SPR_IBAT0U + 2, 0, 0, 0x3F},  // for code that goes on without translation
      {SPR_DBAT0U, BASE, 0, 0x7FF},
      {SPR_DBAT0U + 2, 0, LOW_FRAME, 0x3F},
      {SPR_DBAT0U + 4, 0x0C000000, 0x0C000000, 0},
  };
  for (const auto& block : blocks)
  {
    // The length counts blocks of 128 KiB less one: 0x7FF covers 256 MiB and makes the first upper
    // word 0x80001FFF. The 3 makes it valid for supervisor and user, and the 2 in the lower word
    // allows reads and writes.
    state.spr[block.spr] = block.effective | block.length << 2 | 3;
    state.spr[block.spr + 1] = block.physical | 2;
  }
  memory.WriteU32(FRAME | 0x182, PAGE_TABLE + 4);  // referenced, changed, writeable
  state.gpr[2] = BASE + PAGE_TABLE;
  state.spr[SPR_SDR1] = PAGE_TABLE;
  state.spr[SPR_HID0] = HID0_DCE;
  state.spr[SPR_HID2] = HID2_PSE | HID2_LSQE | HID2_LCE;
  state.msr = MSR_FP | MSR_DR | MSR_IR;
  // The registers above were written straight into the state, so what is derived from them has to
  // be brought up to date before the first instruction.
  system.GetMMU().RebuildInstructionBATTable();
  system.GetMMU().RebuildDataBATTable();
  system.GetMMU().ApplySDR1();
  system.GetPowerPC().OnMsrChanged();
  state.pc = state.next_pc = START;
}

void AssembledGuest::Run()
{
  CPU::CPUManager& cpu = system.GetCPU();
  cpu.SetStepping(false);
  // When the time runs out this only records a failure; the CPU is stopped below all the same.
  EXPECT_TRUE(Eventually([&] { return cpu.IsStepping(); })) << "the guest doesn't end";
  cpu.SetStepping(true);  // waits until it stands
}

std::string AssembledGuest::Describe()
{
  std::string text =
      fmt::format("pc {:08x}\nmsr {:08x}\nlr {:08x}\nctr {:08x}\nxer {:08x}\n", state.pc, state.msr,
                  state.spr[SPR_LR], state.spr[SPR_CTR], state.GetXER());
  for (u32 i = 0; i < 32; ++i)
  {
    text += fmt::format("r{0} {1:08x}\nf{0} {2:016x} {3:016x}\n", i, state.gpr[i], state.ps[i].ps0,
                        state.ps[i].ps1);
  }
  for (u32 address = DATA; address < DATA_END; address += 4)
  {
    // Words of zero are left out, so an address that is missing from the text holds 0.
    if (const u32 word = system.GetMemory().ReadU32(address))
      text += fmt::format("{:08x}: {:08x}\n", address, word);
  }
  return text + TakeAlerts();
}
