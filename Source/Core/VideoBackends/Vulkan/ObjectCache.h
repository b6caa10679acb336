#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/Vulkan/Commands/DescriptorLayouts.h"
#include "VideoBackends/Vulkan/PipelineCache.h"

struct SamplerState;

namespace Vulkan
{
class VKStreamBuffer;

/// `VK_FORMAT_UNDEFINED` stands for an attachment that is absent.
struct RenderPassKey
{
  VkFormat color_format;
  VkFormat depth_format;
  u32 samples;
  VkAttachmentLoadOp load_op;
  std::size_t extra_color_count;

  auto operator<=>(const RenderPassKey&) const = default;
};

/// The objects that the whole backend shares. It belongs to the video thread, but a compiler's
/// workers also take layouts, render passes and the pipeline cache's handle.
class ObjectCache
{
public:
  ObjectCache();
  ~ObjectCache();

  bool Setup();

  const DescriptorLayouts& GetLayouts() const { return m_layouts; }
  PipelineCache& GetPipelineCache() { return m_pipeline_cache; }
  VKStreamBuffer& GetTextureStagingStream() { return *m_texture_staging_stream; }
  VkSampler GetPointSampler() const { return m_static_point_sampler; }
  VkSampler GetLinearSampler() const { return m_static_linear_sampler; }

  /// Both make theirs at the first request, and give null when the driver fails.
  VkRenderPass GetRenderPass(const RenderPassKey& key);
  VkSampler GetSampler(const SamplerState& state);
  /// No recorded command may use those of `GetSampler` any more.
  void DropSamplers() { m_sampler_map.clear(); }

private:
  bool CreateStaticSamplers();

  DescriptorLayouts m_layouts;
  std::unique_ptr<VKStreamBuffer> m_texture_staging_stream;
  OwnedSampler m_static_point_sampler;
  OwnedSampler m_static_linear_sampler;
  std::map<u64, OwnedSampler> m_sampler_map;
  std::mutex m_render_pass_mutex;  // guards the map; only the log is locked inside it
  std::map<RenderPassKey, OwnedRenderPass> m_render_pass_map;
  PipelineCache m_pipeline_cache;
};

extern Common::GlobalOwner<ObjectCache> g_vk_object_cache;
}  // namespace Vulkan
