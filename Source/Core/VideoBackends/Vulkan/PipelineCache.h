#pragma once

#include <atomic>
#include <span>
#include <string>
#include <vector>

#include "VideoBackends/Vulkan/Device/VulkanHandle.h"

namespace Vulkan
{
struct GPUInfo;

/// The driver's own cache of compiled pipelines, and the file that keeps it between runs.
/// Video thread only, but for `Get`.
class PipelineCache
{
public:
  /// From the file of the present host flags, or empty when the shader cache is turned off.
  bool Open();
  /// For new host flags: saves to the old file and opens the new one.
  void RefreshPipelineCache();
  /// Saves, unless the shader cache is turned off.
  void FlushPipelineCache();

  VkPipelineCache Get() const { return m_pipeline_cache; }

private:
  VkResult Adopt(std::span<const u8> data);
  bool CreatePipelineCache();
  bool LoadPipelineCache();
  void SavePipelineCache();

  std::atomic<VkPipelineCache> m_pipeline_cache = VK_NULL_HANDLE;
  // Also the replaced ones, with which a compiler's worker may still be busy.
  std::vector<OwnedPipelineCache> m_owned_caches;
  std::string m_pipeline_cache_path;
};

/// Whether this GPU's driver wrote the data. Not every driver checks that for itself.
bool ValidatePipelineCacheHeader(std::span<const u8> data, const GPUInfo& gpu);
}  // namespace Vulkan
