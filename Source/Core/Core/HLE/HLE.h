#pragma once

#include "Common/Types.h"

class PPCSymbolDatabase;
namespace Core
{
class CPUThreadGuard;
}

/// High-level emulation: host code that runs at the entry of chosen guest functions, in front of
/// them or in their place. The CPU thread, or whoever has paused it, may call these.
namespace HLE
{
enum class HookType : u32
{
  None = 0,
  Start = 1,    // the hook runs, then the guest's own code
  Replace = 2,  // execution goes on where the hook has set the next pc
};

struct Hook
{
  HookType type = HookType::None;
  u32 index = 0;  // for `Execute`
};

enum class CPUCore : u32
{
  Interpreter = 0,  // runs hooks that only print, too
  Recompiler = 1,   // runs those when a debugger wants them
};

namespace Detail
{
inline bool s_any_hooks = false;
}

/// Asked before every instruction, so that `LookupHook` need not be.
inline bool HasHooks()
{
  return Detail::s_any_hooks;
}

/// Has the row `index` of the table of hooks run at a guest address. Row 0 stands for no hook.
void SetHook(u32 address, u32 index);
/// Hooks the functions whose names tell what they do.
void SetHooksOfKnownFunctions(const PPCSymbolDatabase& symbols);
void ClearHooks();

Hook LookupHook(const PPCSymbolDatabase& symbols, u32 address, CPUCore core);
void Execute(const Core::CPUThreadGuard& guard, u32 pc, u32 index);
}  // namespace HLE
