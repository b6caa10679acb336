/*
 * Runs an asset's loads and unloads one at a time and keeps the size and time of the last good
 * load.
 */
#include "VideoCommon/Assets/CustomAsset.h"

#include <exception>
#include <utility>

#include "Common/Log.h"

namespace VideoCommon
{
CustomAsset::CustomAsset(std::shared_ptr<CustomAssetLibrary> library, std::string asset_id,
                         u64 handle)
    : m_library(std::move(library)), m_asset_id(std::move(asset_id)), m_handle(handle)
{
}

CustomAsset::~CustomAsset() = default;

u64 CustomAsset::Load()
{
  std::lock_guard lock(m_lock);
  // Taken before the read, so a file saved during the read counts as newer than this load.
  const AssetTime start = AssetClock::now();
  u64 bytes = 0;
  try
  {
    bytes = LoadImpl(m_asset_id).bytes_loaded;
  }
  catch (const std::exception& error)  // a sound file may still be more than the memory holds
  {
    LogError(LogType::Video, "Asset '{}' error - could not be loaded: {}", m_asset_id,
             error.what());
  }

  if (bytes != 0)
  {
    m_byte_size = bytes;
    m_last_loaded_time = start;
  }
  return bytes;
}

u64 CustomAsset::Unload()
{
  std::lock_guard lock(m_lock);
  UnloadImpl();
  // Zeroing the size makes a second unload return 0, so no bytes are subtracted twice.
  return std::exchange(m_byte_size, 0);
}
}  // namespace VideoCommon
