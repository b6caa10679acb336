/*
 * Keeps the table of host handlers and the map from guest addresses to its rows. `SetHook` enters
 * an address, called directly or by `SetHooksOfKnownFunctions`, which finds functions by name.
 * `LookupHook` decides whether a hook applies at an address for the asking CPU core, and the index
 * it returns goes to `Execute`. The map is shared by the whole process until `ClearHooks` empties
 * it.
 */
#include "Core/HLE/HLE.h"

#include <iterator>
#include <map>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Core/Core.h"
#include "Core/Debugger/PPCSymbolDatabase.h"
#include "Core/HLE/HLE_Misc.h"
#include "Core/HLE/HLE_Print.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/System.h"

namespace HLE
{
namespace
{
enum class HookFlag : u32
{
  Generic = 0,  // at the start of a function that the symbols know
  Debug = 1,    // the same, and only tells what the guest does
  Fixed = 2,    // at any address
};

struct HookEntry
{
  const char* name;
  void (*handler)(const Core::CPUThreadGuard& guard);
  HookType type;
  HookFlag flag;
};

using enum HookType;
using enum HookFlag;

// A hook is known by its row number, so a row inserted in the middle renumbers those behind it for
// whoever passes a number to `SetHook`.
constexpr HookEntry HOOKS[] = {
    {"FAKE_TO_SKIP_0", &ReturnToCaller, Replace, Generic},
    {"HBReload", &ReloadHomebrewChannel, Replace, Fixed},
    {"OSPanic", &HandleOSPanic, Replace, Debug},
    {"JUTWarningConsole_f", &LogGuestPrint, Start, Debug},
    {"OSReport", &LogGuestPrint, Start, Debug},
    {"DEBUGPrint", &LogGuestPrint, Start, Debug},
    {"WUD_DEBUGPrint", &LogGuestPrint, Start, Debug},
    {"__DSP_debug_printf", &LogGuestPrint, Start, Debug},
    {"vprintf", &LogGuestPrintVaList, Start, Debug},
    {"printf", &LogGuestPrint, Start, Debug},
    {"vdprintf", &LogGuestDescriptorPrintVaList, Start, Debug},
    {"dprintf", &LogGuestDescriptorPrint, Start, Debug},
    {"vfprintf", &LogGuestStreamPrintVaList, Start, Debug},
    {"fprintf", &LogGuestStreamPrint, Start, Debug},
    {"nlPrintf", &LogGuestPrint, Start, Debug},
    {"DWC_Printf", &LogGuestPrint, Start, Debug},
    {"RANK_Printf", &LogGuestPrint, Start, Debug},
    {"puts", &LogGuestPrint, Start, Debug},
    {"___blank", &LogGuestPrint, Start, Debug},
    {"__write_console", &HandleWriteConsole, Start, Debug},
    {"GeckoCodehandler", &EnterGeckoCodeHandler, Start, Fixed},
    {"GeckoHandlerReturnTrampoline", &LeaveGeckoCodeHandler, Replace, Fixed},
    {"AppLoaderReport", &LogGuestPrint, Start, Fixed},
};

auto& s_hooks = *new std::map<u32, u32>;  // from guest address to place in the table
}  // namespace

void SetHook(u32 address, u32 index)
{
  s_hooks[address] = index;
  Detail::s_any_hooks = true;
  // Code already compiled for this instruction was made without the hook and would go on running
  // without it.
  Core::System::GetInstance().GetJitInterface().InvalidateICache(address, 4, true);
}

void SetHooksOfKnownFunctions(const PPCSymbolDatabase& symbols)
{
  for (u32 index = 1; index < std::size(HOOKS); ++index)
  {
    // `Fixed` rows get no address here; that takes a direct call of `SetHook`.
    const Common::Symbol* const symbol =
        HOOKS[index].flag == Fixed ? nullptr : symbols.FindSymbol(HOOKS[index].name);
    if (symbol)
      SetHook(symbol->address, index);
  }
}

void ClearHooks()
{
  s_hooks.clear();
  Detail::s_any_hooks = false;
  Core::System::GetInstance().GetJitInterface().ClearBlockCache();
}

Hook LookupHook(const PPCSymbolDatabase& symbols, u32 address, CPUCore core)
{
  const auto found = s_hooks.find(address);
  if (found == s_hooks.end() || found->second == 0 || found->second >= std::size(HOOKS))
    return {};

  const HookEntry& entry = HOOKS[found->second];
  if (entry.flag != Fixed)
  {
    // A hook counts only at a function's entry: one at 0x80004010 is ignored if the symbol there
    // starts at 0x80004000.
    const Common::Symbol* const symbol = symbols.GetSymbolFromAddr(address);
    if (!symbol || symbol->address != address)
      return {};
  }
  // This covers `OSPanic` too, although it replaces its function: under the recompiler without
  // debug mode, the guest's own code runs.
  if (entry.flag == Debug && core != CPUCore::Interpreter && !Config::GetDebugModeEnabled())
    return {};
  return {entry.type, found->second};
}

void Execute(const Core::CPUThreadGuard& guard, u32, u32 index)
{
  // Only the low 20 bits choose the row, so 0x100005 runs row 5.
  index &= 0xFFFFF;
  if (index > 0 && index < std::size(HOOKS))
    HOOKS[index].handler(guard);
  else
    Common::ShowWarning(LogType::Alert, "HLE system tried to call an undefined HLE function {}.",
                        index);
}
}  // namespace HLE
