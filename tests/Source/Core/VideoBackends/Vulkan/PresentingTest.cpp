/*
 * Presents frames in a real window and disturbs the swap chain from outside: by resizing, by
 * replacing the surface and by making Vulkan calls fail. A Wrapped object takes the place of one
 * Vulkan function while it lives, counting the calls and optionally answering for the driver, so
 * the scopes in a test mark how long a fault lasts. The fixture turns the submission thread on,
 * and PresentFrames() waits for that thread, so that counts and logs are complete when they are
 * compared.
 */
#include <chrono>
#include <thread>

#include "Core/Config/GraphicsSettings.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"
#include "Wrapped.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;
using testing::HasSubstr;

namespace
{
/// Whether each had a back buffer. The submission thread is idle afterwards.
bool PresentFrames(int count)
{
  bool all = true;
  for (int i = 0; i < count; i++)
  {
    // A frame is presented even if it got no back buffer, since the renderer has to get through
    // that case as well.
    all &= g_gfx->BindBackbuffer();
    g_gfx->PresentBackbuffer();
  }
  g_vk_cmd_manager->DrainSubmitThread();
  return all;
}

class VulkanPresenting : public testing::Test
{
protected:
  void SetUp() override
  {
    // The setting has to be in place before the start. Two good frames then make sure that a later
    // failure comes from the test's own disturbance.
    video.Set(GraphicsSettings::BackendMultithreading, true);
    ASSERT_TRUE(video.StartInWindow(VULKAN, 64, 48));
    ASSERT_TRUE(PresentFrames(2));
  }

  TestVideo video;
};
}  // namespace

TEST_F(VulkanPresenting, FollowsAResizeThatNobodyAnnounced)
{
  video.window->Resize(91, 37);
  // The window system may take its time over the resize, so frames go on until the new width
  // shows, with 1000 as the limit. The frames in between must have a back buffer too.
  for (int i = 0; i < 1000 && g_gfx->GetSurfaceInfo().width != 91; i++)
    EXPECT_TRUE(PresentFrames(1));
  EXPECT_EQ(g_presenter->GetSurfaceWidth(), 91);
  EXPECT_EQ(g_presenter->GetSurfaceHeight(), 37);
}

TEST_F(VulkanPresenting, GoesOnAfterAnOutOfDateSwapChain)
{
  const Wrapped<vkCreateSwapchainKHR> create;
  {
    const Wrapped<vkAcquireNextImageKHR> acquire(VK_ERROR_OUT_OF_DATE_KHR);
    EXPECT_FALSE(PresentFrames(1));
    EXPECT_THAT(video.TakeLog(), HasSubstr("Swapchain still out of date"));
  }
  {
    // The image is really presented and only the result is exchanged, so the driver's own state
    // stays sound while the backend learns that the chain is out of date.
    const Wrapped<vkQueuePresentKHR> present(
        [](VkQueue queue, const VkPresentInfoKHR* info)
        {
          Wrapped<vkQueuePresentKHR>::real(queue, info);
          return VK_ERROR_OUT_OF_DATE_KHR;
        });
    EXPECT_TRUE(PresentFrames(1));
  }
  EXPECT_TRUE(PresentFrames(3));
  // One rebuild for each of the two faults. A higher count would mean that good frames rebuild the
  // chain as well.
  EXPECT_EQ(create.calls, 2);
}

TEST_F(VulkanPresenting, AlertsOnceWhileRebuildsFail)
{
  {
    const Wrapped<vkCreateSwapchainKHR> create(VK_ERROR_OUT_OF_DEVICE_MEMORY);
    g_presenter->NotifySurfaceResized();
    EXPECT_FALSE(PresentFrames(3));
    // Each frame tries the rebuild again, but only the first failure raises an alert.
    EXPECT_EQ(create.calls, 3);
    EXPECT_EQ(video.TakeAlerts(),
              "Failed to re-configure swap chain images, this is fatal (for now)\n");
  }
  EXPECT_TRUE(PresentFrames(2));

  // The 8 x 8 window is a temporary and closes at the end of this statement, so the frames that
  // follow find a surface without a window. The pattern below allows a single line, hence one
  // alert for three frames.
  g_presenter->NotifySurfaceReplaced(OpenX11Window(8, 8)->GetInfo().render_surface);
  EXPECT_FALSE(PresentFrames(3));
  EXPECT_THAT(video.TakeAlerts(), testing::MatchesRegex("[^\n]*surface[^\n]*\n"));
  g_presenter->NotifySurfaceReplaced(video.window->GetInfo().render_surface);
  EXPECT_TRUE(PresentFrames(2));
}

TEST_F(VulkanPresenting, ARebuildMayBringMoreImagesButNoMoreLayersThanTheSurfaceHas)
{
  u32 old_count = 0;
  const Wrapped<vkCreateSwapchainKHR> create(
      [&](VkDevice device, const VkSwapchainCreateInfoKHR* info, auto... rest)
      {
        VkSwapchainCreateInfoKHR more = *info;
        old_count = info->minImageCount;
        // Vulkan treats this count as a minimum, so a driver may return more images than asked
        // for. Doubling it makes sure that the rebuilt chain has more than the old one.
        more.minImageCount = 2 * old_count;
        return Wrapped<vkCreateSwapchainKHR>::real(device, &more, rest...);
      });
  g_active_video_settings.stereo_mode = StereoMode::QuadBuffer;
  g_gfx->OnConfigChanged(ConfigChange::Stereo);
  EXPECT_EQ(create.calls, 1);

  // The driver hands out its first free image, so those that the old swap chain had are held back.
  const Wrapped<vkAcquireNextImageKHR> acquire(
      [&](VkDevice device, VkSwapchainKHR chain, u64 timeout, VkSemaphore semaphore, VkFence fence,
          u32* index)
      {
        const auto real = Wrapped<vkAcquireNextImageKHR>::real;
        // With an old count of 3, images 0 to 2 are acquired and kept here, and the real call
        // below must return 3 or higher. Each fence is waited for before its owner destroys it.
        // The held images never come back, which is why a single frame is presented.
        for (u32 i = 0; i < old_count; i++)
        {
          const VkFenceCreateInfo info{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
          OwnedFence owner;
          owner.Create(vkCreateFence, device, &info);
          const VkFence acquired = owner;
          real(device, chain, timeout, VK_NULL_HANDLE, acquired, index);
          vkWaitForFences(device, 1, &acquired, VK_TRUE, timeout);
        }
        const VkResult result = real(device, chain, timeout, semaphore, fence, index);
        EXPECT_GE(*index, old_count);
        return result;
      });
  EXPECT_TRUE(PresentFrames(1));
}

TEST_F(VulkanPresenting, ARefusedSubmissionIsNeitherPresentedNorWaitedFor)
{
  {
    const Wrapped<vkQueueSubmit> submit(VK_ERROR_OUT_OF_HOST_MEMORY);
    const Wrapped<vkQueuePresentKHR> present;
    PresentFrames(1);
    // The refused submission will never signal its fence, so this call would hang if it waited for
    // it.
    g_gfx->WaitForGPUIdle();
    EXPECT_EQ(present.calls, 0);
  }
  EXPECT_THAT(video.TakeAlerts(),
              HasSubstr("Failed to submit command buffer: VK_ERROR_OUT_OF_HOST_MEMORY (-1)"));
  EXPECT_THAT(video.TakeLog(),
              testing::ContainsRegex("\\(SubmitCommandBuffer:[0-9]+\\) vkQueueSubmit failed:  "
                                     "\\(-1: VK_ERROR_OUT_OF_HOST_MEMORY\\)"));
  EXPECT_TRUE(PresentFrames(10));
}

TEST_F(VulkanPresenting, StopsOnlyAfterTheLastFrameIsSubmitted)
{
  const Wrapped<vkQueueSubmit> slow_submit(
      [](auto... arguments)
      {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        return Wrapped<vkQueueSubmit>::real(arguments...);
      });
  // PresentFrames() would drain the submission thread. Here the frame must still be on its way,
  // held up for 300 ms, when Stop() arrives.
  ASSERT_TRUE(g_gfx->BindBackbuffer());
  g_gfx->PresentBackbuffer();
  video.Stop();
}
