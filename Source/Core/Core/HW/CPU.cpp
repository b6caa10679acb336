#include "Core/HW/CPU.h"

#include <utility>

#include "AudioCommon/AudioCommon.h"
#include "Common/Config/Layers.h"
#include "Common/Math/HostFloatMode.h"
#include "Common/Memory/MemoryFaultHandler.h"
#include "Common/Threads/Thread.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/PowerPC/CPUCoreBase.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"
#include "VideoCommon/Fifo/Fifo.h"

namespace CPU
{
CPUManager::CPUManager(Core::System& system) : m_system(system)
{
  // A running CPU looks for changed settings at the end of each slice. One that waits is woken.
  m_config_callback = Config::AddChangeCallback(
      [this]
      {
        std::lock_guard lock(m_state_mutex);
        m_settings_changed = true;
        m_run_condition.notify_one();
      });
}

CPUManager::~CPUManager()
{
  Config::RemoveChangeCallback(m_config_callback);
}

void CPUManager::Start(CPUCoreBase& core)
{
  const std::lock_guard outer_lock(m_outer_mutex);
  std::lock_guard lock(m_state_mutex);
  m_core = &core;
  m_thread = std::thread(&CPUManager::RunThread, this);
  m_state = State::Stepping;
}

void CPUManager::Stop()
{
  const std::unique_lock outer_lock = LockUnlessPausedHere();
  if (!m_thread.joinable())
    return;
  {
    std::lock_guard lock(m_state_mutex);
    StopExecution();
    TellAdjacentSystems(false);
    m_state = State::PowerDown;
    m_run_condition.notify_one();
  }
  m_thread.join();
}

void CPUManager::RunThread()
{
  Common::StartThreadBody("CPU thread");
  Common::UnblockMemoryFaults();
  Core::SetCPUThreadFlag();
  m_break_pc.reset();
  std::unique_lock lock(m_state_mutex);
  while (m_state != State::PowerDown)
  {
    std::function<void()> work;
    if (m_state == State::Running)
    {
      work = [this] { Execute(); };
    }
    else if (!m_pending_work.empty())
    {
      work = std::move(m_pending_work.front());
      m_pending_work.pop();
    }
    else if (m_settings_changed && !m_paused_and_locked)
    {
      m_settings_changed = false;
      work = &Config::RunCpuThreadCallbacks;
    }
    else
    {
      m_run_condition.wait(lock);
      continue;
    }

    m_cpu_thread_active = true;
    lock.unlock();
    work();
    lock.lock();
    m_cpu_thread_active = false;
    g_gpu_request_queue.Wake();
  }
}

/// Executes guest code until someone stops the CPU.
void CPUManager::Execute()
{
  PowerPC::PowerPCManager& power_pc = m_system.GetPowerPC();
  RoundingModeUpdated(power_pc.GetState());
  if (std::exchange(m_break_pc, std::nullopt) == power_pc.GetState().pc)
    SingleStep();
  m_core->Run();
  Common::SetHostFloatMode(0, false);
}

void CPUManager::SingleStep()
{
  m_break_pc.reset();
  m_in_single_step = true;
  m_core->SingleStep();
  m_in_single_step = false;
}

/// Under the state lock. During a pause it takes effect at its end.
void CPUManager::StopExecution()
{
  if (m_state == State::PowerDown)
    return;
  // A pause that somebody undoes is no stop: a debugger's "run to here" outlives it.
  m_system.GetPowerPC().GetBreakPoints().ClearTemporary();
  if (m_paused_and_locked)
    m_state_after_pause = State::Stepping;
  else
    m_state = State::Stepping;
}

/// Under the state lock.
void CPUManager::TellAdjacentSystems(bool running)
{
  m_system.GetFifo().SetEmulatorRunning(running);
  if (m_state != State::PowerDown)
    AudioCommon::SetAudioStreamRunning(m_system, running);
}

/// Waits for the end of a pause that is in force, unless it is this thread's own. The CPU thread,
/// for which a pause waits, must not wait for the pause.
std::unique_lock<Core::PauseMutex> CPUManager::LockUnlessPausedHere()
{
  return Core::IsCPUThread() ? std::unique_lock(m_outer_mutex, std::defer_lock)
                             : std::unique_lock(m_outer_mutex);
}

/// Until the CPU thread executes nothing and has nothing to execute. `lock` holds the state.
void CPUManager::WaitUntilIdle(std::unique_lock<std::mutex>& lock)
{
  lock.unlock();
  g_gpu_request_queue.ServeUntil(
      [&]
      {
        lock.lock();
        if (m_pending_work.empty() && !m_cpu_thread_active)
          return true;
        lock.unlock();
        return false;
      });
}

void CPUManager::Break()
{
  // The CPU looks at its state between two slices only.
  if (Core::IsCPUThread())
    m_system.GetCoreTiming().ShortenCurrentSlice(0);
  std::lock_guard lock(m_state_mutex);
  StopExecution();
  if (!m_paused_and_locked)
    TellAdjacentSystems(false);
}

void CPUManager::BreakAt(u32 pc)
{
  m_break_pc = pc;
  Break();
}

void CPUManager::SetStepping(bool stepping)
{
  const std::unique_lock outer_lock = LockUnlessPausedHere();
  std::unique_lock lock(m_state_mutex);
  if (m_paused_and_locked)
  {
    if (stepping)
      StopExecution();
    else
      m_state_after_pause = State::Running;
  }
  else if (stepping)
  {
    StopExecution();
    if (!Core::IsCPUThread())
      WaitUntilIdle(lock);
    TellAdjacentSystems(false);
  }
  else if (m_state != State::PowerDown)
  {
    m_state = State::Running;
    m_run_condition.notify_one();
    TellAdjacentSystems(true);
  }
}

void CPUManager::Step()
{
  const std::unique_lock outer_lock = LockUnlessPausedHere();
  std::unique_lock lock(m_state_mutex);
  if (m_state != State::Stepping)
    return;
  m_pending_work.push(
      [this]
      {
        PowerPC::PowerPCManager& power_pc = m_system.GetPowerPC();
        RoundingModeUpdated(power_pc.GetState());
        SingleStep();
        Common::SetHostFloatMode(0, false);
        // Whoever steps onto a breakpoint has seen it.
        if (power_pc.GetBreakPoints().IsAddressBreakPoint(power_pc.GetState().pc))
          m_break_pc = power_pc.GetState().pc;
      });
  m_run_condition.notify_one();
  WaitUntilIdle(lock);
}

bool CPUManager::PauseAndLock()
{
  m_outer_mutex.lock();
  const bool is_cpu_thread = Core::IsCPUThread();
  bool was_running;
  {
    std::unique_lock lock(m_state_mutex);
    m_paused_and_locked = true;
    was_running = m_state == State::Running;
    if (m_state != State::PowerDown)
      m_state = State::Stepping;
    // The CPU thread would wait for itself.
    if (!is_cpu_thread)
      WaitUntilIdle(lock);
  }
  if (!is_cpu_thread)
  {
    m_lent_cpu_thread_flag = true;
    Core::SetCPUThreadFlag();
  }
  return was_running;
}

void CPUManager::RestoreStateAndUnlock(bool unpause)
{
  if (std::exchange(m_lent_cpu_thread_flag, false))
    Core::ClearCPUThreadFlag();
  {
    std::lock_guard lock(m_state_mutex);
    const State state = std::exchange(m_state_after_pause, std::nullopt)
                            .value_or(unpause ? State::Running : State::Stepping);
    if (m_state != State::PowerDown)
      m_state = state;
    m_paused_and_locked = false;
    m_run_condition.notify_one();
    TellAdjacentSystems(state == State::Running && m_state == State::Running);
  }
  m_outer_mutex.unlock();
}
}  // namespace CPU
