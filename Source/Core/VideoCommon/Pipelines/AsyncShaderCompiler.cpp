/*
 * Runs shader work in the background and returns it to the owner's thread. An item goes from
 * `QueueWorkItem` into `m_pending`, is compiled by a worker in `WorkerLoop`, waits in
 * `m_completed` and ends in `RetrieveCompleted`. Without workers it is compiled inside
 * `QueueWorkItem`, but still waits to be retrieved. Each queue has its own lock, and neither is
 * held while an item compiles or is retrieved.
 */
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"

#include <chrono>
#include <exception>
#include <utility>

#include "Common/Alert.h"
#include "Common/Threads/Thread.h"
#include "Core/Core.h"
#include "Core/System.h"

namespace
{
constexpr std::chrono::milliseconds POLL_INTERVAL{33};
constexpr int POLLS_BEFORE_PROGRESS = 30;

/// A mod's shader may take more memory than there is. What its item then lacks is a failure to
/// whoever retrieves it.
bool Compile(AsyncShaderCompiler::WorkItem& item)
{
  try
  {
    return item.Compile();
  }
  catch (const std::exception& error)
  {
    LogError(LogType::Video, "Failed to compile a shader: {}", error.what());
    // True, so that the worker passes the item on instead of dropping it.
    return true;
  }
}
}  // namespace

AsyncShaderCompiler::~AsyncShaderCompiler()
{
  // Destroying a thread that was not joined would end the program. An override of `CleanupWorker`
  // is out of reach by now, as the derived part is already gone.
  if (!VERIFY(LogType::Video, !HasWorkerThreads()))
    StopWorkerThreads();
}

void AsyncShaderCompiler::QueueWorkItem(std::unique_ptr<WorkItem> item, u32 priority)
{
  if (!HasWorkerThreads())
  {
    Compile(*item);
    AddCompleted(std::move(item));
    return;
  }
  std::lock_guard lock(m_pending_lock);
  // Items of equal priority keep the order in which they were queued.
  m_pending.emplace(priority, std::move(item));
  m_work_available.notify_one();
}

void AsyncShaderCompiler::RetrieveCompleted()
{
  decltype(m_completed) completed;
  {
    std::lock_guard lock(m_completed_lock);
    // Swapped out, so that `Retrieve` runs without the lock: it may queue work, which without
    // workers takes this same lock. What is completed meanwhile waits for the next call.
    completed.swap(m_completed);
  }
  for (; !completed.empty(); completed.pop_front())
    completed.front()->Retrieve();
}

bool AsyncShaderCompiler::IsBusy()
{
  std::lock_guard lock(m_pending_lock);
  // An item leaves `m_pending` before it is compiled, so an empty queue alone doesn't mean idle.
  return !m_pending.empty() || m_active_count != 0;
}

bool AsyncShaderCompiler::HasResultsWaiting()
{
  std::lock_guard lock(m_completed_lock);
  return !m_completed.empty();
}

bool AsyncShaderCompiler::WaitForAll(
    const std::function<void(std::size_t done, std::size_t total)>& progress)
{
  // 30 polls of 33 ms, or 990 ms; a shorter wait never calls `progress`.
  for (int poll = 0; poll < POLLS_BEFORE_PROGRESS && IsBusy(); poll++)
    std::this_thread::sleep_for(POLL_INTERVAL);
  if (!IsBusy())
    return true;

  std::size_t total;
  {
    std::scoped_lock lock(m_pending_lock, m_completed_lock);
    // One more, since what is being compiled counts as done: the bar is never full too early.
    total = m_active_count + m_completed.size() + m_pending.size() + 1;
  }
  while (Core::GetState(Core::System::GetInstance()) != Core::State::Stopping)
  {
    std::size_t remaining;
    {
      std::lock_guard lock(m_pending_lock);
      if (m_pending.empty() && m_active_count == 0)
        return true;
      remaining = m_pending.size();
    }
    progress(total - remaining, total);
    std::this_thread::sleep_for(POLL_INTERVAL);
  }
  return false;
}

void AsyncShaderCompiler::ClearAllWork()
{
  {
    std::lock_guard lock(m_pending_lock);
    m_pending.clear();
  }
  std::lock_guard lock(m_completed_lock);
  m_completed.clear();
}

bool AsyncShaderCompiler::StartWorkerThreads(u32 count)
{
  for (u32 i = 0; i < count; i++)
  {
    if (!StartWorker())
      break;
  }
  // Fewer workers than asked for are still a success: if the third of four fails, two go on.
  return count == 0 || HasWorkerThreads();
}

bool AsyncShaderCompiler::SetWorkerCount(u32 count)
{
  // Compares with the workers that run, not with the last request, so asking again after a partial
  // start tries anew.
  if (m_workers.size() == count)
    return true;
  StopWorkerThreads();
  return StartWorkerThreads(count);
}

void AsyncShaderCompiler::StopWorkerThreads()
{
  {
    std::lock_guard lock(m_pending_lock);
    // Set under the lock, or a worker between its check and its sleep could miss the wake-up and
    // never be joined.
    m_stop_workers = true;
    m_work_available.notify_all();
  }
  for (std::thread& worker : m_workers)
    worker.join();
  m_workers.clear();
  m_stop_workers = false;
}

bool AsyncShaderCompiler::StartWorker()
{
  void* value = nullptr;
  if (!PrepareWorkerOnMainThread(&value))
  {
    LogWarning(LogType::Video, "Failed to initialize shader compiler worker thread.");
    return false;
  }

  std::thread worker(&AsyncShaderCompiler::WorkerMain, this, value);
  // The worker sets `m_worker_started` before it signals, so the flag is read only after this.
  m_worker_ready.Wait();
  if (!m_worker_started)
  {
    LogWarning(LogType::Video, "Failed to start shader compiler worker thread.");
    worker.join();
    return false;
  }
  m_workers.push_back(std::move(worker));
  return true;
}

void AsyncShaderCompiler::WorkerMain(void* value)
{
  Common::StartThreadBody("AsyncShaderCompiler Worker");
  const bool prepared = PrepareWorkerOnWorkerThread(value);
  if (!prepared)
    LogWarning(LogType::Video, "Failed to initialize shader compiler worker.");
  m_worker_started = prepared;
  m_worker_ready.Set();
  if (!prepared)
    return;

  WorkerLoop();
  CleanupWorker(value);
}

void AsyncShaderCompiler::WorkerLoop()
{
  std::unique_lock lock(m_pending_lock);
  while (true)
  {
    m_work_available.wait(lock, [this] { return m_stop_workers || !m_pending.empty(); });
    if (m_stop_workers)
      return;

    std::unique_ptr<WorkItem> item = std::move(m_pending.extract(m_pending.begin()).mapped());
    m_active_count++;
    lock.unlock();
    if (Compile(*item))
      AddCompleted(std::move(item));
    item.reset();
    lock.lock();
    // Only after the item is handed over or destroyed, so once `IsBusy` is false every result can
    // be retrieved.
    m_active_count--;
  }
}

void AsyncShaderCompiler::AddCompleted(std::unique_ptr<WorkItem> item)
{
  std::lock_guard lock(m_completed_lock);
  m_completed.push_back(std::move(item));
}
