#pragma once

#include <unordered_map>

#include "Common/Types.h"
#include "Core/PowerPC/Instruction.h"

namespace Core
{
class System;
}

namespace PowerPC
{
/// Counts branches for a debugger. CPU thread only.
class BranchRecorder
{
public:
  struct Branch
  {
    u32 origin;
    u32 destination;
    u32 instruction;

    friend bool operator==(const Branch&, const Branch&) = default;
  };

  struct Hash
  {
    std::size_t operator()(const Branch& branch) const
    {
      return std::hash<u64>{}(u64(branch.destination) << 32 | branch.origin);
    }
  };

  using Hits = std::unordered_map<Branch, u64, Hash>;

  explicit BranchRecorder(Core::System& system) : m_system(&system) {}

  bool IsRecording() const { return m_recording; }
  /// Also drops compiled code, which counts branches only if it was compiled to.
  void SetRecording(bool recording);

  /// `translated`: the branch executed with MSR[IR] set.
  void HitTaken(u32 origin, u32 destination, Instruction instruction, bool translated)
  {
    ++(translated ? m_taken : m_taken_untranslated)[{origin, destination, instruction.word}];
  }
  void HitNotTaken(u32 origin, Instruction instruction, bool translated)
  {
    ++(translated ? m_not_taken : m_not_taken_untranslated)[{origin, origin + 4, instruction.word}];
  }

  // Many rounds of a loop at once. The key has the destination above the origin.
  void AddTakenHitsTranslated(u64 key, Instruction instruction, u32 count)
  {
    AddHits(m_taken, key, instruction, count);
  }
  void AddTakenHitsUntranslated(u64 key, Instruction instruction, u32 count)
  {
    AddHits(m_taken_untranslated, key, instruction, count);
  }

  const Hits& GetTaken(bool translated) const
  {
    return translated ? m_taken : m_taken_untranslated;
  }
  const Hits& GetNotTaken(bool translated) const
  {
    return translated ? m_not_taken : m_not_taken_untranslated;
  }

private:
  static void AddHits(Hits& hits, u64 key, Instruction instruction, u32 count)
  {
    if (count != 0)
      hits[{u32(key), u32(key >> 32), instruction.word}] += count;
  }

  Core::System* m_system;
  bool m_recording = false;
  Hits m_taken, m_not_taken, m_taken_untranslated, m_not_taken_untranslated;
};
}  // namespace PowerPC
