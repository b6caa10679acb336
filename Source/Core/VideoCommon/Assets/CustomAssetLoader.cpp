/*
 * Loads assets on worker threads that share one queue. A worker takes an asset, unloads and
 * reloads it, adds the change in bytes to a running total and queues a result, which the video
 * thread collects with TakeLoadResults. The same total, set back to 0 at each collection, is held
 * against the batch budget to decide when to drop the queue.
 */
#include "VideoCommon/Assets/CustomAssetLoader.h"

#include <utility>

#include "Common/Log.h"
#include "Common/Text.h"
#include "Common/Threads/Thread.h"

namespace VideoCommon
{
CustomAssetLoader::~CustomAssetLoader()
{
  StopThreads();
}

void CustomAssetLoader::Initialize()
{
  if (m_threads.size() == THREAD_COUNT)
    return;
  StopThreads();
  StartThreads(THREAD_COUNT);
}

void CustomAssetLoader::Reset(bool restart)
{
  // Read before StopThreads, which empties the vector.
  const std::size_t thread_count = m_threads.size();
  StopThreads();
  // No lock is needed once the threads are joined, and m_in_progress is already empty because each
  // worker finishes its asset before it ends.
  m_work.clear();
  m_results.clear();
  m_batch_budget = 0;
  m_net_bytes = 0;
  if (restart)
    StartThreads(thread_count);
}

void CustomAssetLoader::Shutdown()
{
  Reset(false);
}

void CustomAssetLoader::ScheduleAssetsToLoad(std::list<CustomAsset*> assets, u64 budget)
{
  if (assets.empty())
    return;
  std::lock_guard lock(m_work_lock);
  m_batch_budget = s64(budget);
  m_work = std::move(assets);
  m_work_signal.notify_all();
}

CustomAssetLoader::LoadResults CustomAssetLoader::TakeLoadResults()
{
  std::lock_guard lock(m_results_lock);
  // The results are taken first, as braces evaluate left to right. Workers add bytes before
  // queuing a result, so the total covers every result returned here.
  return {std::exchange(m_results, {}), m_net_bytes.exchange(0)};
}

void CustomAssetLoader::StartThreads(std::size_t count)
{
  for (std::size_t index = 0; index < count; ++index)
    m_threads.emplace_back(&CustomAssetLoader::RunThread, this, index);
}

void CustomAssetLoader::StopThreads()
{
  {
    std::lock_guard lock(m_work_lock);
    // Set under the lock, or a worker that has just tested the condition but is not yet asleep
    // would miss the signal.
    m_shutdown_requested = true;
    m_work_signal.notify_all();
  }
  for (std::thread& thread : m_threads)
    thread.join();
  m_threads.clear();
  m_shutdown_requested = false;
}

void CustomAssetLoader::RunThread(std::size_t index)
{
  Common::StartThreadBody(fmt::format("Asset Loader {}", index).c_str());
  while (CustomAsset* const asset = WaitForAsset())
  {
    const AssetTime start_time = AssetClock::now();
    m_net_bytes -= s64(asset->Unload());
    const u64 bytes = asset->Load();
    m_net_bytes += s64(bytes);

    LogInfo(LogType::Video, "CustomAssetLoader thread {} loaded: {} ({})", index,
            asset->GetAssetId(), Common::FormatSize(bytes));
    FinishAsset(asset, {asset->GetHandle(), bytes != 0, start_time});
  }
}

CustomAsset* CustomAssetLoader::WaitForAsset()
{
  std::unique_lock lock(m_work_lock);
  while (true)
  {
    m_work_signal.wait(lock, [this] { return !m_work.empty() || m_shutdown_requested; });
    if (m_shutdown_requested)
      return nullptr;

    // Nothing is lost by dropping entries: the cache schedules what is pending at every frame.
    if (m_net_bytes > m_batch_budget)
    {
      m_work.clear();
      continue;
    }
    CustomAsset* const asset = m_work.front();
    m_work.pop_front();
    // A newly scheduled list may name an asset another worker is still loading; that entry is
    // dropped and the next one tried.
    if (m_in_progress.insert(asset->GetHandle()).second)
      return asset;
  }
}

void CustomAssetLoader::FinishAsset(CustomAsset* asset, const AssetLoadResult& result)
{
  std::lock_guard work_lock(m_work_lock);
  // Removes an entry queued again during the load, before the handle is released under the same
  // lock, so no worker repeats the load at once.
  m_work.remove(asset);
  m_in_progress.erase(result.handle);
  std::lock_guard results_lock(m_results_lock);
  m_results.push_back(result);
}
}  // namespace VideoCommon
