/*
 * Creates textures, fills them and keeps track of the layout each image is in. Loads, copies and
 * resolves follow one path: get a command buffer outside a render pass, transition the images,
 * record the command. The transitions end in RecordBarrier, which derives what to wait for from
 * the tracked state and then updates that state. So the members describe the image as it will be
 * once the commands recorded so far have run, and barriers must be recorded in the order in which
 * they execute. A fence counter tells whether the current draw commands already use the texture.
 */
#include "VideoBackends/Vulkan/Resources/VKTexture.h"

#include <algorithm>
#include <optional>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "Common/EnumMap.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoBackends/Vulkan/Resources/VKStreamBuffer.h"

namespace Vulkan
{
namespace
{
// The order follows AbstractTextureKind up to TextureCubemap, the last kind that Create lets
// through.
constexpr Common::EnumMap<VkImageViewType, AbstractTextureKind::TextureCubemap> VIEW_TYPES{
    VK_IMAGE_VIEW_TYPE_2D_ARRAY, VK_IMAGE_VIEW_TYPE_2D, VK_IMAGE_VIEW_TYPE_CUBE};

/// A larger level gets a buffer of its own, so that it doesn't drain the stream.
constexpr std::size_t MAX_STREAMED_UPLOAD_SIZE = 4 << 20;
/// A copy starts at a multiple of its format's texel or block.
constexpr u32 LARGEST_BLOCK_BYTES = 16;

VkImageUsageFlags UsageOf(const TextureConfig& config)
{
  VkImageUsageFlags usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT |
                            VK_IMAGE_USAGE_SAMPLED_BIT;
  if (config.IsRenderTarget())
  {
    usage |= AbstractTexture::IsDepthFormat(config.format)
                 ? VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT
                 : VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
  }
  if (config.IsComputeImage())
    usage |= VK_IMAGE_USAGE_STORAGE_BIT;
  return usage;
}

// The texels lie either in the shared stream at `offset`, or at the start of `own_buffer`. That
// buffer may be dropped once the copy is recorded, as VKBuffer puts off its destruction until the
// commands are complete.
struct StagedTexels
{
  VkBuffer buffer;
  u32 offset = 0;
  std::unique_ptr<StagingBuffer> own_buffer;
};

/// Puts `data` at the start of `size` bytes that the GPU can copy from. May submit.
std::optional<StagedTexels> StageTexels(std::span<const u8> data, std::size_t size)
{
  // The limit is 4 << 20, or 4194304 bytes; exactly that many still go through the stream.
  if (size > MAX_STREAMED_UPLOAD_SIZE)
  {
    auto buffer =
        StagingBuffer::Create(StagingBufferType::Upload, size, VK_BUFFER_USAGE_TRANSFER_SRC_BIT);
    if (!buffer)
    {
      Common::ShowWarning(LogType::Video,
                          "Failed to allocate staging texture for large texture upload.");
      return std::nullopt;
    }
    buffer->Write(0, data.data(), data.size());
    return StagedTexels{.buffer = buffer->GetBuffer(), .own_buffer = std::move(buffer)};
  }

  VKStreamBuffer& stream = g_vk_object_cache->GetTextureStagingStream();
  // The offset must suit both the device and the format: a granularity of 4 gives 16, one of 256
  // gives 256.
  const u32 alignment =
      std::max(u32(g_vk_context->GPU().bufferImageGranularity), LARGEST_BLOCK_BYTES);
  if (!stream.ReserveOrSubmit(
          u32(size), alignment,
          "Executing command list while waiting for space in texture upload buffer"))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate space in texture upload buffer");
    return std::nullopt;
  }
  const u32 offset = stream.Append(data.data(), u32(data.size()), u32(size));
  return StagedTexels{.buffer = stream.GetBuffer(), .offset = offset};
}
}  // namespace

std::unique_ptr<VKTexture> VKTexture::Create(const TextureConfig& config, std::string_view name)
{
  if (config.type > AbstractTextureKind::TextureCubemap)
  {
    Common::ShowWarning(LogType::Video, "Unhandled texture type.");
    return nullptr;
  }

  const bool is_cube = config.type == AbstractTextureKind::TextureCubemap;
  const VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .flags = is_cube ? VkImageCreateFlags{VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT} : 0,
      .imageType = VK_IMAGE_TYPE_2D,
      .format = GetVkFormatForHostTextureFormat(config.format),
      .extent = {config.width, config.height, 1},
      .mipLevels = config.levels,
      .arrayLayers = config.layers,
      .samples = VkSampleCountFlagBits(config.samples),
      .tiling = VK_IMAGE_TILING_OPTIMAL,
      .usage = UsageOf(config),
      .sharingMode = VK_SHARING_MODE_EXCLUSIVE,
      .initialLayout = VK_IMAGE_LAYOUT_UNDEFINED,
  };
  // Under memory pressure, images that the GPU writes should stay in device memory longest, so
  // they get the top priority.
  const VmaAllocationCreateInfo memory{
      .flags = VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT,
      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_DEVICE,
      .priority = config.IsRenderTarget() || config.IsComputeImage() ? 1.0f : 0.0f,
  };
  VkImage image;
  VmaAllocation allocation;
  if (!Succeeded(
          vmaCreateImage(g_vk_context->Allocator(), &info, &memory, &image, &allocation, nullptr),
          "vmaCreateImage failed: "))
    return nullptr;

  g_vk_context->NameObject(VK_OBJECT_TYPE_IMAGE, image, name);
  // From here on the texture owns the image, so a failed view releases it through the destructor.
  auto texture = std::make_unique<VKTexture>(config, allocation, image, info.initialLayout);
  return texture->CreateView(VIEW_TYPES[config.type]) ? std::move(texture) : nullptr;
}

std::unique_ptr<VKTexture> VKTexture::CreateAdopted(const TextureConfig& config, VkImage image,
                                                    VkImageViewType view_type, VkImageLayout layout)
{
  // The null allocation marks an image that belongs to someone else: the destructor then destroys
  // the view alone.
  auto texture = std::make_unique<VKTexture>(config, nullptr, image, layout);
  return texture->CreateView(view_type) ? std::move(texture) : nullptr;
}

VKTexture::VKTexture(const TextureConfig& config, VmaAllocation allocation, VkImage image,
                     VkImageLayout layout)
    : AbstractTexture(config), m_allocation(allocation), m_image(image), m_layout(layout)
{
}

VKTexture::~VKTexture()
{
  // Unbinding comes first, so that no later draw picks up the view that is about to go. The
  // tracker may be null.
  if (StateTracker* const tracker = StateTracker::GetInstance())
    tracker->UnbindTexture(this);
  g_vk_cmd_manager->DeferImageViewDestruction(m_view);
  if (m_allocation)
    g_vk_cmd_manager->DeferImageDestruction(m_image, m_allocation);
}

bool VKTexture::CreateView(VkImageViewType type)
{
  const VkImageViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
      .image = m_image,
      .viewType = type,
      .format = GetVkFormatForHostTextureFormat(GetFormat()),
      .subresourceRange = {GetViewAspect(GetFormat()), 0, GetLevels(), 0, GetLayers()},
  };
  return Succeeded(vkCreateImageView(g_vk_context->Device(), &info, nullptr, &m_view),
                   "vkCreateImageView failed: ");
}

VkImageSubresourceLayers VKTexture::GetSubresource(u32 level, u32 layer) const
{
  return {GetViewAspect(GetFormat()), level, layer, 1};
}

void VKTexture::CopyRectangleFromTexture(const AbstractTexture* src,
                                         const Common::Rectangle<int>& src_rect, u32 src_layer,
                                         u32 src_level, const Common::Rectangle<int>& dst_rect,
                                         u32 dst_layer, u32 dst_level)
{
  const auto* const src_texture = static_cast<const VKTexture*>(src);
  ASSERT_MSG(LogType::Video,
             static_cast<u32>(src_rect.GetWidth()) <= src_texture->GetWidth() &&
                 static_cast<u32>(src_rect.GetHeight()) <= src_texture->GetHeight(),
             "Source rect is too large for CopyRectangleFromTexture");
  ASSERT_MSG(LogType::Video,
             static_cast<u32>(dst_rect.GetWidth()) <= m_config.width &&
                 static_cast<u32>(dst_rect.GetHeight()) <= m_config.height,
             "Dest rect is too large for CopyRectangleFromTexture");

  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  const VkImageLayout old_layout = src_texture->GetLayout();
  src_texture->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
  TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
  // Vulkan's image copy doesn't scale: the size comes from `src_rect`, and `dst_rect` gives just
  // the corner.
  const VkImageCopy region{
      .srcSubresource = src_texture->GetSubresource(src_level, src_layer),
      .srcOffset = CornerOf(src_rect),
      .dstSubresource = GetSubresource(dst_level, dst_layer),
      .dstOffset = CornerOf(dst_rect),
      .extent = ExtentOf(src_rect),
  };
  vkCmdCopyImage(cmd, src_texture->m_image, src_texture->m_layout, m_image, m_layout, 1, &region);
  // Only the source goes back to its old layout. The destination stays in TRANSFER_DST until its
  // next use transitions it.
  src_texture->ReturnToLayout(cmd, old_layout);
}

void VKTexture::ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect,
                                   u32 layer, u32 level)
{
  const auto* const src_texture = static_cast<const VKTexture*>(src);
  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  const VkImageLayout old_layout = src_texture->GetLayout();
  src_texture->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
  TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
  const VkImageResolve region{
      .srcSubresource = GetSubresource(level, layer),
      .srcOffset = CornerOf(rect),
      .dstSubresource = GetSubresource(level, layer),
      .dstOffset = CornerOf(rect),
      .extent = ExtentOf(rect),
  };
  vkCmdResolveImage(cmd, src_texture->m_image, src_texture->m_layout, m_image, m_layout, 1,
                    &region);
  src_texture->ReturnToLayout(cmd, old_layout);
}

void VKTexture::Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                     std::size_t data_size, u32 layer)
{
  const u32 block = GetBlockSizeForFormat(GetFormat());
  // With blocks of 4 by 4 texels and 8 bytes, a stride of 24 bytes holds 3 blocks, which makes
  // `row_length` 24 / 8 * 4 = 12 texels.
  const u32 stride = GetStrideForFormat(GetFormat(), row_length);
  // The rows of a compressed format hold whole blocks.
  row_length = stride / GetTexelSizeForFormat(GetFormat()) * block;
  // A shift can reach 0 on the shorter side: at level 5, 256 by 16 gives 8 by 0, which becomes 8
  // by 1.
  width = std::max(1u, std::min({width, m_config.width >> level, row_length}));
  height = std::max(1u, std::min(height, m_config.height >> level));

  const std::size_t size = std::size_t(stride) * Common::DivideRoundingUp(height, block);
  // Staging may submit the current commands, so the choice of a command buffer must come after it.
  // Input beyond `size` is cut off.
  const std::optional<StagedTexels> staged = StageTexels({data, std::min(data_size, size)}, size);
  if (!staged)
    return;

  const VkCommandBuffer cmd = ChooseCommandBufferForLoad();
  TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
  const VkBufferImageCopy region{
      .bufferOffset = staged->offset,
      .bufferRowLength = row_length,
      .imageSubresource = GetSubresource(level, layer),
      .imageExtent = {width, height, 1},
  };
  vkCmdCopyBufferToImage(cmd, staged->buffer, m_image, m_layout, 1, &region);
  // The last level of the last layer ends the upload, so it should be loaded last. Until then the
  // image stays in TRANSFER_DST.
  if (level + 1 == GetLevels() && layer + 1 == GetLayers())
    TransitionToLayout(cmd, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
}

// A texture last used by draws at counter 12 is loaded in the draw commands while the counter is
// still 12. At 13 those draws have been submitted, and the upload command buffer can't overtake
// them.
VkCommandBuffer VKTexture::ChooseCommandBufferForLoad() const
{
  // The upload command buffer spares the render pass, but it overtakes the draws recorded so far.
  if (m_draw_fence_counter == g_vk_cmd_manager->GetCurrentFenceCounter())
    return StateTracker::GetInstance()->LeaveRenderPass();
  return g_vk_cmd_manager->TakeUploadCommandBuffer();
}

void VKTexture::FinishRendering()
{
  if (m_layout == VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL)
    return;
  TransitionToLayout(StateTracker::GetInstance()->LeaveRenderPass(),
                     VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
}

void VKTexture::TransitionToLayout(VkCommandBuffer cmd, VkImageLayout new_layout) const
{
  // The use counts even if no barrier follows, because a later upload must not overtake it. The
  // upload command buffer doesn't count as draws.
  if (cmd == g_vk_cmd_manager->GetDrawCommandBuffer())
    MarkUsedByDraws();
  // Two copies into one image would race without a barrier between them.
  if (new_layout != m_layout || new_layout == VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL)
    RecordBarrier(cmd, new_layout, GetAccess(new_layout));
}

void VKTexture::TransitionToLayout(VkCommandBuffer cmd, ComputeImageLayout new_layout) const
{
  ASSERT(LogType::Video, new_layout != ComputeImageLayout::Undefined);
  MarkUsedByDraws();
  // Reads after reads need no barrier. A repeated write does, as it must come after the previous
  // one.
  if (new_layout == ComputeImageLayout::ReadOnly && m_compute_layout == new_layout)
    return;
  // A storage image has no other layout, even for reading.
  RecordBarrier(cmd, VK_IMAGE_LAYOUT_GENERAL, GetAccess(new_layout));
  // RecordBarrier resets this member, so it is set afterwards.
  m_compute_layout = new_layout;
}

void VKTexture::ReturnToLayout(VkCommandBuffer cmd, VkImageLayout old_layout) const
{
  // Nothing leads back to the layout of a new image.
  if (old_layout != VK_IMAGE_LAYOUT_UNDEFINED && old_layout != m_layout)
    TransitionToLayout(cmd, old_layout);
}

void VKTexture::PrepareForRenderPass(VkCommandBuffer cmd) const
{
  ASSERT(LogType::Video, m_layout == VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL ||
                             m_layout == VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL);
  // The barrier of a transition already covers the first pass after it. Later passes in the same
  // layout need one of their own, so that their attachment accesses follow the earlier writes.
  if (m_rendered_since_transition)
    RecordBarrier(cmd, m_layout, GetAccess(m_layout));
  m_rendered_since_transition = true;
}

void VKTexture::RecordBarrier(VkCommandBuffer cmd, VkImageLayout new_layout, Access after) const
{
  // GENERAL doesn't tell a read from a write, so the compute layout, if one is set, says what came
  // before.
  Access before = m_compute_layout == ComputeImageLayout::Undefined ? GetAccess(m_layout)
                                                                    : GetAccess(m_compute_layout);
  // Before presentation, everything recorded earlier is waited for, whatever stages the old layout
  // suggests.
  if (new_layout == VK_IMAGE_LAYOUT_PRESENT_SRC_KHR)
    before.stages = VK_PIPELINE_STAGE_ALL_COMMANDS_BIT;
  ImageMemoryBarrier(cmd, m_image, GetFormat(), m_layout, before, new_layout, after);

  // The comparison needs the old layout, so the members change only after it.
  if (StateTracker* const tracker = StateTracker::GetInstance(); tracker && new_layout != m_layout)
    tracker->OnLayoutChanged(this);
  m_layout = new_layout;
  m_compute_layout = ComputeImageLayout::Undefined;
  m_rendered_since_transition = false;
}

// Corrects the record alone, without a barrier: the image must get into this layout by other
// means.
void VKTexture::OverrideImageLayout(VkImageLayout layout)
{
  m_layout = layout;
}

void VKTexture::MarkUsedByDraws() const
{
  m_draw_fence_counter = g_vk_cmd_manager->GetCurrentFenceCounter();
}
}  // namespace Vulkan
