#pragma once

#include <optional>
#include <span>

#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;
}

/// One of the guest's memories, as a debugger's memory view and search see it. Numbers have their
/// most significant byte first.
class GuestMemoryAccessors
{
public:
  virtual ~GuestMemoryAccessors() = default;

  virtual bool IsValidAddress(const Core::CPUThreadGuard& guard, u32 address) const = 0;

  // To be asked for valid addresses.
  virtual u8 ReadU8(const Core::CPUThreadGuard& guard, u32 address) const = 0;
  virtual void WriteU8(const Core::CPUThreadGuard& guard, u32 address, u8 value) = 0;
  u16 ReadU16(const Core::CPUThreadGuard& guard, u32 address) const;
  virtual void WriteU16(const Core::CPUThreadGuard& guard, u32 address, u16 value);
  u32 ReadU32(const Core::CPUThreadGuard& guard, u32 address) const;
  virtual void WriteU32(const Core::CPUThreadGuard& guard, u32 address, u32 value);
  u64 ReadU64(const Core::CPUThreadGuard& guard, u32 address) const;
  virtual void WriteU64(const Core::CPUThreadGuard& guard, u32 address, u64 value);
  float ReadF32(const Core::CPUThreadGuard& guard, u32 address) const;

  /// The whole memory, where the host has it in one piece.
  virtual std::span<u8> GetBytes(const Core::CPUThreadGuard&) const { return {}; }

  /// The nearest place of the bytes: at `start` or behind it, or else before it.
  virtual std::optional<u32> Search(const Core::CPUThreadGuard& guard, u32 start,
                                    std::span<const u8> needle, bool forward) const = 0;
};

enum class GuestMemory
{
  Effective,  // translated as the guest's own accesses are
  Physical,
  RAM,
  ExtraRAM,
  FakeVMEM,
  Auxiliary,  // the audio DSP's
  None,       // for a view that shows nothing yet
};

GuestMemoryAccessors& GetGuestMemoryAccessors(GuestMemory memory);
