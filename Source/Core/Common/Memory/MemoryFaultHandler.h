#pragma once

#include <functional>

#include "Common/Types.h"

namespace Common
{
/// The registers of a thread whose access has faulted. It goes on with what they are changed to.
class FaultContext
{
public:
  FaultContext(const void* address, void* system_context)
      : m_address(static_cast<const u8*>(address)), m_context(system_context)
  {
  }

  /// Where in memory the access has failed.
  const u8* GetAddress() const { return m_address; }

  /// By the number that instructions give a general register.
  u64 GetRegister(u32 number) const;
  void SetRegister(u32 number, u64 value);
  const u8* GetInstruction() const;
  void SetInstruction(const u8* address);

private:
  const u8* m_address;
  void* m_context;
};

/// While it lives, the process's memory faults go to a function first, on the thread that has
/// faulted. Those that it declines go where they went before, so a crash stays a crash.
/// There is one at a time. The function must neither allocate nor lock.
class MemoryFaultHandler
{
public:
  explicit MemoryFaultHandler(std::function<bool(FaultContext&)> handle);
  ~MemoryFaultHandler();
  MemoryFaultHandler(const MemoryFaultHandler&) = delete;
  MemoryFaultHandler& operator=(const MemoryFaultHandler&) = delete;

private:
  const std::function<bool(FaultContext&)> m_handle;
};

/// For a thread that is to fault. It inherits what its program blocks, and a fault that is blocked
/// ends the program.
void UnblockMemoryFaults();
}  // namespace Common
