#pragma once

#include <optional>
#include <span>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"
#include "VideoCommon/Gfx/TextureConfig.h"

// What a swap chain takes of all that its surface offers. The lists are never empty.
namespace Vulkan
{
struct SwapChainFormat
{
  VkSurfaceFormatKHR surface;
  AbstractTextureFormat texture;
};

/// Never an sRGB format: the presenter's colours are encoded already.
std::optional<SwapChainFormat> SelectSurfaceFormat(std::span<const VkSurfaceFormatKHR> offered,
                                                   bool hdr);
VkPresentModeKHR SelectPresentMode(std::span<const VkPresentModeKHR> offered, bool vsync);
/// Opaque where the surface offers that. One with an alpha channel need not.
VkCompositeAlphaFlagBitsKHR SelectCompositeAlpha(const VkSurfaceCapabilitiesKHR& capabilities);
u32 SelectImageCount(const VkSurfaceCapabilitiesKHR& capabilities);
/// `wanted` counts only where the surface has no size of its own.
VkExtent2D SelectExtent(const VkSurfaceCapabilitiesKHR& capabilities, VkExtent2D wanted);
}  // namespace Vulkan
