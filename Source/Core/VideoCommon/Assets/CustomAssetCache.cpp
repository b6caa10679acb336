/*
 * Keeps custom assets within a memory budget and tells the resources that depend on them what
 * happens to them. Each Update turns changed ids into pending loads, takes in what the loader has
 * finished, evicts if too much is held, and hands the pending list to the loader again. An asset
 * stays pending until a load that began late enough reports back, whether it succeeded or not.
 */
#include "VideoCommon/Assets/CustomAssetCache.h"

#include <algorithm>

#include "Common/Log.h"
#include "Common/Text.h"
#include "VideoCommon/Resources/Resource.h"

namespace VideoCommon
{
void CustomAssetCache::Initialize(u64 physical_memory)
{
  constexpr u64 MIN_RESERVE = u64(2) << 30;
  // Keeps back half the memory, but at least 2 GiB where there is that much: 16 GiB leaves a
  // budget of 8, 3 GiB leaves 1, and 2 GiB or less leaves 0.
  const u64 reserve = std::max(std::min(physical_memory, MIN_RESERVE), physical_memory / 2);
  m_memory_budget = s64(physical_memory - reserve);
  if (m_memory_budget == 0)
    LogError(LogType::Video, "Not enough system memory for custom resources.");
  m_loader.Initialize();
}

void CustomAssetCache::Reset()
{
  // Comes first because the loader's threads use raw pointers to the assets destroyed below.
  m_loader.Reset(true);
  m_loaded = {};
  m_pending = {};
  m_assets.clear();
  m_handles.clear();
  m_memory_used = 0;
  std::lock_guard lock(m_dirty_lock);
  m_dirty.clear();
}

void CustomAssetCache::Shutdown()
{
  m_loader.Shutdown();
  Reset();
}

void CustomAssetCache::MarkAssetUsed(CustomAsset* asset)
{
  m_loaded.PutToFront(asset);
}

void CustomAssetCache::RequestAssetLoad(CustomAsset* asset)
{
  m_pending.PutToFront(asset);
}

void CustomAssetCache::MarkAssetDirty(const std::string& asset_id)
{
  std::lock_guard lock(m_dirty_lock);
  m_dirty.insert(asset_id);
}

void CustomAssetCache::Update()
{
  RequestDirtyAssets();
  ProcessLoadResults();
  if (m_memory_used > m_memory_budget)
    Evict();
  if (m_memory_used <= m_memory_budget)
    m_loader.ScheduleAssetsToLoad(m_pending.Copy(), u64(m_memory_budget - m_memory_used));
}

void CustomAssetCache::RequestDirtyAssets()
{
  std::set<std::string> dirty;
  // If another thread holds the lock, the frame does not wait: the ids stay in the set for a later
  // Update.
  if (std::unique_lock lock{m_dirty_lock, std::try_to_lock})
    dirty.swap(m_dirty);

  const AssetTime now = AssetClock::now();
  for (const std::string& asset_id : dirty)
  {
    const auto types = m_handles.find(asset_id);
    if (types == m_handles.end())
      continue;
    for (const auto& [type, handle] : types->second)
    {
      m_assets[handle].load_request_time = now;
      m_pending.AddToBackIfAbsent(m_assets[handle].asset.get());
    }
  }
}

void CustomAssetCache::ProcessLoadResults()
{
  const auto [results, net_bytes] = m_loader.TakeLoadResults();
  m_memory_used += net_bytes;
  for (const AssetLoadResult& result : results)
  {
    AssetData& data = m_assets[result.handle];
    // A load begun at 3 may have missed a change noted at 5, so its result is passed over; one
    // begun at 7 settles it.
    if (data.load_request_time > result.start_time)
      continue;  // it stays pending

    m_pending.Remove(data.asset.get());
    data.load_request_time = {};
    if (result.success)
      m_loaded.AddToBackIfAbsent(data.asset.get());
    for (Resource* const resource : data.dependents)
    {
      if (result.success)
        resource->OnAssetLoaded();
      else
        resource->OnAssetLoadFailed();
    }
  }
}

void CustomAssetCache::Evict()
{
  // Well below the budget, or the next load would start it again.
  const s64 threshold = m_memory_budget * 8 / 10;
  LogInfo(LogType::Video, "Memory usage over threshold: {}",
          Common::FormatSize(u64(m_memory_used)));

  // With a budget of 1000 bytes, eviction starts above 1000 and goes on until 800 or less is held
  // or nothing is left to unload.
  while (m_memory_used > threshold && !m_loaded.IsEmpty())
  {
    CustomAsset* const asset = m_loaded.TakeBack();
    AssetData& data = m_assets[asset->GetHandle()];
    for (Resource* const resource : data.dependents)
      resource->OnAssetUnloading();
    const u64 bytes = asset->Unload();
    m_memory_used -= s64(bytes);
    data.load_request_time = {};
    LogInfo(LogType::Video, "Unloading asset: {} ({})", asset->GetAssetId(),
            Common::FormatSize(bytes));
  }
}
}  // namespace VideoCommon
