/*
 * Keeps the swap chain in step with the window and the settings, and begins and ends the frames
 * shown on it. `BindBackbuffer` first handles what the presenter reports about the surface, then
 * acquires an image, rebuilding the chain once if that fails. Failures of a present arrive late,
 * through the command manager, and are dealt with at the next acquire. Each rebuild goes through
 * `RebuildSwapChain`, which idles the GPU before and tells the presenter the new size after.
 */
#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKGfx.h"
#include "VideoBackends/Vulkan/VKSwapChain.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
SurfaceInfo VKGfx::GetSurfaceInfo() const
{
  // Headless, the width is 1 and the height 0, with no format.
  if (!m_swap_chain)
    return {1, 0, m_backbuffer_scale, AbstractTextureFormat::Undefined};
  return {m_swap_chain->GetWidth(), m_swap_chain->GetHeight(), m_backbuffer_scale,
          m_swap_chain->GetTextureFormat()};
}

template <typename Rebuild>
void VKGfx::RebuildSwapChain(Rebuild rebuild)
{
  // The old images may still be in use by recorded or submitted work, so that has to finish before
  // they are destroyed.
  WaitForGPUIdle();
  rebuild(*m_swap_chain);
  // Read after the rebuild, which may have changed the size.
  g_presenter->SetBackbufferSize(int(m_swap_chain->GetWidth()), int(m_swap_chain->GetHeight()));
}

bool VKGfx::BindBackbuffer(const ClearColor&)
{
  // A rebuild below submits the command buffer, and Vulkan doesn't let one end inside a render
  // pass.
  StateTracker::GetInstance()->EndRenderPass();
  // The swap chain is the submission thread's until the last present is made.
  g_vk_cmd_manager->DrainSubmitThread();
  FollowWindow();
  if (!m_swap_chain || m_swap_chain->GetImageCount() == 0)
    return false;

  AcquireImage();
  if (!m_swap_chain->IsCurrentImageValid())
    return false;

  // The old contents aren't needed, and a transition from the undefined layout is valid whatever
  // layout the image was left in.
  m_swap_chain->GetCurrentTexture().OverrideImageLayout(VK_IMAGE_LAYOUT_UNDEFINED);
  SetAndClearFramebuffer(&m_swap_chain->GetCurrentFramebuffer(), {0, 0, 0, 1}, 0);
  return true;
}

void VKGfx::FollowWindow()
{
  // Both flags are taken before any decision, so neither lingers into a later frame. If both are
  // set, the new surface wins and one rebuild covers the two.
  const bool replaced = g_presenter->TakeSurfaceReplaced();
  const bool resized = g_presenter->TakeSurfaceResized();
  if (!m_swap_chain)
  {
    if (resized)
      LogWarning(LogType::Video, "Surface resize event received without active surface, ignoring");
    return;
  }

  if (replaced)
  {
    RebuildSwapChain([](VKSwapChain& chain)
                     { chain.RecreateSurface(g_presenter->TakeNewSurfaceHandle()); });
  }
  else if (resized || m_swap_chain->GetImageCount() == 0)
  {
    RebuildSwapChain([](VKSwapChain& chain) { chain.RecreateSwapChain(); });
  }
  else
  {
    return;
  }
  // It was the old swap chain's.
  g_vk_cmd_manager->TakePresentFailure();
}

void VKGfx::AcquireImage()
{
  // A failed present counts as a failed acquire: the chain is rebuilt without trying it first.
  VkResult result = g_vk_cmd_manager->TakePresentFailure();
  if (result == VK_SUCCESS)
    result = m_swap_chain->AcquireNextImage();
  if (result == VK_SUCCESS)
    return;

  RebuildAfter(result);
  if (m_swap_chain->GetImageCount() == 0)
    return;

  result = m_swap_chain->AcquireNextImage();
  // This can happen while the window is still changing, so it is only logged. A suboptimal result
  // with a valid image passes silently and the frame is drawn.
  if (result == VK_ERROR_OUT_OF_DATE_KHR)
  {
    LogInfo(LogType::Video, "Swapchain still out of date, will try again next frame...");
  }
  else if (!m_swap_chain->IsCurrentImageValid())
  {
    Common::ShowWarning(LogType::Video, "Failed to grab image from swap chain: {:#010X} {}",
                        u32(result), VkResultToString(result));
  }
}

void VKGfx::RebuildAfter(VkResult failure)
{
  if (failure == VK_SUBOPTIMAL_KHR || failure == VK_ERROR_OUT_OF_DATE_KHR)
  {
    LogInfo(LogType::Video, "Resizing swap chain due to suboptimal/out-of-date");
    RebuildSwapChain([](VKSwapChain& chain) { chain.ResizeSwapChain(); });
  }
  else
  {
    LogError(LogType::Video, "Unknown present error {:#010X} {}, please report.", u32(failure),
             VkResultToString(failure));
    RebuildSwapChain([](VKSwapChain& chain) { chain.RecreateSwapChain(); });
  }
}

void VKGfx::PresentBackbuffer()
{
  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  if (m_swap_chain && m_swap_chain->IsCurrentImageValid())
  {
    // Presentation requires this layout, so the barrier goes into the same command buffer, ahead
    // of the submit.
    m_swap_chain->GetCurrentTexture().TransitionToLayout(cmd, VK_IMAGE_LAYOUT_PRESENT_SRC_KHR);
    g_vk_cmd_manager->SubmitCommandBuffer(true, false, true, m_swap_chain->GetHandle(),
                                          m_swap_chain->ReleaseCurrentImage());
  }
  else
  {
    // Only the end of a frame gives its descriptor sets back.
    g_vk_cmd_manager->SubmitCommandBuffer(true, false, true);
  }
  // The next command buffer inherits no bindings from this one, so everything has to be set again.
  StateTracker::GetInstance()->InvalidateCachedState();
}

void VKGfx::FollowSwapChainSettings(u32 changed_bits)
{
  if (changed_bits & ConfigChange::VSync)
  {
    RebuildSwapChain([](VKSwapChain& chain)
                     { chain.SetVSync(g_active_video_settings.effective_vsync); });
  }
  // They decide the number of layers and the format.
  if (changed_bits & (ConfigChange::Stereo | ConfigChange::HDR))
    RebuildSwapChain([](VKSwapChain& chain) { chain.RecreateSwapChain(); });
}
}  // namespace Vulkan
