/*
 * Turns the guest's print calls into lines of the host's log. The public handlers differ in where
 * the arguments are and in what precedes the format: `LogPrint` works out the format's register
 * from the values it finds, while the descriptor and stream variants take r4 and drop output that
 * isn't for the console. `HandleOSPanic` also warns the user and ends the guest's call. The
 * handlers count on running at the function's entry, while the registers still hold the arguments.
 */
#include "Core/HLE/HLE_Print.h"

#include "Common/Alert.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "Core/Core.h"
#include "Core/HLE/GuestPrintf.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace HLE
{
namespace
{
using enum ArgumentSource;

PowerPC::PowerPCState& GetState(const Core::CPUThreadGuard& guard)
{
  return guard.GetSystem().GetPowerPC().GetState();
}

/// Without the line's end, which a log line has anyway.
std::string ToLine(std::string text)
{
  Common::StripTrailingChar(&text, '\n');
  return Common::ShiftJISToUTF8(text);
}

void Log(const Core::CPUThreadGuard& guard, const std::string& text)
{
  const PowerPC::PowerPCState& state = GetState(guard);
  // At the entry LR still holds the return address, so the line reads as caller->function.
  LogNotice(LogType::GuestReport, "{:08x}->{:08x}| {}", state.spr[PowerPC::SPR_LR], state.pc,
            ToLine(text));
}

/// The functions differ in what comes before the format: nothing, an object or a number.
void LogPrint(const Core::CPUThreadGuard& guard, ArgumentSource source)
{
  const auto& gpr = GetState(guard).gpr;
  const auto is_ram = [&](u32 address) { return PowerPC::HostIsRAMAddress(guard, address); };
  // A first argument that is no RAM address, such as a level of 2, can't be the format, so r4 is
  // taken unseen.
  u32 format_register = is_ram(gpr[3]) ? 3 : 4;
  if (format_register == 3)
  {
    // Tells text from an object by its first four bytes: "OSRe" is 0x4F535265 and therefore text,
    // while zero or a pointer such as 0x80123456 means an object, with the format behind it in r4,
    // or in r5 if r4 holds a number.
    const u32 first_word = guard.GetSystem().GetMMU().HostReadU32(guard, gpr[3]);
    // Without the MMU even letters are addresses of RAM.
    const bool is_object = first_word == 0 || (first_word >= 0x80000000 && is_ram(first_word));
    if (is_object)
      format_register = is_ram(gpr[4]) ? 4 : 5;
  }
  Log(guard, FormatGuestString(guard, format_register, source));
}

/// The console's file descriptors.
bool IsOutput(u32 descriptor)
{
  return descriptor == 1 || descriptor == 2;
}

void LogDescriptorPrint(const Core::CPUThreadGuard& guard, ArgumentSource source)
{
  if (IsOutput(GetState(guard).gpr[3]))
    Log(guard, FormatGuestString(guard, 4, source));
}

/// The libraries keep the descriptor at one of two places in a stream's record.
void LogStreamPrint(const Core::CPUThreadGuard& guard, ArgumentSource source)
{
  const u32 stream = GetState(guard).gpr[3];
  const auto is_output_at = [&](u32 address)
  {
    // Both bytes are checked, as the halfword could begin on the last byte of RAM.
    return PowerPC::HostIsRAMAddress(guard, address) &&
           PowerPC::HostIsRAMAddress(guard, address + 1) &&
           IsOutput(guard.GetSystem().GetMMU().HostReadU16(guard, address));
  };
  if (is_output_at(stream + 14) || is_output_at(stream + 2))
    Log(guard, FormatGuestString(guard, 4, source));
}
}  // namespace

void LogGuestPrint(const Core::CPUThreadGuard& guard)
{
  LogPrint(guard, Registers);
}

// With the format in r3, the va_list's address is in r4; behind an object both move up by one.
void LogGuestPrintVaList(const Core::CPUThreadGuard& guard)
{
  LogPrint(guard, VaList);
}

void LogGuestDescriptorPrint(const Core::CPUThreadGuard& guard)
{
  LogDescriptorPrint(guard, Registers);
}

void LogGuestDescriptorPrintVaList(const Core::CPUThreadGuard& guard)
{
  LogDescriptorPrint(guard, VaList);
}

void LogGuestStreamPrint(const Core::CPUThreadGuard& guard)
{
  LogStreamPrint(guard, Registers);
}

void LogGuestStreamPrintVaList(const Core::CPUThreadGuard& guard)
{
  LogStreamPrint(guard, VaList);
}

void HandleOSPanic(const Core::CPUThreadGuard& guard)
{
  PowerPC::PowerPCState& state = GetState(guard);
  const std::string file = ToLine(FormatGuestString(guard, 3, Registers));
  const std::string message = ToLine(FormatGuestString(guard, 5, Registers));
  Common::ShowWarning(LogType::Alert, "OSPanic: {}: {}", file, message);
  LogError(LogType::GuestReport, "{:08x}->{:08x}| OSPanic: {}: {}", state.spr[PowerPC::SPR_LR],
           state.pc, file, message);
  // The hook replaces the function, so it must itself send the guest back to the caller.
  state.next_pc = state.spr[PowerPC::SPR_LR];
}

void HandleWriteConsole(const Core::CPUThreadGuard& guard)
{
  std::string text = FormatGuestString(guard, 4, Registers);
  const u32 size_pointer = GetState(guard).gpr[5];
  if (!PowerPC::HostIsRAMAddress(guard, size_pointer))
  {
    LogError(LogType::GuestReport, "__write_console uses an unreachable size pointer");
  }
  else
  {
    const u32 size = guard.GetSystem().GetMMU().HostReadU32(guard, size_pointer);
    // Only a size within the text may cut it: of 12 characters, a size of 5 keeps the first 5.
    // `resize` with a larger one would pad the text with zero bytes, so it is logged whole after
    // the warning.
    if (text.size() < size)
      LogWarning(LogType::GuestReport, "__write_console uses an invalid size of {:#010x}", size);
    else if (size == 0)
      LogWarning(LogType::GuestReport, "__write_console uses a size of zero");
    else
      text.resize(size);
  }
  Log(guard, text);
}
}  // namespace HLE
