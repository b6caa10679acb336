/*
 * Derives the guest's time base and decrementer from the CPU tick count instead of counting them.
 * Writing the time base, or a non-negative decrementer, records the current tick and the value as
 * a new start, from which the Compute functions work out the present value; the decrementer also
 * schedules an event for its expiry. Init has to come first, as it registers that event.
 */
#include "Core/HW/TimerUnit.h"

#include "Core/CoreTiming.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace HW
{
void TimerUnit::Init()
{
  m_decrementer_event = m_system.GetCoreTiming().RegisterEvent(
      "Decrementer",
      [](Core::System& system, u64, s64)
      {
        PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
        state.spr[PowerPC::SPR_DEC] = 0xFFFFFFFF;
        state.pending_exceptions |= PowerPC::EXCEPTION_DECREMENTER;
      });
}

u64 TimerUnit::ComputeTimeBase() const
{
  const CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  // 1200 ticks after the start add 100; a remainder is dropped.
  return timing.GetTimeBaseStartValue() +
         (u64(timing.GetTicks()) - timing.GetTimeBaseStartTicks()) / TICKS_PER_COUNT;
}

void TimerUnit::OnTimeBaseWrite()
{
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  timing.SetTimeBaseStartTicks(u64(timing.GetTicks()));
  timing.SetTimeBaseStartValue(m_system.GetPowerPC().GetState().GetTimeBase());
}

u32 TimerUnit::ComputeDecrementer() const
{
  const CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  return timing.GetDecrementerStartValue() -
         u32((u64(timing.GetTicks()) - timing.GetDecrementerStartTicks()) / TICKS_PER_COUNT);
}

void TimerUnit::OnDecrementerWrite()
{
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  // An earlier expiry must not fire for the replaced value, even if the new one schedules none.
  timing.RemoveEvent(m_decrementer_event);
  const u32 value = m_system.GetPowerPC().GetState().spr[PowerPC::SPR_DEC];
  if (s32(value) < 0)
    return;
  timing.SetDecrementerStartTicks(u64(timing.GetTicks()));
  timing.SetDecrementerStartValue(value);
  // In 64 bits: the longest delays are 53 seconds.
  timing.ScheduleEvent(s64(value) * TICKS_PER_COUNT, m_decrementer_event);
}
}  // namespace HW
