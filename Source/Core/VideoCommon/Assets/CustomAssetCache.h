#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <typeindex>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Assets/CustomAssetLoader.h"
#include "VideoCommon/Assets/HandleIndexedList.h"

namespace VideoCommon
{
class Resource;

/// Owns the assets, has them loaded and reloaded, and unloads those used longest ago when they
/// take too much memory. Video thread only, but for `MarkAssetDirty`.
class CustomAssetCache
{
public:
  /// Takes its budget from the size of the machine's memory.
  void Initialize(u64 physical_memory);
  /// Destroys every asset.
  void Reset();
  void Shutdown();

  /// Finds the asset of that id and type, or makes it with `library`. From then on `resource`
  /// hears when it is loaded, fails to load or is unloaded.
  template <typename Asset>
  Asset* CreateAsset(const std::string& asset_id, std::shared_ptr<CustomAssetLibrary> library,
                     Resource* resource)
  {
    const auto [entry, is_new] = m_handles[asset_id].try_emplace(typeid(Asset), m_assets.size());
    const u64 handle = entry->second;
    if (is_new)
      m_assets.emplace_back().asset = std::make_unique<Asset>(std::move(library), asset_id, handle);
    m_assets[handle].dependents.push_back(resource);
    return static_cast<Asset*>(m_assets[handle].asset.get());
  }

  void MarkAssetUsed(CustomAsset* asset);
  void RequestAssetLoad(CustomAsset* asset);
  /// A file of the assets with this id has changed. Any thread.
  void MarkAssetDirty(const std::string& asset_id);

  /// Once a frame.
  void Update();

  s64 GetMemoryUsed() const { return m_memory_used; }
  s64 GetMemoryBudget() const { return m_memory_budget; }

private:
  struct AssetData
  {
    std::unique_ptr<CustomAsset> asset;
    std::vector<Resource*> dependents;
    AssetTime load_request_time{};  // of a change that no load has seen yet
  };

  void RequestDirtyAssets();
  void ProcessLoadResults();
  void Evict();

  std::vector<AssetData> m_assets;                                  // by handle
  std::map<std::string, std::map<std::type_index, u64>> m_handles;  // by id, then type
  HandleIndexedList m_loaded;                                       // the last used first
  HandleIndexedList m_pending;                                      // the next to load first
  /// Below 0 for a moment when an asset is evicted whose load the loader has not reported yet.
  s64 m_memory_used = 0;
  s64 m_memory_budget = 0;

  std::mutex m_dirty_lock;  // nothing is locked inside it
  std::set<std::string> m_dirty;

  CustomAssetLoader m_loader;  // last, so that its threads end before the assets do
};
}  // namespace VideoCommon
