/*
 * Seeds the driver's pipeline cache from a file and writes the driver's data back to it. `Open`
 * settles the path and then loads the file or starts empty, and a refresh saves before opening
 * anew. File data must pass a header check before the driver sees it. Each cache made stays owned
 * until this object is destroyed, while the atomic handle names the newest.
 */
#include "VideoBackends/Vulkan/PipelineCache.h"

#include <algorithm>
#include <cstring>

#include "Common/Files/FileUtil.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
namespace
{
/// Of the file's only record.
constexpr u32 RECORD_KEY = 1;

// The callback overwrites `data` for each record, so any count other than one is treated as having
// no data.
std::vector<u8> ReadRecord(const std::string& path)
{
  std::vector<u8> data;
  ShaderDiskCacheFile file(sizeof(RECORD_KEY));
  const u32 count = file.OpenAndRead(path, [&](std::span<const u8>, std::span<const u8> value)
                                     { data.assign(value.begin(), value.end()); });
  return count == 1 ? data : std::vector<u8>{};
}

std::string FindHeaderFault(std::span<const u8> data, const GPUInfo& gpu)
{
  VkPipelineCacheHeaderVersionOne header;
  if (data.size() < sizeof(header))
    return "Invalid header";
  std::memcpy(&header, data.data(), sizeof(header));
  u32 version;  // any number may stand in a file, but not in the enumeration
  std::memcpy(&version, &header.headerVersion, sizeof(version));

  // The structure takes 32 bytes: four 32-bit fields and a 16-byte UUID. A longer header is
  // accepted, a shorter one is not.
  if (header.headerSize < sizeof(header))
    return "Invalid header length";
  if (version != VK_PIPELINE_CACHE_HEADER_VERSION_ONE)
    return "Invalid header version";
  if (header.vendorID != gpu.vendorID)
  {
    return fmt::format("Incorrect vendor ID (file: {:#X}, device: {:#X})", header.vendorID,
                       gpu.vendorID);
  }
  if (header.deviceID != gpu.deviceID)
  {
    return fmt::format("Incorrect device ID (file: {:#X}, device: {:#X})", header.deviceID,
                       gpu.deviceID);
  }
  // The UUID can change with a driver update, so data from the same GPU may still be refused here.
  if (!std::ranges::equal(header.pipelineCacheUUID, gpu.pipelineCacheUUID))
    return "Incorrect UUID";
  return "";
}
}  // namespace

bool ValidatePipelineCacheHeader(std::span<const u8> data, const GPUInfo& gpu)
{
  const std::string fault = FindHeaderFault(data, gpu);
  if (!fault.empty())
    LogError(LogType::Video, "Pipeline cache failed validation: {}", fault);
  return fault.empty();
}

bool PipelineCache::Open()
{
  m_pipeline_cache_path = MakeShaderCacheFilePath(APIType::Vulkan, "Pipeline", false, true);
  return g_active_video_settings.shader_cache_enabled ? LoadPipelineCache() : CreatePipelineCache();
}

void PipelineCache::RefreshPipelineCache()
{
  // Must come first, because `Open` replaces both the path and the handle that saving uses.
  FlushPipelineCache();
  Open();
}

void PipelineCache::FlushPipelineCache()
{
  if (g_active_video_settings.shader_cache_enabled && Get())
    SavePipelineCache();
}

VkResult PipelineCache::Adopt(std::span<const u8> data)
{
  const VkPipelineCacheCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO,
      .initialDataSize = data.size(),
      .pInitialData = data.data(),
  };
  OwnedPipelineCache cache;
  const VkResult result = cache.Create(vkCreatePipelineCache, g_vk_context->Device(), &info);
  // The new handle is published only on success, so a failure leaves the previous cache in use.
  // Growth of the vector moves the owners but does not change the handles.
  if (result == VK_SUCCESS)
    m_pipeline_cache = m_owned_caches.emplace_back(std::move(cache));
  return result;
}

bool PipelineCache::CreatePipelineCache()
{
  return Succeeded(Adopt({}), "vkCreatePipelineCache failed: ");
}

bool PipelineCache::LoadPipelineCache()
{
  const std::vector<u8> data = ReadRecord(m_pipeline_cache_path);
  // Empty data is no fault: it skips the check and leads to an empty cache without an error in the
  // log.
  if (!data.empty() && !ValidatePipelineCacheHeader(data, g_vk_context->GPU()))
  {
    FileUtil::Delete(m_pipeline_cache_path);
    return CreatePipelineCache();
  }
  // The driver may still refuse data whose header matches, hence the second attempt without any.
  return Succeeded(Adopt(data), "vkCreatePipelineCache failed, trying empty cache: ") ||
         CreatePipelineCache();
}

void PipelineCache::SavePipelineCache()
{
  const VkDevice device = g_vk_context->Device();
  std::size_t size = 0;
  // The first call asks for the size, the second fetches the bytes. If a worker enlarges the cache
  // in between, the second can return VK_INCOMPLETE, which counts as failure, and the file is left
  // as it was.
  if (!Succeeded(vkGetPipelineCacheData(device, Get(), &size, nullptr),
                 "vkGetPipelineCacheData failed: "))
    return;
  std::vector<u8> data(size);
  if (!Succeeded(vkGetPipelineCacheData(device, Get(), &size, data.data()),
                 "vkGetPipelineCacheData failed: "))
    return;
  // The second call sets `size` to what it really wrote, which may be less than was reserved.
  data.resize(size);

  ShaderDiskCacheFile file(sizeof(RECORD_KEY));
  file.Create(m_pipeline_cache_path);
  file.Append(&RECORD_KEY, data);
}
}  // namespace Vulkan
