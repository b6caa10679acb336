#pragma once

#include <memory>

#include "VideoCommon/Assets/TextureAsset.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Resources/AssetResource.h"

namespace VideoCommon
{
/// A texture asset on the GPU, for materials to sample.
class TextureResource final : public AssetResource<TextureAsset>
{
public:
  struct Data
  {
    std::shared_ptr<const TextureAssetData> data;
    std::unique_ptr<AbstractTexture> texture;  // back in the pool once this record is not current
    TextureConfig config;
  };

  using AssetResource::AssetResource;

  /// Null before the first build, and after an eviction.
  const std::shared_ptr<Data>& GetData() const { return m_current; }

private:
  bool ReleaseData() override;
  void Prepare() override;
  TaskResult FetchAssetData() override;
  TaskResult Build() override;

  std::shared_ptr<Data> m_current;
  std::shared_ptr<Data> m_pending;
};
}  // namespace VideoCommon
