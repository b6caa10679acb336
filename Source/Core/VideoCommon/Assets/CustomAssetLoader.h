#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Assets/CustomAsset.h"

namespace VideoCommon
{
struct AssetLoadResult
{
  u64 handle;
  bool success;
  AssetTime start_time;  // what was saved later than this may not have been seen
};

/// Loads assets on threads of its own, so that no frame waits for a file. All of its operations
/// belong to the video thread.
class CustomAssetLoader
{
public:
  struct LoadResults
  {
    std::vector<AssetLoadResult> results;
    s64 net_bytes;  // loaded, less what those assets held before
  };

  ~CustomAssetLoader();

  void Initialize();
  /// Drops all work and results. With `restart`, as many threads run afterwards as before.
  void Reset(bool restart);
  void Shutdown();

  /// Replaces what is still queued, unless `assets` is empty. Once the loads have added more than
  /// `budget` bytes, the rest is dropped.
  void ScheduleAssetsToLoad(std::list<CustomAsset*> assets, u64 budget);
  /// What has happened since the last call.
  LoadResults TakeLoadResults();

private:
  static constexpr std::size_t THREAD_COUNT = 2;

  void StartThreads(std::size_t count);
  void StopThreads();
  void RunThread(std::size_t index);
  /// Null when the thread is to end.
  CustomAsset* WaitForAsset();
  void FinishAsset(CustomAsset* asset, const AssetLoadResult& result);

  std::vector<std::thread> m_threads;
  std::atomic<s64> m_net_bytes = 0;

  std::mutex m_work_lock;  // guards the next four; `m_results_lock` may be taken inside
  std::list<CustomAsset*> m_work;
  std::set<u64> m_in_progress;  // handles
  s64 m_batch_budget = 0;
  bool m_shutdown_requested = false;
  std::condition_variable m_work_signal;

  std::mutex m_results_lock;
  std::vector<AssetLoadResult> m_results;
};
}  // namespace VideoCommon
