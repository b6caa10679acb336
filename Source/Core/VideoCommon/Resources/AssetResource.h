#pragma once

#include <utility>

#include "VideoCommon/Assets/CustomAssetCache.h"
#include "VideoCommon/Resources/Resource.h"

namespace VideoCommon
{
/// A resource whose own asset is of this type. The asset cache finds or makes it.
template <typename Asset>
class AssetResource : public Resource
{
public:
  explicit AssetResource(ResourceContext context)
      : Resource(std::move(context)),
        m_asset(
            m_context.asset_cache->CreateAsset<Asset>(m_context.asset_id, m_context.library, this))
  {
  }

  void MarkAssetsUsed() override { m_context.asset_cache->MarkAssetUsed(m_asset); }

protected:
  Asset* const m_asset;

private:
  void RequestAssets() final { m_context.asset_cache->RequestAssetLoad(m_asset); }
};
}  // namespace VideoCommon
