#pragma once

#include "Common/Math/Rectangle.h"
#include "VideoBackends/Vulkan/Resources/VKBuffer.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace Vulkan
{
/// How a compute shader uses a storage image.
enum class ComputeImageLayout : u32
{
  Undefined = 0,
  ReadOnly = 1,
  WriteOnly = 2,
  ReadWrite = 3,
};

VkFormat GetVkFormatForHostTextureFormat(AbstractTextureFormat format);
/// What views and copies reach of a format: colour or depth.
VkImageAspectFlags GetViewAspect(AbstractTextureFormat format);

/// What the backend does with an image while it is in this layout.
Access GetAccess(VkImageLayout layout);
Access GetAccess(ComputeImageLayout layout);

/// Over all levels, layers and aspects.
void ImageMemoryBarrier(VkCommandBuffer cmd, VkImage image, AbstractTextureFormat format,
                        VkImageLayout old_layout, Access before, VkImageLayout new_layout,
                        Access after);

constexpr VkOffset3D CornerOf(const Common::Rectangle<int>& rect)
{
  return {rect.left, rect.top, 0};
}
constexpr VkExtent3D ExtentOf(const Common::Rectangle<int>& rect)
{
  return {u32(rect.GetWidth()), u32(rect.GetHeight()), 1};
}
}  // namespace Vulkan
