#include "VideoCommon/Resources/TextureDataResource.h"

#include <utility>

namespace VideoCommon
{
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
