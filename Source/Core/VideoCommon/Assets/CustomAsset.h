#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

#include "Common/Types.h"
#include "VideoCommon/Assets/CustomAssetLibrary.h"

namespace VideoCommon
{
using AssetClock = std::chrono::steady_clock;
using AssetTime = AssetClock::time_point;

/// An id, the library that can read it, and what is known of its last load. The asset cache owns
/// it; any thread may load and unload it.
class CustomAsset
{
public:
  CustomAsset(std::shared_ptr<CustomAssetLibrary> library, std::string asset_id, u64 handle);
  virtual ~CustomAsset();

  /// The bytes now held. After a failure 0, and the asset is as it was.
  u64 Load();
  /// The bytes that were held.
  u64 Unload();

  const std::string& GetAssetId() const { return m_asset_id; }
  u64 GetHandle() const { return m_handle; }
  /// When the last successful load began; the clock's epoch until there is one.
  AssetTime GetLastLoadedTime() const { return m_last_loaded_time; }

protected:
  const std::shared_ptr<CustomAssetLibrary> m_library;

private:
  virtual CustomAssetLibrary::LoadInfo LoadImpl(const std::string& asset_id) = 0;
  virtual void UnloadImpl() = 0;

  const std::string m_asset_id;
  const u64 m_handle;

  std::mutex m_lock;  // held through a load or unload; the data lock is taken inside it
  u64 m_byte_size = 0;
  std::atomic<AssetTime> m_last_loaded_time{};
};

/// An asset whose data is one record, filled by one operation of the library. Each load publishes
/// a new record, so whoever holds the last one sees no change.
template <typename Data,
          CustomAssetLibrary::LoadInfo (CustomAssetLibrary::*Loader)(const std::string&, Data*)>
class LoadableAsset : public CustomAsset
{
public:
  using CustomAsset::CustomAsset;

  /// Null while the asset is not loaded. Never waits for a load.
  std::shared_ptr<const Data> GetData() const
  {
    std::lock_guard lock(m_data_lock);
    return m_data;
  }

private:
  CustomAssetLibrary::LoadInfo LoadImpl(const std::string& asset_id) final
  {
    auto data = std::make_shared<Data>();
    const CustomAssetLibrary::LoadInfo info = (*m_library.*Loader)(asset_id, data.get());
    if (info.bytes_loaded != 0)
      Publish(std::move(data));
    return info;
  }

  void UnloadImpl() final { Publish(nullptr); }

  void Publish(std::shared_ptr<const Data> data)
  {
    std::lock_guard lock(m_data_lock);
    m_data.swap(data);  // the old record is freed outside the lock
  }

  mutable std::mutex m_data_lock;
  std::shared_ptr<const Data> m_data;
};
}  // namespace VideoCommon
