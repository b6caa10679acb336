#include "Core/PowerPC/JitInterface.h"

#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitCoreBase.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

JitInterface::JitInterface(Core::System& system) : m_system(system) {}

JitInterface::~JitInterface() = default;

void JitInterface::UpdateMembase()
{
  if (!m_core)
    return;
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  const Memory::MemoryManager& memory = m_system.GetMemory();
  state.memory_base =
      state.msr & PowerPC::MSR_DR ? memory.GetLogicalBase() : memory.GetPhysicalBase();
}
