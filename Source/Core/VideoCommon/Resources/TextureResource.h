#pragma once

#include <memory>

#include "VideoCommon/Assets/TextureAsset.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Resources/Resource.h"

namespace VideoCommon
{
/// A texture asset on the GPU, for materials to sample.
class TextureResource final : public Resource
{
public:
  struct Data
  {
    std::shared_ptr<const TextureAssetData> data;
    std::unique_ptr<AbstractTexture> texture;  // back in the pool once this record is not current
    TextureConfig config;
  };

  explicit TextureResource(ResourceContext context);

  /// Null before the first build, and after an eviction.
  const std::shared_ptr<Data>& GetData() const { return m_current; }

  void MarkAssetsUsed() override;

private:
  void RequestAssets() override;
  bool ReleaseData() override;
  void Prepare() override;
  TaskResult FetchAssetData() override;
  TaskResult Build() override;

  TextureAsset* const m_asset;
  std::shared_ptr<Data> m_current;
  std::shared_ptr<Data> m_pending;
};
}  // namespace VideoCommon
