#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"

/// Compiles on worker threads, or without any on the spot, and hands the results back to the one
/// thread that owns it. Its workers must be stopped before it is destroyed.
class AsyncShaderCompiler
{
public:
  /// For an item that is not retrieved: tells its owner at the end of `Compile`, even if it throws.
  struct EndSignal
  {
    explicit EndSignal(std::atomic<bool>& done_) : done(done_) {}
    ~EndSignal() { done = true; }
    EndSignal(const EndSignal&) = delete;
    EndSignal& operator=(const EndSignal&) = delete;

    std::atomic<bool>& done;
  };

  class WorkItem
  {
  public:
    virtual ~WorkItem() = default;
    /// On a worker. There, false drops the item. One that throws is retrieved as it is.
    virtual bool Compile() = 0;
    /// On the owner's thread. May queue further work.
    virtual void Retrieve() = 0;
  };

  AsyncShaderCompiler() = default;
  virtual ~AsyncShaderCompiler();

  /// The smaller the priority, the sooner.
  void QueueWorkItem(std::unique_ptr<WorkItem> item, u32 priority);
  void RetrieveCompleted();
  bool IsBusy();
  bool HasResultsWaiting();
  /// Tells of its progress once it has waited for a second. False when the machine is stopping.
  bool WaitForAll(const std::function<void(std::size_t done, std::size_t total)>& progress);
  /// Drops what is not being compiled right now.
  void ClearAllWork();

  /// False when workers were asked for and there is none.
  bool StartWorkerThreads(u32 count);
  bool SetWorkerCount(u32 count);
  bool HasWorkerThreads() const { return !m_workers.empty(); }
  /// What is queued stays so.
  void StopWorkerThreads();

protected:
  /// For a backend whose workers need something of their own, which `value` carries.
  virtual bool PrepareWorkerOnMainThread(void** /*value*/) { return true; }
  virtual bool PrepareWorkerOnWorkerThread(void* /*value*/) { return true; }
  virtual void CleanupWorker(void* /*value*/) {}

private:
  bool StartWorker();
  void WorkerMain(void* value);
  void WorkerLoop();
  void AddCompleted(std::unique_ptr<WorkItem> item);

  std::vector<std::thread> m_workers;
  Common::AutoResetEvent m_worker_ready;
  std::atomic<bool> m_worker_started = false;

  std::mutex m_pending_lock;  // guards the next three; `m_completed_lock` may be taken inside
  std::multimap<u32, std::unique_ptr<WorkItem>> m_pending;
  std::size_t m_active_count = 0;
  bool m_stop_workers = false;
  std::condition_variable m_work_available;

  std::mutex m_completed_lock;
  std::deque<std::unique_ptr<WorkItem>> m_completed;
};
