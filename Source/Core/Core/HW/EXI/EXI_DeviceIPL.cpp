/*
 * Computes the guest's clock from a movie's start, a net play session's start or the host's local
 * time, in that order of preference. The first two advance with emulated ticks, not with host
 * time.
 */
#include "Core/HW/EXI/EXI_DeviceIPL.h"

#include "Common/Alert.h"
#include "Common/Time.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/TimerUnit.h"
#include "Core/Movie.h"
#include "Core/NetPlayClient.h"
#include "Core/System.h"

u32 GetEmulatedTime(Core::System& system, u32 epoch)
{
  const HW::TimerUnit& timer = system.GetTimerUnit();
  // Integer division: 2.9 seconds' worth of ticks counts as 2.
  const auto since_start = [&]
  { return u64(system.GetCoreTiming().GetTicks()) / timer.GetTicksPerSecond(); };

  if (system.GetMovie().IsMovieActive())
    return u32(system.GetMovie().GetRecordingStartTime() + since_start() - epoch);
  if (NetPlay::IsNetPlayRunning())
    return u32(NetPlay::GetNetPlayInitialTime() + since_start() - epoch);

  // Host time differs between runs, so this path must not be reached when determinism is wanted.
  ASSERT(LogType::Alert, !Core::WantsDeterminism());
  return u32(Common::LocalTimeSinceEpoch() - u64(timer.GetLocalTimeOffset()) - epoch);
}
