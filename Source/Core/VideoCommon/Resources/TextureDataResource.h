#pragma once

#include <memory>

#include "VideoCommon/Assets/CustomAsset.h"
#include "VideoCommon/Assets/TextureAsset.h"
#include "VideoCommon/Resources/AssetResource.h"

namespace VideoCommon
{

/// The texels of a replacement, which the texture cache uploads by itself. It keeps the last good
/// data through failed reloads and eviction.
class TextureDataResource final : public AssetResource<TextureDataAsset>
{
public:
  using AssetResource::AssetResource;

  /// Null until the first load.
  const std::shared_ptr<const CustomTextureData>& GetData() const { return m_data; }
  AssetTime GetLoadTime() const { return m_load_time; }

private:
  TaskResult FetchAssetData() override;

  std::shared_ptr<const CustomTextureData> m_data;
  AssetTime m_load_time{};
};
}  // namespace VideoCommon
