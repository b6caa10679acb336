#pragma once

#include <vector>

#include "Common/Types.h"

/// What the runs of a block have cost.
struct BlockProfile
{
  u64 run_count = 0;
  u64 cycles = 0;
  u64 ticks = 0;        // of the host's steady clock
  u64 start_stamp = 0;  // of the run that is under way
};

/// The compiled form of a run of guest instructions.
struct JitBlock
{
  /// A near jump or call to a known guest address. It goes to the dispatcher until it is linked.
  struct ExitLink
  {
    u8* patch_point;
    u32 destination;
    bool is_linked;
    bool is_call;
  };

  /// A line of 32 bytes that holds some of its instructions.
  struct Line
  {
    u32 effective_address;
    u32 physical_address;

    bool operator==(const Line&) const = default;
  };

  u32 address = 0;
  u32 mode_flags = 0;
  u32 physical_address = 0;
  /// The page table has translated it. When that changes the dispatcher's table forgets it, but no
  /// link does.
  bool is_paged = false;

  const u8* code = nullptr;
  std::size_t code_size = 0;  // of its near code
  std::vector<ExitLink> exits;
  std::vector<Line> lines;
  BlockProfile* profile = nullptr;
};
