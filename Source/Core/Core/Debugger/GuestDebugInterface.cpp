#include "Core/Debugger/GuestDebugInterface.h"

#include <charconv>
#include <iterator>
#include <utility>

#include <fmt/format.h>

#include "Common/HookableEvent.h"
#include "Common/Text.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/Debugger/GuestThreadView.h"
#include "Core/Debugger/PPCDisassembler.h"
#include "Core/HW/CPU.h"
#include "Core/HW/DSP.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "VideoCommon/VideoEvents.h"

using Core::CPUThreadGuard;

GuestDebugInterface::GuestDebugInterface(Core::System& system, PPCSymbolDatabase& symbols)
    : m_system(system), m_symbols(symbols)
{
}

GuestDebugInterface::~GuestDebugInterface() = default;

void GuestDebugInterface::Init()
{
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  CoreTiming::EventType* const event =
      timing.RegisterEvent("ApplyFramePatches", [this](Core::System& system, u64, s64)
                           { m_patches.ApplyEachFrame(CPUThreadGuard(system)); });
  // Frames end on the video thread.
  m_frame_hook = m_system.GetVideoEvents().frame_end.AddHook(
      [this, &timing, event]
      {
        if (m_patches.HasEachFrame())
          timing.ScheduleEvent(0, event, 0, CoreTiming::ScheduleOrigin::AskAtCall);
      });
}

void GuestDebugInterface::Shutdown()
{
  m_frame_hook.reset();
  m_patches.DisableOnce(CPUThreadGuard(m_system));
}

std::size_t GuestDebugInterface::AddWatch(u32 address, std::string name)
{
  return m_watches.Add(address, std::move(name));
}

const Common::Watch& GuestDebugInterface::WatchAt(std::size_t index) const
{
  return m_watches.At(index);
}

const std::vector<Common::Watch>& GuestDebugInterface::AllWatches() const
{
  return m_watches.All();
}

void GuestDebugInterface::RemoveWatchesByAddress(u32 address)
{
  m_watches.RemoveAddress(address);
}

void GuestDebugInterface::UpdateWatch(std::size_t index, u32 address, std::string name)
{
  m_watches.Update(index, address, std::move(name));
}

void GuestDebugInterface::SetWatchAddress(std::size_t index, u32 address)
{
  m_watches.SetAddress(index, address);
}

void GuestDebugInterface::SetWatchName(std::size_t index, std::string name)
{
  m_watches.SetName(index, std::move(name));
}

void GuestDebugInterface::SetWatchLocked(std::size_t index, bool locked)
{
  m_watches.SetLocked(index, locked);
}

void GuestDebugInterface::EnableWatch(std::size_t index)
{
  m_watches.Enable(index);
}

void GuestDebugInterface::DisableWatch(std::size_t index)
{
  m_watches.Disable(index);
}

bool GuestDebugInterface::HasEnabledWatchAt(u32 address) const
{
  return m_watches.HasEnabledAt(address);
}

void GuestDebugInterface::RemoveWatchByIndex(std::size_t index)
{
  m_watches.RemoveAt(index);
}

void GuestDebugInterface::LoadWatchLines(const std::vector<std::string>& lines)
{
  m_watches.LoadLines(lines);
}

std::vector<std::string> GuestDebugInterface::SaveWatchLines() const
{
  return m_watches.SaveLines();
}

void GuestDebugInterface::ClearWatches()
{
  m_watches.Clear();
}

void GuestDebugInterface::AddPatch(const CPUThreadGuard& guard, u32 address, std::vector<u8> bytes)
{
  m_patches.AddOnce(guard, address, std::move(bytes));
}

void GuestDebugInterface::AddPatch(const CPUThreadGuard& guard, u32 address, u32 value)
{
  m_patches.AddOnce(guard, address, value);
}

void GuestDebugInterface::AddFramePatch(const CPUThreadGuard& guard, u32 address,
                                        std::vector<u8> bytes)
{
  m_patches.AddEachFrame(guard, address, std::move(bytes));
}

void GuestDebugInterface::AddFramePatch(const CPUThreadGuard& guard, u32 address, u32 value)
{
  m_patches.AddEachFrame(guard, address, value);
}

const std::vector<Common::MemoryPatch>& GuestDebugInterface::AllPatches() const
{
  return m_patches.All();
}

void GuestDebugInterface::RemovePatchByAddress(const CPUThreadGuard& guard, u32 address)
{
  m_patches.RemoveAddress(guard, address);
}

void GuestDebugInterface::EnablePatch(const CPUThreadGuard& guard, std::size_t index)
{
  m_patches.Enable(guard, index);
}

void GuestDebugInterface::DisablePatch(const CPUThreadGuard& guard, std::size_t index)
{
  m_patches.Disable(guard, index);
}

bool GuestDebugInterface::HasEnabledPatchAt(u32 address) const
{
  return m_patches.HasEnabledAt(address);
}

void GuestDebugInterface::RemovePatchByIndex(const CPUThreadGuard& guard, std::size_t index)
{
  m_patches.RemoveAt(guard, index);
}

void GuestDebugInterface::ClearPatches(const CPUThreadGuard& guard)
{
  m_patches.Clear(guard);
}

void GuestDebugInterface::WritePatchBytes(const CPUThreadGuard& guard, std::size_t index)
{
  m_patches.WriteStoredBytes(guard, index);
}

std::vector<GuestThreadView> GuestDebugInterface::ListGuestThreads(
    const CPUThreadGuard& guard) const
{
  return ::ListGuestThreads(guard);
}

std::string GuestDebugInterface::DisassembleAt(const CPUThreadGuard* guard, u32 address) const
{
  constexpr u32 HOOK_OPCODE = 1;
  if (!guard)
    return "<unknown>";
  if (!PowerPC::HostIsRAMAddress(*guard, address))
    return "(No RAM here)";
  const u32 word = ReadInstructionWord(*guard, address);
  std::string text = PPCDisassembler::Disassemble(word, address, true);
  if (word >> 26 == HOOK_OPCODE)
    text += " (hle)";
  return text;
}

u32 GuestDebugInterface::ColourAt(const CPUThreadGuard* guard, u32 address) const
{
  constexpr u32 WHITE = 0xFFFFFF, GREY = 0xEEEEEE, DATA = 0xEEEEFF;
  constexpr u32 FUNCTIONS[] = {0xD0FFFF, 0xFFD0D0, 0xD8D8FF, 0xFFD0FF, 0xD0FFD0, 0xFFFFD0};
  if (!guard || !IsCoreRunning())
    return WHITE;
  if (!PowerPC::HostIsRAMAddress(*guard, address))
    return GREY;
  const Common::Symbol* const symbol = m_symbols.GetSymbolFromAddr(address);
  if (!symbol)
    return WHITE;
  if (symbol->type != Common::Symbol::Type::Function)
    return DATA;
  return FUNCTIONS[u32(symbol->index) % std::size(FUNCTIONS)];
}

std::string GuestDebugInterface::RawMemoryText(const CPUThreadGuard& guard, int memory,
                                               u32 address) const
{
  if (!IsCoreRunning())
    return "<unknwn>";
  if (memory == EFFECTIVE_MEMORY && !PowerPC::HostIsRAMAddress(guard, address))
    return "--------";
  return fmt::format("{:08X}{}", ReadExtraWord(guard, memory, address),
                     memory == EFFECTIVE_MEMORY ? "" : " (ARAM)");
}

u32 GuestDebugInterface::ReadWord(const CPUThreadGuard& guard, u32 address) const
{
  return m_system.GetMMU().HostReadU32(guard, address);
}

u32 GuestDebugInterface::ReadExtraWord(const CPUThreadGuard& guard, int memory, u32 address) const
{
  if (memory == EFFECTIVE_MEMORY)
    return ReadWord(guard, address);
  u32 word = 0;
  for (u32 i = 0; i < 4 && memory == AUXILIARY_MEMORY; ++i)
    word = word << 8 | m_system.GetDSP().ReadAuxiliaryByte(address + i);
  return word;
}

u32 GuestDebugInterface::ReadInstructionWord(const CPUThreadGuard& guard, u32 address) const
{
  return m_system.GetMMU().HostReadInstruction(guard, address);
}

std::string GuestDebugInterface::DescribeAddress(u32 address) const
{
  return m_symbols.DescribeAddress(address);
}

/// Takes a register's name off the text's start.
static std::optional<u32> TakeRegister(std::string_view& text)
{
  constexpr std::pair<std::string_view, u32> NAMES[] = {{"sp", 1}, {"rtoc", 2}};
  for (const auto& [name, number] : NAMES)
  {
    if (text.starts_with(name))
    {
      text.remove_prefix(name.size());
      return number;
    }
  }
  u32 number = 0;
  if (!text.starts_with('r'))
    return std::nullopt;
  const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), number);
  if (error != std::errc() || number > 31)
    return std::nullopt;
  text.remove_prefix(std::size_t(end - text.data()));
  return number;
}

std::optional<u32> GuestDebugInterface::OperandAddressFromText(std::string_view text) const
{
  const auto& gpr = m_system.GetPowerPC().GetState().gpr;
  // As the first part of a sum, r0 means the number 0.
  const auto get_base = [&](u32 number) { return number == 0 ? 0 : gpr[number]; };

  const std::size_t comma = text.find(',');
  if (comma == text.npos)
    return std::nullopt;
  text = Common::TrimBlanks(text.substr(comma + 1));

  // "r3, r4, r5"
  if (const std::optional<u32> base = TakeRegister(text))
  {
    if (!text.starts_with(", "))
      return std::nullopt;
    text.remove_prefix(2);
    const std::optional<u32> index = TakeRegister(text);
    return index ? std::optional(get_base(*base) + gpr[*index]) : std::nullopt;
  }

  // "r3, -0x0010 (sp)", or of a paired single "p1, 0x0008(r4), 0, qr2"
  const bool negative = text.starts_with('-');
  text.remove_prefix(negative ? 1 : 0);
  text.remove_prefix(text.starts_with("0x") ? 2 : 0);
  u32 offset = 0;
  const char* const end = std::from_chars(text.data(), text.data() + text.size(), offset, 16).ptr;
  if (end == text.data())
    return std::nullopt;
  text = Common::TrimBlanks(text.substr(std::size_t(end - text.data())));
  if (!text.starts_with('('))
    return std::nullopt;
  text.remove_prefix(1);
  const std::optional<u32> base = TakeRegister(text);
  if (!base)
    return std::nullopt;
  return negative ? get_base(*base) - offset : get_base(*base) + offset;
}

bool GuestDebugInterface::IsCoreRunning() const
{
  return Core::IsRunning();
}

u32 GuestDebugInterface::ReadPc() const
{
  return m_system.GetPowerPC().GetState().pc;
}

void GuestDebugInterface::WritePc(u32 address)
{
  // An interrupt that comes first returns to the next pc.
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  state.pc = state.next_pc = address;
}

void GuestDebugInterface::RunToAddress(u32 address)
{
  // A CPU that is about to stop would take the breakpoint with it.
  m_system.GetCPU().SetStepping(true);
  m_system.GetPowerPC().GetBreakPoints().SetTemporary(address);
  m_system.GetCPU().SetStepping(false);
}

bool GuestDebugInterface::HasBreakpointAt(u32 address) const
{
  return m_system.GetPowerPC().GetBreakPoints().IsAddressBreakPoint(address);
}

void GuestDebugInterface::AddBreakpointAt(u32 address)
{
  m_system.GetPowerPC().GetBreakPoints().Add(address);
}

void GuestDebugInterface::RemoveBreakpointAt(u32 address)
{
  m_system.GetPowerPC().GetBreakPoints().Remove(address);
}

void GuestDebugInterface::ToggleBreakpointAt(u32 address)
{
  m_system.GetPowerPC().GetBreakPoints().Toggle(address);
}

void GuestDebugInterface::ClearBreakpoints()
{
  m_system.GetPowerPC().GetBreakPoints().Clear();
}

bool GuestDebugInterface::HasMemoryCheckAt(u32 address, std::size_t size) const
{
  return m_system.GetPowerPC().GetMemoryBreakPoints().GetMemoryBreakPoint(address, size) != nullptr;
}

void GuestDebugInterface::ToggleMemoryCheckAt(u32 address, bool break_on_read, bool break_on_write,
                                              bool log_on_hit)
{
  PowerPC::MemoryBreakPoints& checks = m_system.GetPowerPC().GetMemoryBreakPoints();
  if (HasMemoryCheckAt(address, 1))
  {
    checks.Remove(address);
    return;
  }
  checks.Add({.start_address = address,
              .end_address = address,
              .is_break_on_read = break_on_read,
              .is_break_on_write = break_on_write,
              .log_on_hit = log_on_hit,
              .break_on_hit = true});
}

void GuestDebugInterface::ClearMemoryChecks()
{
  m_system.GetPowerPC().GetMemoryBreakPoints().Clear();
}

void GuestDebugInterface::ClearAll(const CPUThreadGuard& guard)
{
  ClearBreakpoints();
  ClearMemoryChecks();
  m_patches.Clear(guard);
  m_watches.Clear();
}
