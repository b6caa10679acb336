/*
 * Forwards invalidations and queries to the recompiler core, if there is one, and keeps two things
 * in step with it. The register record's memory base depends on both MSR[DR] and the core's way of
 * addressing, so it is set anew with each core and has to be updated after a change of MSR[DR]. An
 * instruction that needs an exception check is put in the core's set, and its block is dropped so
 * that the next compilation finds it there.
 */
#include "Core/PowerPC/JitInterface.h"

#include "Common/Alert.h"
#include "Core/Core.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/InstructionTable.h"
#include "Core/PowerPC/JitCoreBase.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

JitInterface::JitInterface(Core::System& system) : m_system(system) {}

JitInterface::~JitInterface() = default;

void JitInterface::SetCore(std::unique_ptr<JitCoreBase> core)
{
  m_core = std::move(core);
  // The new core may want the other kind of base.
  UpdateMembase();
}

void JitInterface::ClearCache(const Core::CPUThreadGuard&)
{
  if (m_core)
    m_core->ClearCache();
}

void JitInterface::ClearBlockCache()
{
  if (m_core)
    m_core->ClearBlockCache();
}

void JitInterface::InvalidateICache(u32 address, u32 size, bool forced)
{
  if (m_core)
    m_core->InvalidateICache(address, size, forced);
}

void JitInterface::InvalidateICacheLine(u32 address)
{
  if (m_core)
    m_core->InvalidateICacheLine(address);
}

void JitInterface::InvalidateICacheLines(u32 address, u32 count)
{
  if (count == 1)
  {
    InvalidateICacheLine(address);
    return;
  }
  constexpr u32 LINE_SIZE = PowerPC::Cache::LINE_SIZE;
  // A guest that counts down from 0 means all lines.
  const bool all = count == 0 || count > 0xFFFFFFFF / LINE_SIZE;
  // 0x80003024 with a count of 3 gives 96 bytes from 0x80003020.
  InvalidateICache(address & ~(LINE_SIZE - 1), all ? 0xFFFFFFFF : count * LINE_SIZE, false);
}

void JitInterface::ForgetPages(std::optional<u32> address)
{
  if (m_core)
    m_core->ForgetPages(address);
}

/// Whether the instruction at the pc is one that can fill the gather pipe.
static bool IsStore(Core::System& system, u32 pc)
{
  const Core::CPUThreadGuard guard(system);
  const u32 word = system.GetMMU().HostReadInstruction(guard, pc);
  const PowerPC::OpType type = PowerPC::GetOpInfo({word}).type;
  return type == PowerPC::OpType::Store || type == PowerPC::OpType::FloatStore ||
         type == PowerPC::OpType::PairedStore;
}

void JitInterface::CompileExceptionCheck(int kind)
{
  if (!m_core)
    return;
  const u32 pc = m_system.GetPowerPC().GetState().pc;
  auto& addresses = m_core->m_exception_check_addresses[std::size_t(kind)];
  // The block was already dropped for this check, and dropping it again would only cost another
  // compilation.
  if (addresses.contains(pc))
    return;

  if (kind == CHECK_AFTER_GATHER_PIPE_WRITE)
  {
    ASSERT(LogType::Recompiler, Core::IsCPUThread());
    if (!IsStore(m_system, pc))
      return;
  }
  addresses.insert(pc);
  m_core->InvalidateICache(pc, 4, true);
}

void JitInterface::UpdateMembase()
{
  if (!m_core)
    return;
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  Memory::MemoryManager& memory = m_system.GetMemory();
  const bool translated = (state.msr & PowerPC::MSR_DR) != 0;
  if (m_core->m_uses_plain_bases)
  {
    state.memory_base = translated ? memory.GetLogicalBase() : memory.GetPhysicalBase();
    return;
  }
  u8** const blocks =
      translated ? memory.GetLogicalPageMappingsBase() : memory.GetPhysicalPageMappingsBase();
  // Despite its type this is an array of pointers here: compiled code has to look a block up in it
  // and must not add a guest address.
  state.memory_base = reinterpret_cast<u8*>(blocks);
}

bool JitInterface::UsesPageTableMappings() const
{
  return m_core && m_core->UsesPageTableMappings();
}
