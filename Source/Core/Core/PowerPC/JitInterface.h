#pragma once

#include <memory>
#include <optional>

#include "Common/Types.h"

class JitCoreBase;
namespace Core
{
class CPUThreadGuard;
class System;
}  // namespace Core

/// The one way to the recompiler. Without one, every operation does nothing. CPU thread only.
class JitInterface
{
public:
  // Kinds of exception checks; the core keeps a set of instructions for each.
  static constexpr int CHECK_AFTER_GATHER_PIPE_WRITE = 0;

  explicit JitInterface(Core::System& system);
  ~JitInterface();

  /// Null while the interpreter runs.
  JitCoreBase* GetCore() const { return m_core.get(); }
  void SetCore(std::unique_ptr<JitCoreBase> core);

  void ClearCache(const Core::CPUThreadGuard& guard);
  void ClearBlockCache();
  /// For code that has changed. `forced`: not by the guest, which may stand in an exception handler
  /// without translation.
  void InvalidateICache(u32 address, u32 size, bool forced);
  void InvalidateICacheLine(u32 address);
  void InvalidateICacheLines(u32 address, u32 count);
  void ForgetPages(std::optional<u32> address);

  /// Has the instruction at the pc check for exceptions from now on.
  void CompileExceptionCheck(int kind);
  /// Follows MSR[DR] with the register record's memory base.
  void UpdateMembase();
  bool UsesPageTableMappings() const;

private:
  std::unique_ptr<JitCoreBase> m_core;
  Core::System& m_system;
};
