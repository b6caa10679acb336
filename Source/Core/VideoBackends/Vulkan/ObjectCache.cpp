/*
 * Turns compact keys into samplers and render passes, made on first request and kept for reuse.
 * For each kind, one step fills in the Vulkan description and another calls the driver, yielding
 * an empty owner if that fails. `Setup` needs a live `g_vk_context` and stops at the first part
 * that cannot be made. Render passes are looked up under a mutex because worker threads ask for
 * them too, while samplers have no lock.
 */
#include "VideoBackends/Vulkan/ObjectCache.h"

#include <algorithm>
#include <limits>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/Resources/VKStreamBuffer.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace Vulkan
{
Common::GlobalOwner<ObjectCache> g_vk_object_cache;

namespace
{
// In bytes: 32 << 20 is 33,554,432, or 32 MiB.
constexpr u32 TEXTURE_STAGING_STREAM_SIZE = 32 << 20;

// By the field's "linear" bit and by its `WrapMode`.
constexpr VkFilter FILTERS[] = {VK_FILTER_NEAREST, VK_FILTER_LINEAR};
constexpr VkSamplerMipmapMode MIPMAP_MODES[] = {VK_SAMPLER_MIPMAP_MODE_NEAREST,
                                                VK_SAMPLER_MIPMAP_MODE_LINEAR};
// The index is not checked. Four entries cover the values 0 to 3, and 3 repeats just as 1 does.
constexpr VkSamplerAddressMode ADDRESS_MODES[] = {
    VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE, VK_SAMPLER_ADDRESS_MODE_REPEAT,
    VK_SAMPLER_ADDRESS_MODE_MIRRORED_REPEAT, VK_SAMPLER_ADDRESS_MODE_REPEAT};

// Coordinates outside the texture in U or V read the transparent black border. Anisotropy stays
// disabled, so its maximum of 1 has no effect.
VkSamplerCreateInfo DescribeStaticSampler(bool linear)
{
  return {
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .magFilter = FILTERS[linear],
      .minFilter = FILTERS[linear],
      .mipmapMode = MIPMAP_MODES[linear],
      .addressModeU = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_BORDER,
      .addressModeV = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_BORDER,
      .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
      .maxAnisotropy = 1.0f,
      .compareOp = VK_COMPARE_OP_ALWAYS,
      .minLod = std::numeric_limits<float>::min(),
      .maxLod = std::numeric_limits<float>::max(),
      .borderColor = VK_BORDER_COLOR_FLOAT_TRANSPARENT_BLACK,
  };
}

// The level-of-detail fields are fixed point: a `lod_bias` of 128 becomes 0.5 and a `min_lod` of
// 24 becomes 1.5. `anisotropy` is an exponent, so 3 asks for 8 samples, cut to the GPU's limit,
// and 0 turns it off. It also stays off where the device lacks the feature, since Vulkan forbids
// enabling it there.
VkSamplerCreateInfo DescribeSampler(const SamplerState& state)
{
  const GPUInfo& gpu = g_vk_context->GPU();
  return {
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .magFilter = FILTERS[state.mag_linear],
      .minFilter = FILTERS[state.min_linear],
      .mipmapMode = MIPMAP_MODES[state.mip_linear],
      .addressModeU = ADDRESS_MODES[u32(state.wrap_u.Value())],
      .addressModeV = ADDRESS_MODES[u32(state.wrap_v.Value())],
      .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
      .mipLodBias = state.lod_bias / 256.0f,
      .anisotropyEnable = state.anisotropy != 0 && gpu.features.samplerAnisotropy,
      .maxAnisotropy = std::min(gpu.maxSamplerAnisotropy, float(1 << state.anisotropy)),
      .compareOp = VK_COMPARE_OP_ALWAYS,
      .minLod = state.min_lod / 16.0f,
      .maxLod = state.max_lod / 16.0f,
      .borderColor = VK_BORDER_COLOR_FLOAT_TRANSPARENT_BLACK,
  };
}

OwnedSampler CreateSampler(const VkSamplerCreateInfo& info)
{
  OwnedSampler sampler;
  Succeeded(sampler.Create(vkCreateSampler, g_vk_context->Device(), &info),
            "vkCreateSampler failed: ");
  return sampler;
}

// Attachments are numbered in the order first colour, depth, extra colours, and a framebuffer must
// list its views the same way. With colour, depth and two extras, the colour references are 0, 2
// and 3 and depth is 1.
OwnedRenderPass CreateRenderPass(const RenderPassKey& key)
{
  std::vector<VkAttachmentDescription> attachments;
  // Initial and final layout are the same, so the pass performs no transition of its own and
  // images must already be in that layout when it begins. Stencil contents are neither loaded nor
  // kept.
  const auto attach = [&](VkFormat format, VkImageLayout layout)
  {
    attachments.push_back({
        .format = format,
        .samples = VkSampleCountFlagBits(key.samples),
        .loadOp = key.load_op,
        .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
        .stencilLoadOp = VK_ATTACHMENT_LOAD_OP_DONT_CARE,
        .stencilStoreOp = VK_ATTACHMENT_STORE_OP_DONT_CARE,
        .initialLayout = layout,
        .finalLayout = layout,
    });
    // The reference holds an index, not a pointer, so later growth of the vector does not disturb
    // it.
    return VkAttachmentReference{u32(attachments.size() - 1), layout};
  };

  std::vector<VkAttachmentReference> colors;
  VkAttachmentReference depth{};
  const bool has_depth = key.depth_format != VK_FORMAT_UNDEFINED;
  if (key.color_format != VK_FORMAT_UNDEFINED)
    colors.push_back(attach(key.color_format, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL));
  if (has_depth)
    depth = attach(key.depth_format, VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL);
  for (std::size_t i = 0; i < key.extra_color_count; ++i)
    colors.push_back(attach(key.color_format, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL));

  // Both vectors are complete by now, so the `data()` pointers taken here and below stay valid
  // until the pass is created.
  const VkSubpassDescription subpass{
      .pipelineBindPoint = VK_PIPELINE_BIND_POINT_GRAPHICS,
      .colorAttachmentCount = u32(colors.size()),
      .pColorAttachments = colors.data(),
      .pDepthStencilAttachment = has_depth ? &depth : nullptr,
  };
  const VkRenderPassCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_RENDER_PASS_CREATE_INFO,
      .attachmentCount = u32(attachments.size()),
      .pAttachments = attachments.data(),
      .subpassCount = 1,
      .pSubpasses = &subpass,
  };
  OwnedRenderPass pass;
  Succeeded(pass.Create(vkCreateRenderPass, g_vk_context->Device(), &info),
            "vkCreateRenderPass failed: ");
  return pass;
}
}  // namespace

// Defined here because the header only declares `VKStreamBuffer`, and destroying the `unique_ptr`
// needs the complete type.
ObjectCache::ObjectCache() = default;
ObjectCache::~ObjectCache() = default;

bool ObjectCache::Setup()
{
  if (!m_layouts.Create() || !CreateStaticSamplers())
    return false;

  m_texture_staging_stream =
      VKStreamBuffer::Create(VK_BUFFER_USAGE_TRANSFER_SRC_BIT, TEXTURE_STAGING_STREAM_SIZE);
  if (!m_texture_staging_stream)
  {
    Common::ShowWarning(LogType::Video, "Failed to create texture upload buffer");
    return false;
  }
  return m_pipeline_cache.Open();
}

bool ObjectCache::CreateStaticSamplers()
{
  m_static_point_sampler = CreateSampler(DescribeStaticSampler(false));
  // The linear sampler is attempted only after the point sampler succeeded, so testing the linear
  // one alone answers for both.
  if (m_static_point_sampler)
    m_static_linear_sampler = CreateSampler(DescribeStaticSampler(true));
  return m_static_linear_sampler != VK_NULL_HANDLE;
}

VkRenderPass ObjectCache::GetRenderPass(const RenderPassKey& key)
{
  // Held during creation too, so two threads asking for the same key cannot both make a pass.
  // Other callers wait for the driver meanwhile.
  const std::lock_guard lock(m_render_pass_mutex);
  // A new key starts as an empty owner. If creation fails it stays empty, and the next request
  // tries again, unlike in `GetSampler`.
  OwnedRenderPass& pass = m_render_pass_map[key];
  if (!pass)
    pass = CreateRenderPass(key);
  return pass;
}

VkSampler ObjectCache::GetSampler(const SamplerState& state)
{
  // A state that has failed once is not tried again.
  const auto [entry, is_new] = m_sampler_map.try_emplace(state.GetKey());
  if (is_new)
    entry->second = CreateSampler(DescribeSampler(state));
  return entry->second;
}
}  // namespace Vulkan
