/*
 * Chooses the settings of a swap chain from what the surface reports. Each function works from its
 * arguments alone, keeps no state and calls no Vulkan function, so they do not depend on each
 * other's order. The choice of format can come back empty; the others always give a value.
 */
#include "VideoBackends/Vulkan/SwapChainChoices.h"

#include <algorithm>

namespace Vulkan
{
namespace
{
constexpr VkColorSpaceKHR SDR = VK_COLOR_SPACE_SRGB_NONLINEAR_KHR;
constexpr VkColorSpaceKHR HDR = VK_COLOR_SPACE_EXTENDED_SRGB_LINEAR_EXT;

constexpr SwapChainFormat RGBA8{{VK_FORMAT_R8G8B8A8_UNORM, SDR}, AbstractTextureFormat::RGBA8};
/// The best first.
constexpr SwapChainFormat CANDIDATES[] = {
    {{VK_FORMAT_R16G16B16A16_SFLOAT, HDR}, AbstractTextureFormat::RGBA16F},
    {{VK_FORMAT_A2B10G10R10_UNORM_PACK32, SDR}, AbstractTextureFormat::RGB10_A2},
    RGBA8,
    {{VK_FORMAT_B8G8R8A8_UNORM, SDR}, AbstractTextureFormat::BGRA8},
};

// Lets an offered sRGB format stand for its UNORM twin. A surface with B8G8R8A8_SRGB alone thus
// matches the BGRA8 candidate, and the caller gets the UNORM format.
VkFormat GetLinearFormat(VkFormat format)
{
  switch (format)
  {
    case VK_FORMAT_R8G8B8A8_SRGB:
      return VK_FORMAT_R8G8B8A8_UNORM;
    case VK_FORMAT_B8G8R8A8_SRGB:
      return VK_FORMAT_B8G8R8A8_UNORM;
    default:
      return format;
  }
}
}  // namespace

std::optional<SwapChainFormat> SelectSurfaceFormat(std::span<const VkSurfaceFormatKHR> offered,
                                                   bool hdr)
{
  // That is how a surface says that it takes any.
  if (offered.front().format == VK_FORMAT_UNDEFINED)
    return RGBA8;

  for (const SwapChainFormat& candidate : CANDIDATES)
  {
    const auto [format, color_space] = candidate.surface;
    const auto fits = [&](const VkSurfaceFormatKHR& offer)
    { return GetLinearFormat(offer.format) == format && offer.colorSpace == color_space; };
    // The order of the candidates decides, not that of the offers. The HDR one is passed over
    // unless asked for, even if nothing else matches.
    if ((hdr || color_space != HDR) && std::ranges::any_of(offered, fits))
      return candidate;
  }
  return std::nullopt;
}

VkPresentModeKHR SelectPresentMode(std::span<const VkPresentModeKHR> offered, bool vsync)
{
  for (const VkPresentModeKHR mode :
       {VK_PRESENT_MODE_FIFO_KHR, VK_PRESENT_MODE_IMMEDIATE_KHR, VK_PRESENT_MODE_MAILBOX_KHR})
  {
    // Without vsync FIFO is skipped, so an offer of FIFO and MAILBOX gives MAILBOX. FIFO alone
    // then comes back through the last line.
    if ((vsync || mode != VK_PRESENT_MODE_FIFO_KHR) && std::ranges::count(offered, mode) != 0)
      return mode;
  }
  return offered.front();
}

VkCompositeAlphaFlagBitsKHR SelectCompositeAlpha(const VkSurfaceCapabilitiesKHR& capabilities)
{
  // The lowest bit is the opaque one, and the lowest that is set is always a valid choice.
  const VkCompositeAlphaFlagsKHR offered = capabilities.supportedCompositeAlpha;
  // Keeps the lowest set bit: 12 gives 4.
  return VkCompositeAlphaFlagBitsKHR(offered & -offered);
}

u32 SelectImageCount(const VkSurfaceCapabilitiesKHR& capabilities)
{
  const u32 wanted = capabilities.minImageCount + 1;
  // A maximum of 0 means no limit: a minimum of 2 gives 3 images with a maximum of 0, but 2 with a
  // maximum of 2.
  return capabilities.maxImageCount == 0 ? wanted : std::min(wanted, capabilities.maxImageCount);
}

VkExtent2D SelectExtent(const VkSurfaceCapabilitiesKHR& capabilities, VkExtent2D wanted)
{
  const VkExtent2D least = capabilities.minImageExtent, most = capabilities.maxImageExtent;
  const VkExtent2D size =
      capabilities.currentExtent.width == UINT32_MAX ? wanted : capabilities.currentExtent;
  // The upper limit is applied last and so wins: a maximum width of 0 gives 0, whatever was
  // wanted.
  return {std::min(std::max(size.width, least.width), most.width),
          std::min(std::max(size.height, least.height), most.height)};
}
}  // namespace Vulkan
