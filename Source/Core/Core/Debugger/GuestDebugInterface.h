#pragma once

#include "Common/Debug/Watches.h"
#include "Core/Debugger/PPCPatchList.h"

class PPCSymbolDatabase;
namespace Core
{
class System;
}

/// What a debugger's window works with.
class GuestDebugInterface
{
public:
  GuestDebugInterface(Core::System& system, PPCSymbolDatabase& symbols);
  ~GuestDebugInterface();

private:
  Common::WatchList m_watches;
  PPCPatchList m_patches;
  Core::System& m_system;
  PPCSymbolDatabase& m_symbols;
};
