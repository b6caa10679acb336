#pragma once

#include <memory>
#include <vector>

#include "Common/GL/GLInterface/LostWindowGuard.h"
#include "Common/WindowSystemInfo.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"
#include "VideoBackends/Vulkan/SwapChainChoices.h"

namespace Vulkan
{
class VKFramebuffer;
class VKTexture;

/// A window's surface and the images that are presented on it. Video thread only.
class VKSwapChain
{
public:
  /// Null for a window system other than X11.
  static OwnedSurface CreateVulkanSurface(VkInstance instance, const WindowSystemInfo& window);
  static std::unique_ptr<VKSwapChain> Create(const WindowSystemInfo& window, OwnedSurface surface,
                                             bool vsync);
  VKSwapChain(const WindowSystemInfo& window, OwnedSurface surface, bool vsync);
  ~VKSwapChain();

  VkSwapchainKHR GetHandle() const { return m_swap_chain; }
  u32 GetWidth() const { return m_width; }
  u32 GetHeight() const { return m_height; }
  AbstractTextureFormat GetTextureFormat() const { return m_texture_format; }
  /// 0 after a rebuild has failed.
  u32 GetImageCount() const { return u32(m_swap_chain_images.size()); }

  VkResult AcquireNextImage();
  /// From an acquire until `ReleaseCurrentImage` or a rebuild. The next three need it.
  bool IsCurrentImageValid() const { return m_current_image_valid; }
  VKTexture& GetCurrentTexture() const { return *m_swap_chain_images[m_current_image].texture; }
  VKFramebuffer& GetCurrentFramebuffer() const
  {
    return *m_swap_chain_images[m_current_image].framebuffer;
  }
  /// Returns the index to present.
  u32 ReleaseCurrentImage();

  // The rebuilds, for which the GPU must be idle. Of failures in a row only the first is told.
  bool RecreateSurface(void* window_handle);
  bool RecreateSwapChain();
  /// Lets the driver go on from the old swap chain.
  bool ResizeSwapChain();
  bool SetVSync(bool vsync);

private:
  struct SwapChainImage
  {
    std::unique_ptr<VKTexture> texture;
    std::unique_ptr<VKFramebuffer> framebuffer;
  };

  bool CreatePresentableSurface();
  bool SelectFormatAndPresentMode();
  bool CreateSwapChain();
  bool SetupSwapChainImages();
  void DestroySwapChainImages();
  bool Rebuild(std::string_view failure);
  /// Returns false.
  bool Fail(std::string_view alert);

  WindowSystemInfo m_window;
  std::unique_ptr<LostWindowGuard> m_window_guard;
  OwnedSurface m_surface;
  OwnedSwapChain m_swap_chain;
  std::vector<SwapChainImage> m_swap_chain_images;

  VkSurfaceFormatKHR m_surface_format{};
  AbstractTextureFormat m_texture_format = AbstractTextureFormat::Undefined;
  VkPresentModeKHR m_present_mode{};
  bool m_vsync_enabled;
  u32 m_width = 0;
  u32 m_height = 0;
  u32 m_layers = 0;

  u32 m_current_image = 0;
  bool m_current_image_valid = false;
  bool m_failure_shown = false;
};
}  // namespace Vulkan
