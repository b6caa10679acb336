#include "guest/Run.h"

#include <array>
#include <chrono>
#include <cstdio>
#include <stdexcept>

#include <fmt/format.h>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Common/Swap.h"
#include "Common/Threads/AutoResetEvent.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HLE/HLE.h"
#include "Core/HW/CPU.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/Memmap.h"
#include "Core/Machine.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace Guest
{
namespace
{
// Registers of our own, by which the guest's exception vectors reach the host.
constexpr u32 SYSTEM_CALL_REGISTER = 0x0C00F000;
constexpr u32 CRASH_REGISTER = 0x0C00F004;

constexpr int CRASHED = 125;

// Where a system call leaves r3 to r5, and finds the new r3.
constexpr u32 SYSTEM_CALL_ARGUMENTS = 0x1800;

constexpr u32 SYSTEM_CALL_VECTOR = 0xC00;
constexpr u32 FIRST_VECTOR = 0x100, LAST_VECTOR = 0x1700;

// The page table lies below the program, in 64 KiB: 1024 groups hold the pages of all the RAM.
constexpr u32 PAGE_TABLE = 0x00010000;
constexpr u32 PAGE_TABLE_GROUPS = 1024;
constexpr u32 VSID = 0x00ABCD;
constexpr u32 FIRST_MAPPED_PAGE = 0x00020000;  // nothing below: null pointers fault

// The stack grows down from the end of the RAM, and the heap up to here.
constexpr u32 STACK_BOTTOM = RAM_SIZE - 0x100000;

constexpr u32 HID0_CACHES = 0xC000;
constexpr u32 HID2_GEKKO = 0xB0000000;  // paired singles, quantized transfers, locked cache

/// Neighbours in the program's eyes are none in memory.
u32 ScatterPages(u32 address)
{
  return address ^ 0x3000;
}

/// A program in a machine.
class Runner
{
public:
  Runner(const Program& program, const RunOptions& options) : m_program(program), m_options(options)
  {
  }

  RunResult Run()
  {
    // Only this one setting makes the data cache's model part of a machine.
    const bool cached = m_options.machine == MachineKind::Cached;
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::AccurateCPUCache, cached);
    Config::SetOnLayer(Config::LayerKind::CurrentRun, Config::DebugModeEnabled,
                       m_options.debug != nullptr);
    if (!Core::StartMachine(m_system, {.mmu = true,
                                       .recompiler = m_options.recompiler,
                                       .adjust_recompiler = m_options.adjust_recompiler}))
    {
      throw std::runtime_error("can't start the machine");
    }
    Load();
    if (m_options.use_symbols)
      LoadSymbols();
    if (m_options.debug)
      m_options.debug(Core::CPUThreadGuard(m_system));
    const auto start = std::chrono::steady_clock::now();
    // The machine would go on where the program has gone wrong.
    Common::SetAlertHandler(
        [this](std::string_view text, bool, Common::AlertStyle)
        {
          End(CRASHED, std::string(text));
          return true;
        });
    m_system.GetCPU().SetStepping(false);
    WaitForEnd();
    m_result.seconds =
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    ForgetDebugging();
    Core::StopMachine(m_system);
    Common::SetAlertHandler({});
    return m_result;
  }

private:
  bool IsPaged() const { return m_options.machine >= MachineKind::Paged; }
  u32 ToPhysical(u32 address) const { return IsPaged() ? ScatterPages(address) : address; }

  void WaitForEnd()
  {
    if (!m_options.debug)
      m_ended.Wait();
    while (m_options.debug && !m_ended.WaitFor(std::chrono::milliseconds(1)))
    {
      CPU::CPUManager& cpu = m_system.GetCPU();
      if (!cpu.IsStepping())
        continue;
      // It would say the same if another thread had only paused the machine.
      const bool was_running = Core::PauseAndLockSystem(m_system);
      if (!was_running && !m_has_ended)
      {
        m_options.debug(Core::CPUThreadGuard(m_system));
        cpu.SetStepping(false);
      }
      Core::UnlockAndRestoreSystem(m_system, was_running);
    }
  }

  void LoadSymbols()
  {
    using enum Common::Symbol::Type;
    const Core::CPUThreadGuard guard(m_system);
    PPCSymbolDatabase& symbols = m_power_pc.GetSymbolDatabase();
    for (const Program::Symbol& symbol : m_program.symbols)
    {
      symbols.AddKnownSymbol(guard, symbol.address, symbol.size, symbol.name,
                             symbol.is_function ? Function : Data);
    }
    HLE::SetHooksOfKnownFunctions(symbols);
  }

  /// The next program starts without.
  void ForgetDebugging()
  {
    const Core::CPUThreadGuard guard(m_system);
    m_power_pc.GetDebugInterface().ClearAll(guard);
    m_power_pc.GetSymbolDatabase().Clear(guard);
    HLE::ClearHooks();
  }

  void Load()
  {
    const Core::CPUThreadGuard guard(m_system);
    InstallVectors();
    for (const Program::Segment& segment : m_program.segments)
    {
      for (u32 done = 0; done < segment.data.size();)
      {
        const u32 address = segment.address + done;
        const u32 size = std::min(u32(segment.data.size()) - done, 0x1000 - (address & 0xFFF));
        m_memory.CopyToEmu(ToPhysical(address), &segment.data[done], size);
        done += size;
      }
    }
    m_break = (m_program.end + 0xF) & ~0xFu;

    m_state.spr[PowerPC::SPR_HID0] = HID0_CACHES;
    m_state.spr[PowerPC::SPR_HID2] = HID2_GEKKO;
    m_state.msr = PowerPC::MSR_FP | PowerPC::MSR_RI;
    if (m_options.machine != MachineKind::Real)
    {
      m_state.msr |= PowerPC::MSR_DR | PowerPC::MSR_IR;
      if (IsPaged())
        InstallPageTable();
      else
        InstallBATs();
    }
    m_power_pc.OnMsrChanged();

    // The first frame has no caller.
    m_state.gpr[1] = RAM_SIZE - 0x40;
    m_state.pc = m_state.next_pc = m_program.entry;
  }

  void InstallVectors()
  {
    for (u32 vector = FIRST_VECTOR; vector <= LAST_VECTOR; vector += 0x100)
    {
      const u32 target = vector == SYSTEM_CALL_VECTOR ? SYSTEM_CALL_REGISTER : CRASH_REGISTER;
      const u32 upper = (target >> 16) + 1;  // the lower half counts as negative
      const u32 code[] = {
          0x90600000 | SYSTEM_CALL_ARGUMENTS,        // stw r3, arguments(0)
          0x90800000 | (SYSTEM_CALL_ARGUMENTS + 4),  // stw r4, arguments+4(0)
          0x90A00000 | (SYSTEM_CALL_ARGUMENTS + 8),  // stw r5, arguments+8(0)
          0x7D3043A6,                                // mtspr SPRG0, r9
          0x3D200000 | upper,                        // lis r9, upper
          0x90090000 | (target & 0xFFFF),            // stw r0, lower(r9)
          0x7D3042A6,                                // mfspr r9, SPRG0
          0x80600000 | SYSTEM_CALL_ARGUMENTS,        // lwz r3, arguments(0)
          0x4C000064,                                // rfi
      };
      for (u32 i = 0; i < std::size(code); ++i)
        m_memory.WriteU32(code[i], vector + 4 * i);
    }
    MMIO::Mapping& registers = *m_memory.GetMMIOMapping();
    registers.Register<u32>(
        SYSTEM_CALL_REGISTER, nullptr,
        MMIO::ComplexWrite<u32>([this](Core::System&, u32, u32 number) { ServeCall(number); }));
    registers.Register<u32>(CRASH_REGISTER, nullptr,
                            MMIO::ComplexWrite<u32>([this](Core::System&, u32, u32) { Crash(); }));
  }

  void InstallBATs()
  {
    for (const u32 spr : {PowerPC::SPR_IBAT0U, PowerPC::SPR_DBAT0U})
    {
      m_state.spr[spr] = 0x3FF << 2 | 3;  // 128 MiB from address 0
      m_state.spr[spr + 1] = 2;           // to the same place, readable and writeable
    }
    m_mmu.RebuildInstructionBATTable();
    m_mmu.RebuildDataBATTable();
  }

  void InstallPageTable()
  {
    std::array<u8, PAGE_TABLE_GROUPS> used{};
    for (u32 page = FIRST_MAPPED_PAGE; page < RAM_SIZE; page += 0x1000)
    {
      u32 group = (page >> 12 ^ VSID) % PAGE_TABLE_GROUPS;
      u32 secondary = 0;
      if (used[group] == 8)
      {
        group = ~group % PAGE_TABLE_GROUPS;
        secondary = 0x40;
      }
      const u32 entry = PAGE_TABLE + group * 64 + used[group]++ * 8;
      m_memory.WriteU32(0x80000000 | VSID << 7 | secondary | page >> 22, entry);
      m_memory.WriteU32(ScatterPages(page) | 2, entry + 4);
    }
    m_state.sr.fill(VSID);
    m_state.spr[PowerPC::SPR_SDR1] = PAGE_TABLE;
    m_mmu.SegmentRegistersChanged();
    m_mmu.ApplySDR1();
  }

  /// Linux's convention: the number in r0, arguments from r3 on, the result in r3, and CR0[SO] set
  /// on an error. CPU thread, inside the exception.
  void ServeCall(u32 number)
  {
    constexpr u32 EXIT = 1, WRITE = 4, BRK = 45, EXIT_GROUP = 234;
    constexpr u32 BAD_DESCRIPTOR = 9, NO_SUCH_CALL = 38;
    if (m_has_ended)
      return;
    // The registers themselves may be in the host's.
    const Core::CPUThreadGuard guard(m_system);
    const auto read_argument = [&](u32 index)
    { return m_mmu.HostReadU32(guard, SYSTEM_CALL_ARGUMENTS + 4 * index); };
    u32 result = read_argument(0);
    bool failed = false;
    switch (number)
    {
      case EXIT:
      case EXIT_GROUP:
        End(int(result & 0xFF));
        return;
      case WRITE:
        failed = !Write(result, ReadGuest(guard, read_argument(1), read_argument(2)));
        result = failed ? BAD_DESCRIPTOR : read_argument(2);
        break;
      case BRK:
        if (result >= m_program.end && result <= STACK_BOTTOM)
          m_break = result;
        result = m_break;
        break;
      default:
        result = NO_SUCH_CALL;
        failed = true;
        break;
    }
    m_mmu.HostWriteU32(guard, result, SYSTEM_CALL_ARGUMENTS);
    const u32 cr = m_state.cr.Pack();
    m_state.cr.Unpack(failed ? cr | 0x10000000 : cr & ~0x10000000u);
  }

  bool Write(u32 descriptor, std::string_view bytes)
  {
    if (descriptor == 1)
      m_options.write(bytes);
    else if (descriptor == 2)
      std::fwrite(bytes.data(), 1, bytes.size(), stderr);
    return descriptor == 1 || descriptor == 2;
  }

  std::string ReadGuest(const Core::CPUThreadGuard& guard, u32 address, u32 size)
  {
    std::string bytes(std::min(size, RAM_SIZE), '\0');
    for (char& byte : bytes)
      byte = char(m_mmu.HostReadU8(guard, ToPhysical(address++)));  // translation is off here
    return bytes;
  }

  void Crash()
  {
    End(CRASHED, fmt::format("the guest raised exception {:#x} at {:#010x} (DAR {:#010x})",
                             m_state.pc & ~0xFFu, m_state.spr[PowerPC::SPR_SRR0],
                             m_state.spr[PowerPC::SPR_DAR]));
  }

  /// The first reason counts: the guest runs on to the end of its block.
  void End(int exit_code, std::string crash = {})
  {
    if (m_has_ended)
      return;
    m_has_ended = true;
    m_result.exit_code = exit_code;
    m_result.crash = std::move(crash);
    m_result.ticks = u64(m_system.GetCoreTiming().GetTicks());
    m_system.GetCPU().Break();
    m_ended.Set();
  }

  const Program& m_program;
  const RunOptions& m_options;
  Core::System& m_system = Core::System::GetInstance();
  Memory::MemoryManager& m_memory = m_system.GetMemory();
  PowerPC::MMU& m_mmu = m_system.GetMMU();
  PowerPC::PowerPCManager& m_power_pc = m_system.GetPowerPC();
  PowerPC::PowerPCState& m_state = m_power_pc.GetState();
  Common::AutoResetEvent m_ended;
  bool m_has_ended = false;
  u32 m_break = 0;
  RunResult m_result;
};
}  // namespace

std::optional<MachineKind> ParseMachineKind(std::string_view name)
{
  constexpr std::string_view names[] = {"real", "bat", "paged", "cached"};
  for (u8 i = 0; i < std::size(names); ++i)
  {
    if (names[i] == name)
      return MachineKind(i);
  }
  return std::nullopt;
}

RunResult Run(const Program& program, const RunOptions& options)
{
  return Runner(program, options).Run();
}
}  // namespace Guest
