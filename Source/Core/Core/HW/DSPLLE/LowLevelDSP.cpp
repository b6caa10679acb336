/*
 * Wraps the DSP core for an owner that drives it directly: load the ROMs or code, set a start
 * address, run, and exchange mails. The constructor gives the core an accelerator that works on
 * the auxiliary RAM and, if asked, a recompiler. Whatever replaces code wholesale here also has
 * the listing, compiled blocks and analysis renewed through DSPHost.
 */
#include "Core/HW/DSPLLE/LowLevelDSP.h"

#include <algorithm>

#include "Core/DSP/Accelerator.h"
#include "Core/DSP/DSPHWInterface.h"
#include "Core/DSP/Dma.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"
#include "Core/HW/DSP.h"
#include "Core/HW/DSPLLE/DSPHost.h"
#include "Core/System.h"

namespace DSP
{
namespace
{
// Ignores every access report. It has no state, so a single static object serves all cores.
class SilentObserver final : public HwAccessObserver
{
  void OnHwRegRead(u16, u16) override {}
  void OnHwRegWrite(u16, u16) override {}
  void OnDma(u16, u32, u16, u16, const u16*) override {}
};
constinit SilentObserver s_silent_observer;

// Turns the accelerator's events into exceptions of the DSP and its memory accesses into accesses
// to the auxiliary RAM. It keeps references only, so both the state and the manager must outlive
// it.
class AuxiliaryRAMAccelerator final : public Accelerator
{
public:
  AuxiliaryRAMAccelerator(CoreState& state, DSPManager& manager)
      : m_state(state), m_manager(manager)
  {
  }

private:
  void OnRawReadEnd() override { m_state.RaiseException(Exception::RawReadEnd); }
  void OnRawWrite() override { m_state.RaiseException(Exception::RawWrite); }
  void OnStreamEnd() override { m_state.RaiseException(Exception::StreamEnd); }
  u8 ReadMemory(u32 address) override { return At(address); }
  void WriteMemory(u32 address, u8 value) override { At(address) = value; }

  u8& At(u32 address)
  {
    // The mask wraps an address beyond the RAM back into it. The pointer is fetched anew for each
    // access, not kept.
    return m_manager.GetAuxiliaryRAM()[address & DSPManager::AUXILIARY_RAM_MASK];
  }

  CoreState& m_state;
  DSPManager& m_manager;
};
}  // namespace

LowLevelDSP::LowLevelDSP(Core::System& system, bool recompiler) : m_core(system, s_silent_observer)
{
  // The accelerator is stored in the very state that it refers to, so that state must stay where
  // it is in memory.
  m_core.g_dsp.accelerator =
      std::make_unique<AuxiliaryRAMAccelerator>(m_core.g_dsp, system.GetDSP());
  // Without a recompiler `jit` is not set here, which is why NotifyCodeChanged tests it before
  // use.
  if (recompiler)
    m_core.jit = std::make_unique<DSPJitEmitter>(m_core);
}

void LowLevelDSP::Reset()
{
  m_core.Reset();
  DSPHost::NotifyCodeChanged(m_core);
}

void LowLevelDSP::SetROMs(std::span<const u16, IROM_SIZE> irom,
                          std::span<const u16, COEF_SIZE> coef)
{
  std::ranges::copy(irom, m_core.g_dsp.irom);
  std::ranges::copy(coef, m_core.g_dsp.coef);
  // Needed for the instruction ROM, whose listing and analysis would otherwise describe the old
  // contents.
  DSPHost::NotifyCodeChanged(m_core);
}

void LowLevelDSP::LoadCode(u32 main_address, u16 iram_address, u16 length)
{
  // The DMA takes a byte address, so word 0x0010 becomes 0x0020. A word address from 0x8000 on
  // would lose its top bit in the cast.
  RunDma(m_core.g_dsp, {.control = DMA_TO_IRAM,
                        .main_address = main_address,
                        .dsp_address = u16(iram_address * 2),
                        .length = length});
}

void LowLevelDSP::StartAt(u16 pc)
{
  // Only sets the position and lifts the halt; instructions execute once Run is called.
  m_core.g_dsp.pc = pc;
  m_core.g_dsp.control &= ~CONTROL_HALTED;
}

void LowLevelDSP::SendMail(u32 mail)
{
  DSPHWInterface::WriteMailboxHigh(m_core.g_dsp, CPU_MAILBOX, u16(mail >> 16));
  DSPHWInterface::WriteMailboxLow(m_core.g_dsp, CPU_MAILBOX, u16(mail));
}

std::optional<u32> LowLevelDSP::TakeMail()
{
  // The high half carries the flag and is read first; without it the low half is left unread.
  // Halves 0x8001 and 0x0002 give 0x80010002.
  const u16 high = DSPHWInterface::ReadMailboxHigh(m_core.g_dsp, DSP_MAILBOX);
  if (!(high & DSPHWInterface::MAIL_PRESENT))
    return std::nullopt;
  return u32(high) << 16 | DSPHWInterface::ReadMailboxLow(m_core.g_dsp, DSP_MAILBOX);
}
}  // namespace DSP
