/*
 * Maps the renderer's texture formats and image layouts to Vulkan's terms, and records the
 * barriers that move an image between layouts. `GetAccess` pairs a layout with the memory accesses
 * and pipeline stages that use it, and such pairs form the two sides of `ImageMemoryBarrier`. A
 * barrier covers every mip level and array layer, so the whole image changes layout together.
 */
#include "VideoBackends/Vulkan/Resources/ImageAccess.h"

#include "Common/Alert.h"
#include "Common/EnumMap.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace Vulkan
{
VkFormat GetVkFormatForHostTextureFormat(AbstractTextureFormat format)
{
  // Indexed by the enumeration's value, so the entries must keep its order and a new format needs
  // its entry at the matching place.
  static constexpr Common::EnumMap<VkFormat, AbstractTextureFormat::Undefined> formats{
      VK_FORMAT_R8G8B8A8_UNORM,            // RGBA8
      VK_FORMAT_B8G8R8A8_UNORM,            // BGRA8
      VK_FORMAT_A2B10G10R10_UNORM_PACK32,  // RGB10_A2
      VK_FORMAT_R16G16B16A16_SFLOAT,       // RGBA16F
      VK_FORMAT_BC1_RGBA_UNORM_BLOCK,      // DXT1
      VK_FORMAT_BC2_UNORM_BLOCK,           // DXT3
      VK_FORMAT_BC3_UNORM_BLOCK,           // DXT5
      VK_FORMAT_BC7_UNORM_BLOCK,           // BPTC
      VK_FORMAT_R16_UNORM,                 // R16
      VK_FORMAT_D16_UNORM,                 // D16
      VK_FORMAT_D24_UNORM_S8_UINT,         // D24_S8
      VK_FORMAT_R32_SFLOAT,                // R32F
      VK_FORMAT_D32_SFLOAT,                // D32F
      VK_FORMAT_D32_SFLOAT_S8_UINT,        // D32F_S8
      VK_FORMAT_UNDEFINED,                 // Undefined
  };
  // Keeps the index inside the table. `Undefined` itself maps to VK_FORMAT_UNDEFINED without a
  // warning, and only values beyond it fall back to RGBA8.
  if (format <= AbstractTextureFormat::Undefined)
    return formats[format];
  Common::ShowWarning(LogType::Video, "Unhandled texture format.");
  return VK_FORMAT_R8G8B8A8_UNORM;
}

VkImageAspectFlags GetViewAspect(AbstractTextureFormat format)
{
  // Depth alone even for formats with stencil, because a view that shaders sample may name only
  // one of the two aspects.
  return AbstractTexture::IsDepthFormat(format) ? VK_IMAGE_ASPECT_DEPTH_BIT
                                                : VK_IMAGE_ASPECT_COLOR_BIT;
}

Access GetAccess(VkImageLayout layout)
{
  switch (layout)
  {
    case VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL:
      return {VK_ACCESS_COLOR_ATTACHMENT_READ_BIT | VK_ACCESS_COLOR_ATTACHMENT_WRITE_BIT,
              VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT};
    case VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL:
      // The depth test may run before or after the fragment shader, so both stages are named.
      return {
          VK_ACCESS_DEPTH_STENCIL_ATTACHMENT_READ_BIT |
              VK_ACCESS_DEPTH_STENCIL_ATTACHMENT_WRITE_BIT,
          VK_PIPELINE_STAGE_EARLY_FRAGMENT_TESTS_BIT | VK_PIPELINE_STAGE_LATE_FRAGMENT_TESTS_BIT};
    case VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL:
      return {VK_ACCESS_SHADER_READ_BIT, VK_PIPELINE_STAGE_VERTEX_SHADER_BIT |
                                             VK_PIPELINE_STAGE_FRAGMENT_SHADER_BIT |
                                             VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT};
    case VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL:
      return TRANSFER_READ;
    case VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL:
      return TRANSFER_WRITE;
    case VK_IMAGE_LAYOUT_GENERAL:
      // The general layout is treated as a compute shader's storage image that is both read and
      // written.
      return GetAccess(ComputeImageLayout::ReadWrite);
    case VK_IMAGE_LAYOUT_PREINITIALIZED:
      // The CPU filled the image before its first use, so its writes are what a barrier has to
      // wait for.
      return {VK_ACCESS_HOST_WRITE_BIT, VK_PIPELINE_STAGE_HOST_BIT};
    default:
      // Covers layouts such as undefined or present. As the first half of a barrier this stage
      // waits for all earlier commands; as the second it holds up no later work.
      return {0, VK_PIPELINE_STAGE_BOTTOM_OF_PIPE_BIT};
  }
}

Access GetAccess(ComputeImageLayout layout)
{
  // In the order of `ComputeImageLayout`, from no access at index 0 to both bits for `ReadWrite`.
  static constexpr Common::EnumMap<VkAccessFlags, ComputeImageLayout::ReadWrite> masks{
      0, VK_ACCESS_SHADER_READ_BIT, VK_ACCESS_SHADER_WRITE_BIT,
      VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_SHADER_WRITE_BIT};
  return {masks[layout], VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT};
}

void ImageMemoryBarrier(VkCommandBuffer cmd, VkImage image, AbstractTextureFormat format,
                        VkImageLayout old_layout, Access before, VkImageLayout new_layout,
                        Access after)
{
  // Unlike a view, a barrier on a combined image has to name both aspects: D24_S8 gives depth and
  // stencil, D32F depth alone.
  VkImageAspectFlags aspects = GetViewAspect(format);
  if (AbstractTexture::IsStencilFormat(format))
    aspects |= VK_IMAGE_ASPECT_STENCIL_BIT;
  // `old_layout` must be the image's real layout, or undefined if its contents may be lost.
  // Ignoring the queue families means that ownership does not pass between queues.
  const VkImageMemoryBarrier barrier{
      .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER,
      .srcAccessMask = before.mask,
      .dstAccessMask = after.mask,
      .oldLayout = old_layout,
      .newLayout = new_layout,
      .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .image = image,
      .subresourceRange = {aspects, 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS},
  };
  vkCmdPipelineBarrier(cmd, before.stages, after.stages, 0, 0, nullptr, 0, nullptr, 1, &barrier);
}
}  // namespace Vulkan
