/*
 * Keeps a set of presentable images for an X11 window and rebuilds it when the window, its size or
 * vsync changes. Create does the first build on a surface the caller made; later changes go
 * through Rebuild, which makes a surface if there is none, then the swap chain, then a texture and
 * framebuffer for each image. Images are dropped before their swap chain is replaced. Between
 * rebuilds, a frame acquires an image, draws to it and releases its index for presenting.
 */
#include "VideoBackends/Vulkan/VKSwapChain.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Core/Config/MainSettings.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Device/Enumerate.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
namespace
{
VkExtent2D GetWantedExtent()
{
  // Without a presenter the configured window size has to do.
  const int width =
      g_presenter ? g_presenter->GetSurfaceWidth() : MainSettings::RenderWindowWidth.Get();
  const int height =
      g_presenter ? g_presenter->GetSurfaceHeight() : MainSettings::RenderWindowHeight.Get();
  // Vulkan takes no extent of zero, and a negative size would wrap to a huge one: 0 by 480 becomes
  // 1 by 480.
  return {u32(std::max(width, 1)), u32(std::max(height, 1))};
}

std::unique_ptr<LostWindowGuard> GuardWindow(const WindowSystemInfo& window)
{
  return std::make_unique<LostWindowGuard>(static_cast<Display*>(window.display_connection),
                                           reinterpret_cast<Window>(window.render_surface));
}
}  // namespace

OwnedSurface VKSwapChain::CreateVulkanSurface(VkInstance instance, const WindowSystemInfo& window)
{
  OwnedSurface surface;
  // A toolkit on another window system has no display to give, and Vulkan doesn't look.
  if (window.type != WindowSystemType::X11 || !window.display_connection)
    return surface;

  const VkXlibSurfaceCreateInfoKHR info{
      .sType = VK_STRUCTURE_TYPE_XLIB_SURFACE_CREATE_INFO_KHR,
      .dpy = static_cast<Display*>(window.display_connection),
      .window = reinterpret_cast<Window>(window.render_surface),
  };
  // The result can be ignored here, since callers test the surface itself.
  Succeeded(surface.Create(vkCreateXlibSurfaceKHR, instance, &info),
            "vkCreateXlibSurfaceKHR failed: ");
  return surface;
}

std::unique_ptr<VKSwapChain> VKSwapChain::Create(const WindowSystemInfo& window,
                                                 OwnedSurface surface, bool vsync)
{
  auto swap_chain = std::make_unique<VKSwapChain>(window, std::move(surface), vsync);
  // Whether the present queue can serve the surface is not asked on this path, so the caller must
  // pass one that it can.
  if (!swap_chain->CreateSwapChain() || !swap_chain->SetupSwapChainImages())
    return nullptr;
  return swap_chain;
}

VKSwapChain::VKSwapChain(const WindowSystemInfo& window, OwnedSurface surface, bool vsync)
    : m_window(window),
      m_window_guard(GuardWindow(window)),
      m_surface(std::move(surface)),
      m_vsync_enabled(vsync)
{
}

// Defined here because the header only declares VKTexture and VKFramebuffer, which must be
// complete to be deleted. Members go in reverse order of declaration: images, swap chain, surface
// and last the window guard. That is the order Vulkan demands, children before parents.
VKSwapChain::~VKSwapChain() = default;

bool VKSwapChain::SelectFormatAndPresentMode()
{
  const VkPhysicalDevice gpu = g_vk_context->PhysicalDevice();
  const VkSurfaceKHR surface = m_surface;
  const auto formats = Enumerate<VkSurfaceFormatKHR>(
      "vkGetPhysicalDeviceSurfaceFormatsKHR failed: ", vkGetPhysicalDeviceSurfaceFormatsKHR, gpu,
      surface);
  const auto modes =
      Enumerate<VkPresentModeKHR>("vkGetPhysicalDeviceSurfacePresentModesKHR failed: ",
                                  vkGetPhysicalDeviceSurfacePresentModesKHR, gpu, surface);
  if (!formats || !modes)
    return false;
  if (formats->empty() || modes->empty())
  {
    LogError(LogType::Video, "Vulkan: The surface offers no format or no present mode.");
    return false;
  }

  const auto format = SelectSurfaceFormat(*formats, g_video_settings.hdr_output);
  if (!format)
    return Fail("Failed to find a suitable format for swap chain buffers.");
  m_surface_format = format->surface;
  m_texture_format = format->texture;
  // Chosen anew for each swap chain, which is how a changed vsync setting takes effect.
  m_present_mode = SelectPresentMode(*modes, m_vsync_enabled);
  return true;
}

bool VKSwapChain::CreateSwapChain()
{
  // Once it has been offered as the old one it is retired, whether or not a new one comes of it.
  const OwnedSwapChain old_swap_chain = std::move(m_swap_chain);

  VkSurfaceCapabilitiesKHR offer;
  const VkResult result =
      vkGetPhysicalDeviceSurfaceCapabilitiesKHR(g_vk_context->PhysicalDevice(), m_surface, &offer);
  // Every frame tries again while the window is gone.
  if (result != VK_SUCCESS && m_failure_shown)
    return false;
  if (!Succeeded(result, "vkGetPhysicalDeviceSurfaceCapabilitiesKHR failed: ") ||
      !SelectFormatAndPresentMode())
    return false;
  if (!(offer.supportedUsageFlags & VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT))
  {
    LogError(LogType::Video, "Vulkan: Swap chain does not support usage as color attachment");
    return false;
  }

  const bool stereo = g_active_video_settings.stereo_mode == StereoMode::QuadBuffer;
  // Images used by two queue families are shared concurrently, which spares ownership transfers
  // between the queues. Families 0 and 2 give concurrent mode with a count of 2; if both are 0,
  // the mode is exclusive, the count is 0 and the list is ignored.
  const u32 families[] = {g_vk_context->GraphicsQueueFamily(), g_vk_context->PresentQueueFamily()};
  const bool shared = families[0] != families[1];
  const VkSwapchainCreateInfoKHR info{
      .sType = VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR,
      .surface = m_surface,
      .minImageCount = SelectImageCount(offer),
      .imageFormat = m_surface_format.format,
      .imageColorSpace = m_surface_format.colorSpace,
      .imageExtent = SelectExtent(offer, GetWantedExtent()),
      .imageArrayLayers = std::min(stereo ? 2u : 1u, offer.maxImageArrayLayers),
      .imageUsage = VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT,
      .imageSharingMode = shared ? VK_SHARING_MODE_CONCURRENT : VK_SHARING_MODE_EXCLUSIVE,
      .queueFamilyIndexCount = shared ? 2u : 0u,
      .pQueueFamilyIndices = families,
      .preTransform = offer.supportedTransforms & VK_SURFACE_TRANSFORM_IDENTITY_BIT_KHR
                          ? VK_SURFACE_TRANSFORM_IDENTITY_BIT_KHR
                          : offer.currentTransform,
      .compositeAlpha = SelectCompositeAlpha(offer),
      .presentMode = m_present_mode,
      .clipped = VK_TRUE,
      .oldSwapchain = old_swap_chain,
  };
  if (!vkCreateSwapchainKHR ||
      !Succeeded(m_swap_chain.Create(vkCreateSwapchainKHR, g_vk_context->Device(), &info),
                 "vkCreateSwapchainKHR failed: "))
    return false;

  // Taken from the create info, as the surface's limits may have led to another extent or fewer
  // layers than wanted. A failed attempt leaves the former values in place.
  m_width = info.imageExtent.width;
  m_height = info.imageExtent.height;
  m_layers = info.imageArrayLayers;
  return true;
}

bool VKSwapChain::SetupSwapChainImages()
{
  ASSERT(LogType::Video, m_swap_chain_images.empty());
  // The driver may create more images than the minimum that was asked for, so their number has to
  // be queried.
  const auto images =
      Enumerate<VkImage>("vkGetSwapchainImagesKHR failed: ", vkGetSwapchainImagesKHR,
                         g_vk_context->Device(), GetHandle());
  if (!images)
    return false;

  // Asking for both render passes now makes a failure show up during setup rather than in the
  // middle of a frame.
  for (const VkAttachmentLoadOp load_op : {VK_ATTACHMENT_LOAD_OP_LOAD, VK_ATTACHMENT_LOAD_OP_CLEAR})
  {
    if (!g_vk_object_cache->GetRenderPass(
            {m_surface_format.format, VK_FORMAT_UNDEFINED, 1, load_op, 0}))
      return Fail("Failed to get swap chain render passes.");
  }

  const TextureConfig config{.width = m_width,
                             .height = m_height,
                             .layers = m_layers,
                             .format = m_texture_format,
                             .flags = AbstractTextureFlag_RenderTarget};
  const VkImageViewType view = m_layers == 1 ? VK_IMAGE_VIEW_TYPE_2D : VK_IMAGE_VIEW_TYPE_2D_ARRAY;
  // The images belong to the swap chain, so the textures merely adopt them. If one fails, those
  // before it stay in the list: Rebuild clears them, and Create drops the whole object.
  for (const VkImage image : *images)
  {
    auto texture = VKTexture::CreateAdopted(config, image, view, VK_IMAGE_LAYOUT_UNDEFINED);
    auto framebuffer = texture ? VKFramebuffer::Create(texture.get(), nullptr, {}) : nullptr;
    if (!framebuffer)
      return false;
    m_swap_chain_images.push_back({std::move(texture), std::move(framebuffer)});
  }
  return true;
}

void VKSwapChain::DestroySwapChainImages()
{
  m_swap_chain_images.clear();
  // The index would otherwise seem to point into a list that is now empty.
  m_current_image_valid = false;
}

VkResult VKSwapChain::AcquireNextImage()
{
  // Waits without a time limit, until the presentation engine gives an image or an error.
  const VkResult result = vkAcquireNextImageKHR(g_vk_context->Device(), m_swap_chain, UINT64_MAX,
                                                g_vk_cmd_manager->GetAcquireSemaphore(),
                                                VK_NULL_HANDLE, &m_current_image);
  // A suboptimal swap chain still hands over an image and signals the semaphore, so it counts as
  // success here. An out-of-date one gives no image, but is an ordinary result of a window change
  // and goes unreported; the caller learns of both from the returned result.
  m_current_image_valid = result == VK_SUCCESS || result == VK_SUBOPTIMAL_KHR;
  if (m_current_image_valid)
    g_vk_cmd_manager->MarkAcquireSemaphoreUsed();
  else if (result != VK_ERROR_OUT_OF_DATE_KHR)
    Succeeded(result, "vkAcquireNextImageKHR failed: ");
  return result;
}

u32 VKSwapChain::ReleaseCurrentImage()
{
  // Only the flag is cleared. The index stays as it was, so it can be returned afterwards.
  m_current_image_valid = false;
  return m_current_image;
}

bool VKSwapChain::CreatePresentableSurface()
{
  OwnedSurface surface = CreateVulkanSurface(g_vk_context->Instance(), m_window);
  // Support for presenting depends on the queue family and the surface together, so a new surface
  // has to be asked about again. It replaces m_surface only once it has passed.
  VkBool32 presents = VK_TRUE;
  if (!surface || !Succeeded(vkGetPhysicalDeviceSurfaceSupportKHR(
                                 g_vk_context->PhysicalDevice(), g_vk_context->PresentQueueFamily(),
                                 surface, &presents),
                             "vkGetPhysicalDeviceSurfaceSupportKHR failed: "))
    return false;
  if (!presents)
    return Fail("Recreated surface does not support presenting.");
  m_surface = std::move(surface);
  return true;
}

bool VKSwapChain::RecreateSurface(void* window_handle)
{
  // Images, swap chain and surface go in this order because each depends on the next. The empty
  // m_surface then makes Rebuild create one for the new window handle.
  DestroySwapChainImages();
  m_swap_chain.Reset();
  m_surface.Reset();
  m_window.render_surface = window_handle;
  m_window_guard = GuardWindow(m_window);
  return Rebuild("Failed to recreate Vulkan surface. Cannot continue.");
}

bool VKSwapChain::RecreateSwapChain()
{
  DestroySwapChainImages();
  // With the handle gone, CreateSwapChain has no old swap chain to offer and the new one starts
  // afresh.
  m_swap_chain.Reset();
  return ResizeSwapChain();
}

bool VKSwapChain::ResizeSwapChain()
{
  DestroySwapChainImages();
  return Rebuild("Failed to re-configure swap chain images, this is fatal (for now)");
}

bool VKSwapChain::SetVSync(bool vsync)
{
  // Going from true to false stores false and gets true back; the two differ, so the swap chain is
  // recreated. An unchanged value returns true and leaves the images alone. The new value is kept
  // even if the rebuild fails, and applies to the next one.
  return std::exchange(m_vsync_enabled, vsync) == vsync || RecreateSwapChain();
}

bool VKSwapChain::Rebuild(std::string_view failure)
{
  // Each step needs the one before it, and the first failure skips the rest. The semaphores come
  // last because they depend on the number of images.
  if ((m_surface || CreatePresentableSurface()) && CreateSwapChain() && SetupSwapChainImages() &&
      g_vk_cmd_manager->GrowPresentSemaphores(GetImageCount()))
  {
    // Ends the run of failures, so that the next one is shown again.
    m_failure_shown = false;
    return true;
  }
  // Drops a partly filled list, so the image count is 0 after a failure. A surface that was made
  // is kept for the next attempt.
  DestroySwapChainImages();
  return Fail(failure);
}

bool VKSwapChain::Fail(std::string_view alert)
{
  // If a step inside Rebuild has already shown its own, more specific warning, the general one
  // that follows is swallowed here.
  if (!std::exchange(m_failure_shown, true))
    Common::ShowWarning(LogType::Video, "{}", Common::TranslateString(alert));
  return false;
}
}  // namespace Vulkan
