#pragma once

#include <string>
#include <string_view>

#include "Source/Core/Core/TestMachine.h"

/// Memory from address 0 on, by the cross assembler. The source begins at `start`, and may put
/// handlers behind `vector 0x300` and the like, in ascending order. Besides it has:
///   li32 rD, value     any number or label
///   stop               stops the CPU; it changes r31
///   map, unmap         the page at `PAGE`, whose memory is `FRAME`; they need r2 and change r31
///   translate_data rT  for a handler that shares pointers with the rest
std::string AssembleGuest(std::string_view source);

/// A machine that stands at the start of such a guest, which has its memory from 0x80000000 on, as
/// games have. The low addresses show other data with translation than without: an access by the
/// wrong one is seen. It has floating point, paired singles and these hardware registers:
///   0x0C002000  a word that counts its reads from 0x0C000001 on, in its lowest byte
///   0x0C002004  the constant halfword 0x8001
///   0x0C002006  the halfword 0xF234, cut to 0x80FF
class AssembledGuest : public TestMachine
{
public:
  static constexpr u32 BASE = 0x80000000;
  static constexpr u32 START = BASE + 0x3000;
  static constexpr u32 DATA = BASE + 0x20000;  // also the ring of the gather pipe
  static constexpr u32 DATA_END = BASE + 0x22000;
  static constexpr u32 FRAME = 0x21000;  // physical, in the data
  static constexpr u32 PAGE = 0x20000000;

  AssembledGuest(const std::string& image, const Core::MachineOptions& options);

  /// Until the guest or an event stops the CPU.
  void Run();
  /// The registers, the memory from `DATA` on, and the alerts so far.
  std::string Describe();

private:
  u32 m_reads = 0;
  const u16 m_direct_register = 0xF234;
};
