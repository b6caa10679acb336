#include "Core/Debugger/GuestDebugInterface.h"

GuestDebugInterface::GuestDebugInterface(Core::System& system, PPCSymbolDatabase& symbols)
    : m_system(system), m_symbols(symbols)
{
}

GuestDebugInterface::~GuestDebugInterface() = default;
