#pragma once

#include <array>
#include <string>

#include "Core/PowerPC/PowerPCState.h"

namespace Core
{
class System;
}

namespace RandomSequences
{
/// The memory that sequences use, low enough to be reached without a base register. An access
/// starts in its first half.
constexpr u32 SCRATCH = 0x4000;
constexpr u32 SCRATCH_SIZE = 0x200;
/// With translation on, all memory shows here again, uncached: fast accesses do not reach that.
constexpr u32 UNCACHED = 0xC0000000;

/// All that a sequence can change.
struct Snapshot
{
  static Snapshot Take(Core::System& system);
  /// CPU thread only.
  void Restore(Core::System& system) const;

  /// One line for each register or word that is not as in `other`.
  std::string DescribeDifference(const Snapshot& other) const;

  u32 pc = 0, msr = 0, cr = 0, xer = 0, fpscr = 0, lr = 0, ctr = 0, srr0 = 0, srr1 = 0;
  bool reserve = false;
  std::array<u32, 32> gpr{};
  std::array<PowerPC::PairedSingle, 32> ps{};
  std::array<u32, 8> gqr{};
  std::array<u8, SCRATCH_SIZE> memory{};
};
}  // namespace RandomSequences
