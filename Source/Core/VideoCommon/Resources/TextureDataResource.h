#pragma once

#include <memory>

#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Resources/Resource.h"

namespace VideoCommon
{
class TextureDataAsset;

/// The texels of a replacement, which the texture cache uploads by itself. It keeps the last good
/// data through failed reloads and eviction.
class TextureDataResource final : public Resource
{
public:
  explicit TextureDataResource(ResourceContext context);

  /// Null until the first load.
  const std::shared_ptr<const CustomTextureData>& GetData() const { return m_data; }
  AssetTime GetLoadTime() const { return m_load_time; }

  void MarkAssetsUsed() override;

private:
  void RequestAssets() override;
  TaskResult FetchAssetData() override;

  TextureDataAsset* const m_asset;
  std::shared_ptr<const CustomTextureData> m_data;
  AssetTime m_load_time{};
};
}  // namespace VideoCommon
