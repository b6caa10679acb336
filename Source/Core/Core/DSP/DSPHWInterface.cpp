/*
 * Routes reads and writes of hardware registers to whatever holds their state: the accelerator,
 * the mailboxes, or the plain hw_regs array for the rest. Some accesses do more than move a value:
 * writing DSBL runs a DMA, writing DIRQ can interrupt the CPU, and reading the low half of a
 * mailbox takes the mail. The observer in the core is told of each register access and must be
 * set, since it is called without a null test.
 */
#include "Core/DSP/DSPHWInterface.h"

#include "Common/Log.h"
#include "Core/DSP/Accelerator.h"
#include "Core/DSP/Dma.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/HW/DSPLLE/DSPHost.h"

namespace DSP::DSPHWInterface
{
namespace
{
constexpr u16 DSCR_BUSY = 0x0004;
constexpr u32 MAIL_PRESENT_BIT = u32(MAIL_PRESENT) << 16;

constexpr u16 High(u32 value)
{
  return u16(value >> 16);
}

constexpr u16 Low(u32 value)
{
  return u16(value);
}

constexpr u32 WithHigh(u32 value, u16 high)
{
  return u32(high) << 16 | Low(value);
}

// The roles are swapped to reuse WithHigh: for 0x12345678 and 0xABCD it puts 0x1234 above
// 0x0000ABCD, giving 0x1234ABCD.
constexpr u32 WithLow(u32 value, u16 low)
{
  return WithHigh(low, High(value));
}

// The coefficients have no case of their own in WriteHwReg, so what the DSP last wrote to them is
// found in hw_regs.
Accelerator::Coefficients GetCoefficients(const CoreState& state)
{
  return Accelerator::Coefficients(&state.hw_regs[COEF_A1_0], Accelerator::Coefficients::extent);
}

u16 ReadHwRegValue(CoreState& state, u16 address)
{
  Accelerator& accelerator = *state.accelerator;
  const u8 index = u8(address);
  // clang-format off
  switch (index)
  {
    case FORMAT:     return accelerator.GetSampleFormat();
    case ACSAH:      return High(accelerator.GetStartAddress());
    case ACSAL:      return Low(accelerator.GetStartAddress());
    case ACEAH:      return High(accelerator.GetEndAddress());
    case ACEAL:      return Low(accelerator.GetEndAddress());
    case ACCAH:      return High(accelerator.GetCurrentAddress());
    case ACCAL:      return Low(accelerator.GetCurrentAddress());
    case PRED_SCALE: return accelerator.GetPredScale();
    case YN1:        return accelerator.GetYn1();
    case YN2:        return accelerator.GetYn2();
    case GAIN:       return accelerator.GetGain();
    case ACIN:       return accelerator.GetInput();
    case ACDRAW:     return accelerator.ReadRawSample();
    case ACDSAMP:    return accelerator.ReadSample(GetCoefficients(state));
    case DMBH:       return ReadMailboxHigh(state, DSP_MAILBOX);
    case DMBL:       return ReadMailboxLow(state, DSP_MAILBOX);
    case CMBH:       return ReadMailboxHigh(state, CPU_MAILBOX);
    case CMBL:       return ReadMailboxLow(state, CPU_MAILBOX);
  }
  // clang-format on
  if (!IsNamedHwRegister(index))
    LogError(LogType::DSP, "{:04x} MR {:04x} ({:04x})", state.pc, address, state.hw_regs[index]);
  // An unnamed register is logged but still gives back what was last stored in it.
  return state.hw_regs[index];
}

/// A transfer is over before the next instruction.
void WriteBlockLength(CoreState& state, u16 length)
{
  // This write is what starts a transfer, so control and both addresses must be in their registers
  // beforehand. The busy bit is already set when RunDma reads DSCR, and therefore also shows in
  // the control value that the observer gets; it lies outside the two direction bits. Afterwards
  // the length reads as 0, even if the transfer was masked.
  state.hw_regs[DSBL] = length;
  state.hw_regs[DSCR] |= DSCR_BUSY;
  if (state.hw_regs[AMDM] != 0)
    LogNotice(LogType::DSP, "Masked DMA skipped");
  else
    RunDma(state);
  state.hw_regs[DSCR] &= ~DSCR_BUSY;
  state.hw_regs[DSBL] = 0;
}

void WriteInterruptRequest(CoreState& state, u16 value)
{
  // Bit 0 alone decides: 3 raises the interrupt without a warning, 2 only warns, and 0 does
  // nothing.
  if (value & 1)
    DSPHost::RaiseCpuInterrupt(state.core);
  else if (value != 0)
    LogWarning(LogType::DSP, "Unknown Interrupt Request pc={:#06x} ({:#06x})", state.pc, value);
}
}  // namespace

u16 ReadHwReg(CoreState& state, u16 address)
{
  // Read once and passed on, because a second read could change a mailbox or fetch another sample.
  const u16 value = ReadHwRegValue(state, address);
  state.core.observer->OnHwRegRead(address, value);
  return value;
}

void WriteHwReg(CoreState& state, u16 address, u16 value)
{
  // Told before the write takes effect, so a write to DSBL is heard of ahead of the OnDma that it
  // causes.
  state.core.observer->OnHwRegWrite(address, value);

  Accelerator& accelerator = *state.accelerator;
  // The accelerator takes whole addresses, so a half is merged into the current one: writing 2 to
  // ACSAH turns 0x00012345 into 0x00022345.
  const u32 start = accelerator.GetStartAddress();
  const u32 end = accelerator.GetEndAddress();
  const u32 current = accelerator.GetCurrentAddress();
  const u8 index = u8(address);
  // clang-format off
  switch (index)
  {
    case DSBL:       return WriteBlockLength(state, value);
    case FORMAT:     return accelerator.SetSampleFormat(value);
    case ACSAH:      return accelerator.SetStartAddress(WithHigh(start, value));
    case ACSAL:      return accelerator.SetStartAddress(WithLow(start, value));
    case ACEAH:      return accelerator.SetEndAddress(WithHigh(end, value));
    case ACEAL:      return accelerator.SetEndAddress(WithLow(end, value));
    case ACCAH:      return accelerator.SetCurrentAddress(WithHigh(current, value));
    case ACCAL:      return accelerator.SetCurrentAddress(WithLow(current, value));
    case PRED_SCALE: return accelerator.SetPredScale(value);
    case YN1:        return accelerator.SetYn1(value);
    case YN2:        return accelerator.SetYn2(value);
    case GAIN:       return accelerator.SetGain(value);
    case ACIN:       return accelerator.SetInput(value);
    case ACDRAW:     return accelerator.WriteRaw(value);
    case DIRQ:       return WriteInterruptRequest(state, value);
    case DMBH:       return WriteMailboxHigh(state, DSP_MAILBOX, value);
    case DMBL:       return WriteMailboxLow(state, DSP_MAILBOX, value);
    case CMBH:       return WriteMailboxHigh(state, CPU_MAILBOX, value);
    case CMBL:       return WriteMailboxLow(state, CPU_MAILBOX, value);
  }
  // clang-format on
  if (!IsNamedHwRegister(index))
    LogError(LogType::DSP, "{:04x} MW {:04x} ({:04x})", state.pc, address, value);
  state.hw_regs[index] = value;
}

u16 ReadMailboxHigh(const CoreState& state, Mailbox mailbox)
{
  return High(state.mbox[mailbox]);
}

u16 ReadMailboxLow(CoreState& state, Mailbox mailbox)
{
  // Only the flag goes; the other 31 bits stay, so a reader that needs the flag must read the high
  // half first.
  state.mbox[mailbox] &= ~MAIL_PRESENT_BIT;
  return Low(state.mbox[mailbox]);
}

void WriteMailboxHigh(CoreState& state, Mailbox mailbox, u16 value)
{
  // Clearing the flag keeps a half-written mail from being seen as present. Bit 15 of the value is
  // lost, since the flag takes its place.
  state.mbox[mailbox] = WithHigh(state.mbox[mailbox], value) & ~MAIL_PRESENT_BIT;
}

void WriteMailboxLow(CoreState& state, Mailbox mailbox, u16 value)
{
  // The low half must come last, as it hands over the mail: 0x8123 and then 0x4567 on an empty
  // mailbox give 0x01230000 and then 0x81234567.
  state.mbox[mailbox] = WithLow(state.mbox[mailbox], value) | MAIL_PRESENT_BIT;
}
}  // namespace DSP::DSPHWInterface
