#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Debug/Watches.h"
#include "Core/Debugger/PPCPatchList.h"

class GuestThreadView;
class PPCSymbolDatabase;
namespace Common
{
class HookBase;
}
namespace Core
{
class System;
}

/// What a debugger's window works with. It belongs to the debugger's thread. Operations that don't
/// take a guard leave it to the caller to pause the CPU, where that matters.
class GuestDebugInterface
{
public:
  /// The memories of `RawMemoryText` and `ReadExtraWord`.
  static constexpr int EFFECTIVE_MEMORY = 0;
  static constexpr int AUXILIARY_MEMORY = 1;

  GuestDebugInterface(Core::System& system, PPCSymbolDatabase& symbols);
  ~GuestDebugInterface();

  /// Has patches written at every frame, from the machine's start to its stop. The stop switches
  /// off the others: the next machine's memory is another.
  void Init();
  void Shutdown();

  // As in `Common::WatchList`.
  std::size_t AddWatch(u32 address, std::string name);
  const Common::Watch& WatchAt(std::size_t index) const;
  const std::vector<Common::Watch>& AllWatches() const;
  void RemoveWatchesByAddress(u32 address);
  void UpdateWatch(std::size_t index, u32 address, std::string name);
  void SetWatchAddress(std::size_t index, u32 address);
  void SetWatchName(std::size_t index, std::string name);
  void SetWatchLocked(std::size_t index, bool locked);
  void EnableWatch(std::size_t index);
  void DisableWatch(std::size_t index);
  bool HasEnabledWatchAt(u32 address) const;
  void RemoveWatchByIndex(std::size_t index);
  void LoadWatchLines(const std::vector<std::string>& lines);
  std::vector<std::string> SaveWatchLines() const;
  void ClearWatches();

  // As in `Common::MemoryPatchList`.
  void AddPatch(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8> bytes);
  void AddPatch(const Core::CPUThreadGuard& guard, u32 address, u32 value);
  void AddFramePatch(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8> bytes);
  void AddFramePatch(const Core::CPUThreadGuard& guard, u32 address, u32 value);
  const std::vector<Common::MemoryPatch>& AllPatches() const;
  void RemovePatchByAddress(const Core::CPUThreadGuard& guard, u32 address);
  void EnablePatch(const Core::CPUThreadGuard& guard, std::size_t index);
  void DisablePatch(const Core::CPUThreadGuard& guard, std::size_t index);
  bool HasEnabledPatchAt(u32 address) const;
  void RemovePatchByIndex(const Core::CPUThreadGuard& guard, std::size_t index);
  void ClearPatches(const Core::CPUThreadGuard& guard);
  void WritePatchBytes(const Core::CPUThreadGuard& guard, std::size_t index);

  std::vector<GuestThreadView> ListGuestThreads(const Core::CPUThreadGuard& guard) const;

  // Without a guard these say that they don't know.
  std::string DisassembleAt(const Core::CPUThreadGuard* guard, u32 address) const;
  /// A background colour, 0xRRGGBB, by which functions are told apart.
  u32 ColourAt(const Core::CPUThreadGuard* guard, u32 address) const;

  std::string RawMemoryText(const Core::CPUThreadGuard& guard, int memory, u32 address) const;
  u32 ReadWord(const Core::CPUThreadGuard& guard, u32 address) const;
  u32 ReadExtraWord(const Core::CPUThreadGuard& guard, int memory, u32 address) const;
  u32 ReadInstructionWord(const Core::CPUThreadGuard& guard, u32 address) const;
  std::string DescribeAddress(u32 address) const;
  /// The address that the text of a load or store refers to, by the registers as they are.
  std::optional<u32> OperandAddressFromText(std::string_view text) const;

  bool IsCoreRunning() const;
  u32 ReadPc() const;
  void WritePc(u32 address);
  void RunToAddress(u32 address);

  bool HasBreakpointAt(u32 address) const;
  void AddBreakpointAt(u32 address);
  void RemoveBreakpointAt(u32 address);
  void ToggleBreakpointAt(u32 address);
  void ClearBreakpoints();

  bool HasMemoryCheckAt(u32 address, std::size_t size) const;
  /// Watches one byte. A check that starts elsewhere stays.
  void ToggleMemoryCheckAt(u32 address, bool break_on_read, bool break_on_write, bool log_on_hit);
  void ClearMemoryChecks();

  /// Everything that a user has set. Patched memory is as it was.
  void ClearAll(const Core::CPUThreadGuard& guard);

private:
  Common::WatchList m_watches;
  PPCPatchList m_patches;
  std::unique_ptr<Common::HookBase> m_frame_hook;
  Core::System& m_system;
  PPCSymbolDatabase& m_symbols;
};
