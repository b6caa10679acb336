#include "VideoCommon/Resources/TextureDataResource.h"

#include <utility>

#include "VideoCommon/Assets/CustomAssetCache.h"
#include "VideoCommon/Assets/TextureAsset.h"

namespace VideoCommon
{
TextureDataResource::TextureDataResource(ResourceContext context)
    : Resource(std::move(context)),
      m_asset(m_context.asset_cache->CreateAsset<TextureDataAsset>(m_context.asset_id,
                                                                   m_context.library, this))
{
}

void TextureDataResource::MarkAssetsUsed()
{
  m_context.asset_cache->MarkAssetUsed(m_asset);
}

void TextureDataResource::RequestAssets()
{
  m_context.asset_cache->RequestAssetLoad(m_asset);
}

Resource::TaskResult TextureDataResource::FetchAssetData()
{
  // The time first: new data with an old time is only taken once more; the other way round, the
  // new data would never be shown.
  const AssetTime load_time = m_asset->GetLastLoadedTime();
  std::shared_ptr<const CustomTextureData> data = m_asset->GetData();
  if (!data)
    return TaskResult::Waiting;
  m_data = std::move(data);
  m_load_time = load_time;
  return TaskResult::Complete;
}
}  // namespace VideoCommon
