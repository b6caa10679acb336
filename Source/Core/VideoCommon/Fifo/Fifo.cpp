/*
 * Manages the buffers between the CPU and the graphics processor, and the handshake with the
 * thread that works on them. `RunGpu` announces work: it wakes a free-running thread, and without
 * one, or with GPU syncing on, it schedules the suspended timing event again. `FlushGpu` waits
 * only for a free-running thread, `SyncGPU` only for a deterministic one. `Init` provides the
 * video buffer that `SyncGPU` compacts, and the loop should have ended before `Shutdown` frees it.
 */
#include "VideoCommon/Fifo/Fifo.h"

#include <cstring>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Common/Memory/Memory.h"
#include "Core/Config/MainSettings.h"
#include "Core/CoreTiming.h"
#include "Core/System.h"

namespace Fifo
{
constexpr int GPU_TIME_SLOT = 1000;  // CPU ticks

void GpuBlockingLoop::Prepare()
{
  std::lock_guard lock(m_prepare_lock);
  if (!m_stopped)
    return;
  m_stopped = false;
  m_running_state = Busy;
  m_shutdown = false;
  m_may_sleep = true;
}

void GpuBlockingLoop::Wake()
{
  // The plain read spares the exchange when new work is already marked. Only a thread that was
  // `Sleeping` needs the event; in the other states it is still awake to find the mark.
  if (m_running_state < BusyWithNewWork && m_running_state.exchange(BusyWithNewWork) == Sleeping)
    m_new_work_event.Set();
}

void GpuBlockingLoop::Wait(bool give_up)
{
  constexpr std::chrono::milliseconds SLICE{100};
  if (IsDone())
    return;
  std::lock_guard lock(m_wait_lock);
  // Checked again, since the work may have ended while another waiter held the lock. After at most
  // 100 ms the state is looked at anew, or, with `give_up`, the thread is declared stopped.
  while (!IsDone())
  {
    if (!m_done_event.WaitFor(SLICE) && give_up)
      m_stopped = true;
  }
  m_may_sleep = true;
}

void GpuBlockingLoop::Stop(StopMode mode)
{
  if (m_stopped)
    return;
  // Set before the wake, so that the thread finds the request when it comes round.
  m_shutdown = true;
  Wake();
  if (mode != StopMode::DontWait)
    Wait(mode == StopMode::WaitOrGiveUp);
}

FifoManager::FifoManager(Core::System& system)
    : m_aux_buffer(std::make_unique<u8[]>(AUX_BUFFER_SIZE)), m_system(system)
{
}

FifoManager::~FifoManager()
{
  // The thread may use the buffers, and the callback uses this object, so both are ended before
  // the pages are freed.
  m_gpu_loop.Stop();
  if (m_config_callback_registered)
    Config::RemoveChangeCallback(m_config_callback_id);
  if (m_video_buffer)
    Common::FreeMemoryPages(m_video_buffer, VIDEO_BUFFER_SIZE);
}

void FifoManager::Init()
{
  if (!m_config_callback_registered)
  {
    // Registered before the first read of the settings, so that a change in between isn't lost.
    m_config_callback_id = Config::AddChangeCallback([this] { RefreshConfig(); });
    m_config_callback_registered = true;
  }
  RefreshConfig();

  if (!m_video_buffer)
    m_video_buffer = static_cast<u8*>(Common::AllocateMemoryPages(VIDEO_BUFFER_SIZE));
  m_read_pointer = m_preprocess_read_pointer = m_video_buffer;
  m_write_pointer = m_seen_pointer = m_video_buffer;
  m_aux_write_pointer = m_aux_read_pointer = m_aux_buffer.get();
  if (m_system.IsDualCoreMode())
    m_gpu_loop.Prepare();
  m_sync_ticks = 0;
}

void FifoManager::Shutdown()
{
  if (!m_gpu_loop.m_stopped && !m_gpu_loop.m_shutdown)
    Common::ShowWarning(LogType::Video, "FIFO shutting down while active");

  if (m_video_buffer)
    Common::FreeMemoryPages(m_video_buffer, VIDEO_BUFFER_SIZE);
  // Null tells the destructor that the pages are gone, and a later `Init` to allocate them again.
  m_video_buffer = m_read_pointer = m_preprocess_read_pointer = nullptr;
  m_write_pointer = m_seen_pointer = nullptr;
  m_aux_write_pointer = m_aux_read_pointer = nullptr;
  m_syncing_suspended = false;
  if (m_config_callback_registered)
  {
    Config::RemoveChangeCallback(m_config_callback_id);
    m_config_callback_registered = false;
  }
}

void FifoManager::RefreshConfig()
{
  m_config_sync_gpu = MainSettings::SyncGPU.Get();
  m_config_sync_gpu_max_distance = MainSettings::SyncGpuMaxDistance.Get();
  m_config_sync_gpu_min_distance = MainSettings::SyncGpuMinDistance.Get();
  m_config_sync_gpu_overclock = MainSettings::SyncGpuOverclock.Get();
}

bool FifoManager::HasFreeGpuThread() const
{
  return m_system.IsDualCoreMode() && !m_use_deterministic_gpu_thread;
}

void FifoManager::SetEmulatorRunning(bool running)
{
  m_emulator_running = running;
  if (running)
    m_gpu_loop.Wake();
  else
    m_gpu_loop.m_may_sleep = true;
}

void FifoManager::SuspendSyncing(CoreTiming::EventType* sync_event)
{
  m_sync_event = sync_event;
  m_syncing_suspended = true;
}

void FifoManager::RunGpu()
{
  const bool free_thread = HasFreeGpuThread();
  if (free_thread)
    m_gpu_loop.Wake();
  if (free_thread && !m_config_sync_gpu)
    return;
  // The exchange lets at most one caller schedule the event for each suspension, however many
  // bursts arrive.
  if (m_syncing_suspended.exchange(false))
    m_system.GetCoreTiming().ScheduleEvent(GPU_TIME_SLOT, m_sync_event, GPU_TIME_SLOT);
}

void FifoManager::FlushGpu()
{
  if (HasFreeGpuThread())
    m_gpu_loop.Wait();
}

void FifoManager::SyncGPU(bool move_read_pointer)
{
  if (!m_use_deterministic_gpu_thread)
    return;
  m_gpu_loop.Wait();
  if (m_gpu_loop.m_stopped || m_gpu_loop.m_shutdown)
    return;

  if (move_read_pointer && m_aux_write_pointer != m_aux_read_pointer)
  {
    Common::ShowWarning(LogType::Video, "Aux FIFO not synced ({}, {})",
                        static_cast<const void*>(m_aux_write_pointer),
                        static_cast<const void*>(m_aux_read_pointer));
  }
  const std::size_t aux_unread = std::size_t(m_aux_write_pointer - m_aux_read_pointer);
  // The unread bytes move to the front, which makes room behind them; the two ranges may overlap,
  // hence memmove. With 0x100 bytes written and 0xC0 of them read, 0x40 move to offset 0.
  std::memmove(m_aux_buffer.get(), m_aux_read_pointer, aux_unread);
  m_aux_read_pointer = m_aux_buffer.get();
  m_aux_write_pointer = m_aux_read_pointer + aux_unread;

  if (move_read_pointer)
  {
    const std::size_t unread = std::size_t(m_write_pointer - m_preprocess_read_pointer);
    std::memmove(m_video_buffer, m_preprocess_read_pointer, unread);
    m_read_pointer = m_preprocess_read_pointer = m_video_buffer;
    m_write_pointer = m_seen_pointer = m_video_buffer + unread;
  }
}

void FifoManager::WaitForGpuIdle()
{
  SyncGPU(true);
  m_emulator_running = false;
  m_gpu_loop.m_may_sleep = true;
  FlushGpu();
}
}  // namespace Fifo
