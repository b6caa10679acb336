#pragma once

#include <mutex>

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
/// Tells the CPU how far drawing has come: a token that the commands carry, and their finish.
class PixelEngineUnit
{
public:
  explicit PixelEngineUnit(Core::System& system) : m_system(system) {}

  void Init();

  // Any thread: drawing has reached these commands. The CPU thread sees it by an event.
  void SetToken(u16 token, bool interrupt);
  void SetFinish();

  u16 m_alpha_read = 0;  // 0-1: what reads of the frame buffer's alpha give
  u16 m_control = 0;     // bit 0: token interrupt, bit 1: finish interrupt

private:
  void RaiseEvent();
  void SetTokenFinish();
  void UpdateInterrupts();

  std::mutex m_token_finish_lock;  // guards the fields up to the event
  u16 m_token = 0;                 // as the CPU sees it
  u16 m_pending_token = 0;
  bool m_token_pending = false;
  bool m_finish_pending = false;
  bool m_event_raised = false;
  bool m_token_interrupt = false;
  bool m_finish_interrupt = false;
  CoreTiming::EventType* m_token_finish_event = nullptr;
  Core::System& m_system;
};
}  // namespace HW
