#pragma once

#include <atomic>
#include <vector>

#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;  // passed through only
}

namespace Common
{
struct MemoryPatch
{
  enum class State : u32
  {
    Enabled = 0,
    Disabled = 1,
  };

  enum class Type : u32
  {
    Once = 0,
    EachFrame = 1,
  };

  u32 address = 0;
  std::vector<u8> value;  // of a patch that is in memory: what it has replaced
  State state = State::Enabled;
  Type type = Type::Once;
  /// Where each byte stands while the patch is in memory; its address may lead elsewhere by now.
  /// Stays empty for those of each frame, which restore nothing.
  std::vector<u32> places{};

  bool IsInMemory() const { return !places.empty(); }
};

/// A debugger's changes of guest memory. A patch of the type `Once` stands in memory while it is
/// enabled; one of the type `EachFrame` is written again at every frame.
///
/// Patches may overlap. Later ones lie on top of earlier ones, in whatever order they are switched,
/// so memory is as it was when all are gone.
class MemoryPatchList
{
public:
  virtual ~MemoryPatchList() = default;

  // With bytes they replace the first patch that starts at the address. A number, written with its
  // most significant byte first, leaves that one under the new one.
  void AddOnce(const Core::CPUThreadGuard& guard, u32 address, u32 value);
  void AddOnce(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8> value);
  void AddEachFrame(const Core::CPUThreadGuard& guard, u32 address, u32 value);
  void AddEachFrame(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8> value);

  const std::vector<MemoryPatch>& All() const { return m_patches; }
  void Enable(const Core::CPUThreadGuard& guard, std::size_t index);
  void Disable(const Core::CPUThreadGuard& guard, std::size_t index);
  /// All patches of the type `Once`.
  void DisableOnce(const Core::CPUThreadGuard& guard);
  bool HasEnabledAt(u32 address) const;
  void RemoveAt(const Core::CPUThreadGuard& guard, std::size_t index);
  /// The first that starts there.
  void RemoveAddress(const Core::CPUThreadGuard& guard, u32 address);
  void Clear(const Core::CPUThreadGuard& guard);

  /// Any thread.
  bool HasEachFrame() const { return m_has_each_frame; }
  void ApplyEachFrame(const Core::CPUThreadGuard& guard);
  /// Writes a patch's bytes and keeps none of those that they replace.
  void WriteStoredBytes(const Core::CPUThreadGuard& guard, std::size_t index);

protected:
  /// The physical address of each byte; none unless all are in memory.
  virtual std::vector<u32> FindPlaces(const Core::CPUThreadGuard& guard,
                                      const MemoryPatch& patch) = 0;
  /// Writes the patch's bytes to the places, and returns those that they replace.
  virtual std::vector<u8> WriteBytes(const Core::CPUThreadGuard& guard, const MemoryPatch& patch,
                                     const std::vector<u32>& places) = 0;

private:
  void Add(const Core::CPUThreadGuard& guard, MemoryPatch patch);
  void SetState(const Core::CPUThreadGuard& guard, std::size_t index, MemoryPatch::State state);
  void Exchange(const Core::CPUThreadGuard& guard, MemoryPatch& patch);

  std::vector<MemoryPatch> m_patches;
  std::atomic<bool> m_has_each_frame = false;
};
}  // namespace Common
