#pragma once

#include "Common/Types.h"

namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace HW
{
/// The guest's time base and decrementer, which count every twelfth CPU tick. CPU thread only.
class TimerUnit
{
public:
  static constexpr u32 TICKS_PER_COUNT = 12;

  explicit TimerUnit(Core::System& system) : m_system(system) {}

  /// Registers the decrementer's event.
  void Init();

  u64 ComputeTimeBase() const;
  void OnTimeBaseWrite();
  u32 ComputeDecrementer() const;
  void OnDecrementerWrite();

  u32 GetTicksPerSecond() const { return m_cpu_clock; }
  s64 GetLocalTimeOffset() const { return m_local_time_offset; }

private:
  Core::System& m_system;
  u32 m_cpu_clock = 486'000'000;
  s64 m_local_time_offset = 0;  // seconds between the host's local time and the guest's clock
  CoreTiming::EventType* m_decrementer_event = nullptr;
};
}  // namespace HW
