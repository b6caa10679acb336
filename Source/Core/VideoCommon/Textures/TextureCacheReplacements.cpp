// How a texture pack's picture takes the place of the game's. Its file is read in the background,
// so an entry starts with the game's texels and is made anew whenever the file has been loaded.
#include <algorithm>
#include <utility>

#include "Common/Log.h"
#include "VideoCommon/Assets/TextureAssetFile.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Resources/TextureDataResource.h"
#include "VideoCommon/Textures/HiresTextures.h"
#include "VideoCommon/Textures/TextureCacheBase.h"

using VideoCommon::CustomTextureData;

bool TextureCacheBase::HasNewerReplacement(const TCacheEntry& entry)
{
  return entry.custom_handle &&
         entry.custom_handle->GetResource()->GetLoadTime() > entry.custom_load_time;
}

TextureCacheBase::Entry TextureCacheBase::CreateReplacedEntry(
    const TextureInfo& info, std::shared_ptr<HiresTextureHandle> handle)
{
  const VideoCommon::TextureDataResource& resource = *handle->GetResource();
  const CustomTextureData* const data = resource.GetData().get();

  Entry entry;
  if (data &&
      ValidateTextureDataSize(handle->asset_id, *data, info.GetRawWidth(), info.GetRawHeight()))
  {
    entry = UploadReplacement(*handle, *data);
  }
  if (!entry)
    entry = DecodeLevels(info);
  if (!entry)
    return nullptr;

  // Also of data that was refused, or every draw would try it again.
  entry->custom_load_time = resource.GetLoadTime();
  entry->custom_handle = std::move(handle);
  return entry;
}

TextureCacheBase::Entry TextureCacheBase::UploadReplacement(const HiresTextureHandle& handle,
                                                            const CustomTextureData& data)
{
  const std::vector<CustomTextureData::Level>& levels = data.slices[0].levels;
  const TextureConfig config{.width = levels[0].width,
                             .height = levels[0].height,
                             .levels = u32(levels.size()),
                             .format = levels[0].format};
  if (std::max(config.width, config.height) > g_backend_info.max_texture_size)
  {
    LogError(LogType::Video, "Custom texture '{}' of {}x{} is too large: sides end at {} here.",
             handle.asset_id, config.width, config.height, g_backend_info.max_texture_size);
    return nullptr;
  }

  const Entry entry = AllocateEntry(config);
  if (!entry)
    return nullptr;
  data.UploadTo(*entry->texture);
  entry->arbitrary_mipmaps = handle.has_arbitrary_mipmaps;
  entry->custom_texture = true;
  return entry;
}
