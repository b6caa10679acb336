/*
 * Binds the MMU to references that must all outlive it, the register record among them.
 */
#include "Core/PowerPC/MMU.h"

#include "Core/PowerPC/PowerPC.h"

namespace PowerPC
{
MMU::MMU(Core::System& system, Memory::MemoryManager& memory, PowerPCManager& power_pc)
    : m_system(system), m_memory(memory), m_power_pc(power_pc), m_state(power_pc.GetState())
{
}

MMU::~MMU() = default;
}  // namespace PowerPC
