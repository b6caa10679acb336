#pragma once

#include <vector>

#include "Common/Types.h"

/// What the graphics processor read from guest memory, and where in the commands it did.
struct MemoryUpdate
{
  u32 fifo_position = 0;
  u32 address = 0;
  std::vector<u8> data;
  u8 kind = 0;
};

struct FifoFrame
{
  std::vector<u8> fifo_data;
  u32 fifo_start = 0;
  u32 fifo_end = 0;
  std::vector<MemoryUpdate> memory_updates;
};

/// A recording of the graphics commands of some frames.
struct FifoLogFile
{
  std::vector<FifoFrame> frames;
};
