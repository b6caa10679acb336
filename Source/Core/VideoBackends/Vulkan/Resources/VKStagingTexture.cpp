/*
 * Moves texels between textures and a mapped buffer that the CPU reads and writes directly. Each
 * copy leaves the render pass, moves the texture into a transfer layout, records the copy, returns
 * the texture to its old layout and notes the fence counter of the command buffer. The copy is
 * only recorded at that point: Flush must run before the CPU reads the result. On drivers that are
 * slow at copying images to buffers, a readback may pass through a linear image first.
 */
#include "VideoBackends/Vulkan/Resources/VKStagingTexture.h"

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKGfx.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace Vulkan
{
std::unique_ptr<VKStagingTexture> VKStagingTexture::Create(StagingTextureType type,
                                                           const TextureConfig& config)
{
  VkBufferUsageFlags usage = 0;
  if (type != StagingTextureType::Upload)
    usage |= VK_BUFFER_USAGE_TRANSFER_DST_BIT;
  if (type != StagingTextureType::Readback)
    usage |= VK_BUFFER_USAGE_TRANSFER_SRC_BIT;
  // ReadWrite counts as a readback here, because the CPU reads it too and wants cached memory.
  auto buffer = StagingBuffer::Create(
      type == StagingTextureType::Upload ? StagingBufferType::Upload : StagingBufferType::Readback,
      config.GetStride() * config.height, usage);
  if (!buffer)
    return nullptr;

  auto texture = std::make_unique<VKStagingTexture>(type, config, std::move(buffer));
  // The linear image is optional. If it can't be made, its handle stays null and copies go
  // straight to the buffer.
  if (DriverBugTable::HasBug(DriverBugTable::Bug::SlowImageToBufferCopy) &&
      type == StagingTextureType::Readback && !config.IsMultisampled())
    texture->CreateLinearImage();
  return texture;
}

VKStagingTexture::VKStagingTexture(StagingTextureType type, const TextureConfig& config,
                                   std::unique_ptr<StagingBuffer> buffer)
    : AbstractStagingTexture(type, config), m_staging_buffer(std::move(buffer))
{
  // The buffer stays mapped for its whole life, which is why Map and Unmap have nothing to do.
  m_mapped_pointer = m_staging_buffer->GetHostPointer();
  m_mapped_stride = config.GetStride();
}

VKStagingTexture::~VKStagingTexture()
{
  if (m_linear_image)
    g_vk_cmd_manager->DeferImageDestruction(m_linear_image, m_linear_image_allocation);
}

void VKStagingTexture::CreateLinearImage()
{
  const VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .imageType = VK_IMAGE_TYPE_2D,
      .format = GetVkFormatForHostTextureFormat(m_config.format),
      .extent = {m_config.width, m_config.height, 1},
      .mipLevels = 1,
      .arrayLayers = 1,
      .samples = VK_SAMPLE_COUNT_1_BIT,
      .tiling = VK_IMAGE_TILING_LINEAR,
      .usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT,
      .initialLayout = VK_IMAGE_LAYOUT_UNDEFINED,
  };
  // Vulkan promises linear tiling for few combinations of format and usage, so the driver is asked
  // before the image is made.
  VkImageFormatProperties properties;
  if (!Succeeded(vkGetPhysicalDeviceImageFormatProperties(g_vk_context->PhysicalDevice(),
                                                          info.format, info.imageType, info.tiling,
                                                          info.usage, 0, &properties),
                 "Linear images are not supported for the staging texture: "))
    return;

  const VmaAllocationCreateInfo memory{
      .flags = VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT,
      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_DEVICE,
  };
  Succeeded(vmaCreateImage(g_vk_context->Allocator(), &info, &memory, &m_linear_image,
                           &m_linear_image_allocation, nullptr),
            "vmaCreateImage failed: ");
}

VkBufferImageCopy VKStagingTexture::RegionOf(const Common::Rectangle<int>& own_rect,
                                             const VKTexture& texture,
                                             const Common::Rectangle<int>& texture_rect, u32 layer,
                                             u32 level) const
{
  // The buffer offset is in bytes, the row length in texels. With 4 bytes per texel and a stride
  // of 256, a rectangle at left 8 and top 2 starts at 8 * 4 + 2 * 256 = 544. Rows keep the full
  // width of the staging texture, so a narrow rectangle leaves the texels beside it alone.
  return {
      .bufferOffset = own_rect.left * m_bytes_per_texel + own_rect.top * m_mapped_stride,
      .bufferRowLength = m_config.width,
      .imageSubresource = texture.GetSubresource(level, layer),
      .imageOffset = CornerOf(texture_rect),
      .imageExtent = ExtentOf(texture_rect),
  };
}

void VKStagingTexture::CopyFromTexture(const AbstractTexture* src,
                                       const Common::Rectangle<int>& src_rect, u32 src_layer,
                                       u32 src_level, const Common::Rectangle<int>& dst_rect)
{
  const auto* const src_tex = static_cast<const VKTexture*>(src);
  // A buffer copy can't scale, so both rectangles must have one size. Right and bottom are
  // exclusive: in a texture 64 wide, right may be 64. A failed check records nothing and leaves
  // Flush with no new work.
  if (!VERIFY(LogType::Video,
              m_type == StagingTextureType::Readback || m_type == StagingTextureType::ReadWrite) ||
      !VERIFY(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                                  src_rect.GetHeight() == dst_rect.GetHeight()) ||
      !VERIFY(LogType::Video,
              src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= src_tex->GetWidth() &&
                  src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= src_tex->GetHeight()) ||
      !VERIFY(LogType::Video,
              dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= m_config.width &&
                  dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= m_config.height))
    return;

  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  // This must be read before the transition, which overwrites it.
  const VkImageLayout old_layout = src_tex->GetLayout();
  src_tex->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);

  VkBufferImageCopy region = RegionOf(dst_rect, *src_tex, src_rect, src_layer, src_level);
  VkImage image = src_tex->GetImage();
  // A blit converts between formats, where a readback wants the bytes as they are.
  if (m_linear_image && src_tex->GetFormat() == m_config.format)
  {
    region = CopyFromTextureToLinearImage(cmd, *src_tex, region);
    image = m_linear_image;
  }
  // Two barriers enclose the copy: this one puts it after earlier writes to the buffer, and
  // FlushGPUCache makes its result available to the CPU.
  m_staging_buffer->PrepareForGPUWrite(cmd);
  vkCmdCopyImageToBuffer(cmd, image, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL,
                         m_staging_buffer->GetBuffer(), 1, &region);
  m_staging_buffer->FlushGPUCache(cmd);

  src_tex->ReturnToLayout(cmd, old_layout);
  NoteCopy();
}

VkBufferImageCopy VKStagingTexture::CopyFromTextureToLinearImage(VkCommandBuffer cmd,
                                                                 const VKTexture& src,
                                                                 VkBufferImageCopy region) const
{
  // A blit takes two corners instead of a size: 32 by 32 texels at (16, 8) run to (48, 40) and
  // land at (0, 0) to (32, 32).
  const auto [x, y, z] = region.imageOffset;
  const int width = int(region.imageExtent.width), height = int(region.imageExtent.height);
  const VkImageBlit blit{
      .srcSubresource = region.imageSubresource,
      .srcOffsets = {{x, y, 0}, {x + width, y + height, 1}},
      .dstSubresource = src.GetSubresource(0, 0),
      .dstOffsets = {{0, 0, 0}, {width, height, 1}},
  };
  // UNDEFINED drops the old texels, which the blit replaces. TRANSFER_READ still makes it wait
  // until the previous copy has read them.
  ImageMemoryBarrier(cmd, m_linear_image, m_config.format, VK_IMAGE_LAYOUT_UNDEFINED, TRANSFER_READ,
                     VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, TRANSFER_WRITE);
  vkCmdBlitImage(cmd, src.GetImage(), VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL, m_linear_image,
                 VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, 1, &blit, VK_FILTER_NEAREST);
  ImageMemoryBarrier(cmd, m_linear_image, m_config.format, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL,
                     TRANSFER_WRITE, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL, TRANSFER_READ);

  // Only the image side moves. The buffer offset and row length still describe the staging
  // texture.
  region.imageSubresource = blit.dstSubresource;
  region.imageOffset = {};
  return region;
}

void VKStagingTexture::CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                                     const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                     u32 dst_level)
{
  const auto* const dst_tex = static_cast<const VKTexture*>(dst);
  if (!VERIFY(LogType::Video,
              m_type == StagingTextureType::Upload || m_type == StagingTextureType::ReadWrite) ||
      !VERIFY(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                                  src_rect.GetHeight() == dst_rect.GetHeight()) ||
      !VERIFY(LogType::Video,
              src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= m_config.width &&
                  src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= m_config.height) ||
      !VERIFY(LogType::Video,
              dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= dst_tex->GetWidth() &&
                  dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= dst_tex->GetHeight()))
    return;

  // The CPU writes through the mapped pointer, so which bytes changed isn't known and the whole
  // buffer is flushed.
  m_staging_buffer->FlushCPUCache();
  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  // A ReadWrite buffer can hold the result of an earlier GPU copy, which must finish before this
  // one reads it.
  if (m_type == StagingTextureType::ReadWrite)
    m_staging_buffer->BufferMemoryBarrier(cmd, TRANSFER_WRITE, TRANSFER_READ);

  const VkImageLayout old_layout = dst_tex->GetLayout();
  dst_tex->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
  const VkBufferImageCopy region = RegionOf(src_rect, *dst_tex, dst_rect, dst_layer, dst_level);
  vkCmdCopyBufferToImage(cmd, m_staging_buffer->GetBuffer(), dst_tex->GetImage(),
                         VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, 1, &region);
  dst_tex->ReturnToLayout(cmd, old_layout);
  NoteCopy();
}

void VKStagingTexture::NoteCopy()
{
  m_flush_pending = true;
  m_flush_fence_counter = g_vk_cmd_manager->GetCurrentFenceCounter();
}

void VKStagingTexture::Flush()
{
  if (!m_flush_pending)
    return;

  // Equal counters mean that the copy sits in a command buffer that isn't submitted yet, so
  // waiting alone would never end. A copy noted at 7 while the counter is at 9 has been submitted,
  // and only needs the wait.
  if (m_flush_fence_counter == g_vk_cmd_manager->GetCurrentFenceCounter())
    VKGfx::ExecuteCommandBuffer(false, true);
  else
    g_vk_cmd_manager->WaitForFenceCounter(m_flush_fence_counter);
  // The invalidation must follow the wait, or the CPU could cache old bytes again.
  if (m_type != StagingTextureType::Upload)
    m_staging_buffer->InvalidateCPUCache();
  m_flush_pending = false;
}
}  // namespace Vulkan
