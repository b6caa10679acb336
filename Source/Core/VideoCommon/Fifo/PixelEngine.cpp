/*
 * Carries tokens and finish marks from whichever thread draws to the CPU thread. `SetToken` and
 * `SetFinish` note them as pending under the lock and keep at most one event scheduled;
 * `SetTokenFinish`, run by that event, makes them visible and raises the interrupts that
 * `m_control` enables.
 */
#include "VideoCommon/Fifo/PixelEngine.h"

#include <utility>

#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/System.h"

namespace HW
{
constexpr u16 CONTROL_TOKEN_ENABLE = 0x1;
constexpr u16 CONTROL_FINISH_ENABLE = 0x2;

void PixelEngineUnit::Init()
{
  m_alpha_read = 0;
  m_control = 0;
  {
    std::lock_guard lock(m_token_finish_lock);
    m_token = m_pending_token = 0;
    m_token_pending = m_finish_pending = m_event_raised = false;
    m_token_interrupt = m_finish_interrupt = false;
  }
  m_token_finish_event = m_system.GetCoreTiming().FindOrRegisterEvent(
      "SetTokenFinish",
      [](Core::System& system, u64, s64) { system.GetPixelEngine().SetTokenFinish(); });
}

void PixelEngineUnit::SetToken(u16 token, bool interrupt)
{
  std::lock_guard lock(m_token_finish_lock);
  m_pending_token = token;
  // Or-ed in, so that a later token without an interrupt doesn't cancel an earlier one's. Token 5
  // with and then 6 without, both before the event runs, give the CPU token 6 and one interrupt.
  m_token_pending |= interrupt;
  RaiseEvent();
}

void PixelEngineUnit::SetFinish()
{
  std::lock_guard lock(m_token_finish_lock);
  m_finish_pending = true;
  RaiseEvent();
}

/// Under the lock. One event brings all that has come until it runs.
void PixelEngineUnit::RaiseEvent()
{
  if (!std::exchange(m_event_raised, true))
  {
    m_system.GetCoreTiming().ScheduleEvent(0, m_token_finish_event, 0,
                                           CoreTiming::ScheduleOrigin::AskAtCall);
  }
}

void PixelEngineUnit::SetTokenFinish()
{
  std::unique_lock lock(m_token_finish_lock);
  // Cleared under the same lock as the pending values are taken, so whatever comes later schedules
  // an event of its own.
  m_event_raised = false;
  m_token = m_pending_token;
  if (std::exchange(m_token_pending, false))
  {
    m_token_interrupt = true;
    UpdateInterrupts();
  }
  if (std::exchange(m_finish_pending, false))
  {
    m_finish_interrupt = true;
    UpdateInterrupts();
    // Nothing guarded is touched from here on, so the call needn't hold up a drawing thread.
    lock.unlock();
    Core::SendTimeBaseIfNetPlay();
  }
}

void PixelEngineUnit::UpdateInterrupts()
{
  ProcessorInterfaceUnit& processor_interface = m_system.GetProcessorInterface();
  processor_interface.SetInterrupt(ProcessorInterfaceUnit::INTERRUPT_PIXEL_TOKEN,
                                   m_token_interrupt && (m_control & CONTROL_TOKEN_ENABLE));
  processor_interface.SetInterrupt(ProcessorInterfaceUnit::INTERRUPT_PIXEL_FINISH,
                                   m_finish_interrupt && (m_control & CONTROL_FINISH_ENABLE));
}
}  // namespace HW
