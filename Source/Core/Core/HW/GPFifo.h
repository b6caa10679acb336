#pragma once

#include <array>

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace GPFifo
{
constexpr u32 GATHER_PIPE_PHYSICAL_ADDRESS = 0x0C008000;
constexpr u32 GATHER_PIPE_SIZE = 32;

/// Collects the CPU's writes to the graphics FIFO and sends them on in bursts of 32 bytes. The
/// register record holds the write position, since recompiled code writes here itself.
/// CPU thread only.
class GPFifoManager
{
public:
  explicit GPFifoManager(Core::System& system) : m_system(system) {}

  /// Points the register record at the buffer.
  void Init();
  void ResetGatherPipe();
  /// Sends every complete burst.
  void UpdateGatherPipe();
  bool IsBufferNotEmpty() const { return false; }

  void WriteU8(u8 value);
  void WriteU16(u16 value);
  void WriteU32(u32 value);

private:
  template <typename T>
  void Append(T value);

  alignas(32) std::array<u8, 512> m_buffer{};
  Core::System& m_system;
};
}  // namespace GPFifo
