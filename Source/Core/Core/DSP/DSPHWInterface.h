#pragma once

#include "Common/Types.h"
#include "Core/DSP/DSPCore.h"

namespace DSP
{
/// Hears of all that the DSP does with its hardware. The emulation doesn't depend on it.
class HwAccessObserver
{
public:
  virtual ~HwAccessObserver() = default;

  virtual void OnHwRegRead(u16 address, u16 value) = 0;
  virtual void OnHwRegWrite(u16 address, u16 value) = 0;
  /// `dsp_address` and `length` count bytes; `dsp_memory` is the first word of the transfer.
  virtual void OnDma(u16 control, u32 main_address, u16 dsp_address, u16 length,
                     const u16* dsp_memory) = 0;
};

/// The hardware registers. Only the low byte of an address chooses one.
namespace DSPHWInterface
{
u16 ReadHwReg(CoreState& state, u16 address);
void WriteHwReg(CoreState& state, u16 address, u16 value);

/// Writing the low half of a mailbox sets this bit of its high half, and reading it clears the bit.
constexpr u16 MAIL_PRESENT = 0x8000;

u16 ReadMailboxHigh(const CoreState& state, Mailbox mailbox);
u16 ReadMailboxLow(CoreState& state, Mailbox mailbox);
void WriteMailboxHigh(CoreState& state, Mailbox mailbox, u16 value);
void WriteMailboxLow(CoreState& state, Mailbox mailbox, u16 value);
}  // namespace DSPHWInterface
}  // namespace DSP
