/*
 * Brings the Vulkan backend up and down, and tells the rest of the program what the GPUs can do.
 * `InitBackendInfo` asks a short-lived instance, while `Initialize` builds the lasting objects in
 * the order of their dependencies: context, command manager, object cache, swap chain, state
 * tracker, renderer. They are mostly globals, so a step that fails just returns false and
 * `Shutdown` clears away whatever was made. `Shutdown` therefore has to cope with any part being
 * absent.
 */
#include "VideoBackends/Vulkan/VKMain.h"

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/Capabilities.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/VKBoundingBox.h"
#include "VideoBackends/Vulkan/VKGfx.h"
#include "VideoBackends/Vulkan/VKPerfQuery.h"
#include "VideoBackends/Vulkan/VKSwapChain.h"
#include "VideoBackends/Vulkan/VKVertexManager.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
namespace
{
// Returns false so that a caller can show the message and give up in one statement.
bool Fail(const Common::LocatedPattern<>& alert)
{
  Common::ShowWarning(LogType::Video, alert);
  return false;
}

// With two GPUs, 0 and 1 are in range, while -1 and 2 are not.
bool IsAdapterInRange(std::span<const VkPhysicalDevice> gpus)
{
  return g_video_settings.adapter >= 0 && std::size_t(g_video_settings.adapter) < gpus.size();
}

// Falls back to the first GPU. The list must not be empty, which both callers check beforehand.
VkPhysicalDevice ChooseGPU(std::span<const VkPhysicalDevice> gpus)
{
  return gpus[IsAdapterInRange(gpus) ? g_video_settings.adapter : 0];
}

void DescribeGPU(VkPhysicalDevice device, const GPUInfo& gpu)
{
  FillBackendInfoFeatures(g_backend_info, gpu);
  FillBackendInfoMultisampleModes(g_backend_info, device, gpu);
}

// On an early return the backend info keeps its defaults, or at least the list of adapters. The
// instance lives only as long as this call, so no device handle may be kept.
void DescribeAdapters()
{
  u32 api_version;
  const OwnedInstance instance =
      CreateVulkanInstance(WindowSystemType::Headless, false, false, api_version);
  if (!instance || !BindVulkanInstanceEntryPoints(instance.get()))
    return;

  const std::vector<VkPhysicalDevice> gpus = EnumerateGPUs(instance.get());
  FillBackendInfoAdapters(g_backend_info, gpus);
  if (gpus.empty())
    return;
  const GPUInfo gpu(ChooseGPU(gpus));
  DetectDriver(gpu);
  DescribeGPU(ChooseGPU(gpus), gpu);
}

bool UsesValidationLayer()
{
  if (!g_video_settings.backend_validation)
    return false;
  if (CheckValidationLayerAvailablility())
    return true;
  LogWarning(LogType::Video, "Validation layer requested but not available, disabling.");
  return false;
}

/// Sets `g_vk_context`. The window's surface comes first, because the device must present on it.
bool CreateContext(const WindowSystemInfo& window, OwnedSurface& window_surface)
{
  if (!BindVulkanModuleEntryPoints())
    return Fail("Failed to load Vulkan library.");

  const bool validation = UsesValidationLayer();
  // Validation reports through debug utils, so it implies them. Without it they are still wanted
  // when the log would show the driver's errors.
  const bool debug_utils = validation || Common::Log::LogDispatcher::IsEnabled(
                                             LogType::HostGPU, Common::Log::LogLevel::Error);
  // Comes first, because the adapters and features found below are written over the defaults.
  FillBackendInfoDefaults(g_backend_info);
  u32 api_version;
  OwnedInstance instance = CreateVulkanInstance(window.type, debug_utils, validation, api_version);
  if (!instance)
    return Fail("Failed to create Vulkan instance.");
  if (!BindVulkanInstanceEntryPoints(instance.get()))
    return Fail("Failed to load Vulkan instance functions.");

  const std::vector<VkPhysicalDevice> gpus = EnumerateGPUs(instance.get());
  if (gpus.empty())
    return Fail("No Vulkan physical devices available.");
  FillBackendInfoAdapters(g_backend_info, gpus);

  // A headless window may go without a surface. For any other kind a missing one is an error.
  window_surface = VKSwapChain::CreateVulkanSurface(instance.get(), window);
  if (window.type != WindowSystemType::Headless && !window_surface)
    return Fail("Failed to create Vulkan surface.");

  if (!IsAdapterInRange(gpus))
    LogWarning(LogType::Video, "Vulkan adapter index out of range, selecting first adapter.");
  // The context takes over the instance here. The surface stays with the caller, which later moves
  // it into the swap chain.
  g_vk_context = VulkanContext::MakeContext(std::move(instance), ChooseGPU(gpus), window_surface,
                                            debug_utils, validation, api_version);
  if (!g_vk_context)
    return Fail("Failed to create Vulkan device");

  DescribeGPU(g_vk_context->PhysicalDevice(), g_vk_context->GPU());
  // Has to follow the description of the GPU and precede `CreateRenderer`'s reading of the active
  // settings, such as vsync.
  VideoSettings::UpdateActive();
  return true;
}

/// Makes the renderer and all that it stands on. What a failure leaves is for `Shutdown`.
bool CreateRenderer(const WindowSystemInfo& window, std::unique_ptr<VKGfx>& renderer)
{
  OwnedSurface surface;
  if (!CreateContext(window, surface))
    return false;

  // Before anything that hands it a deferred destruction.
  g_vk_cmd_manager =
      std::make_unique<CommandBufferManager>(g_video_settings.backend_multithreading);
  g_vk_object_cache = std::make_unique<ObjectCache>();
  if (!g_vk_object_cache->Setup())
    return Fail("Failed to initialize Vulkan object cache.");

  std::unique_ptr<VKSwapChain> swap_chain;
  if (surface)
  {
    swap_chain =
        VKSwapChain::Create(window, std::move(surface), g_active_video_settings.effective_vsync);
    if (!swap_chain)
      return Fail("Failed to create Vulkan swap chain.");
  }
  // Needs the number of images, so it waits for the swap chain. Headless, the number is 0.
  if (!g_vk_cmd_manager->Start(swap_chain ? swap_chain->GetImageCount() : 0))
    return Fail("Failed to create Vulkan command buffers");
  if (!StateTracker::CreateInstance())
    return Fail("Failed to create state tracker");

  // Set as the very last step, so after a failure `renderer` is still null.
  renderer = std::make_unique<VKGfx>(std::move(swap_chain), window.render_surface_scale);
  return true;
}

// Without a command manager nothing was submitted, and there may be no context to ask for its
// device.
void WaitForIdleDevice()
{
  if (!g_vk_cmd_manager)
    return;
  // The submission thread may still hold the last frame.
  g_vk_cmd_manager->DrainSubmitThread();
  vkDeviceWaitIdle(g_vk_context->Device());
}
}  // namespace

/// What fails here fails again in `Initialize`, which tells it.
void VideoBackend::InitBackendInfo(const WindowSystemInfo&)
{
  FillBackendInfoDefaults(g_backend_info);
  if (!BindVulkanModuleEntryPoints())
    return;
  DescribeAdapters();
  // The instance from `DescribeAdapters` is already destroyed by now, which it must be while its
  // entry points are still loaded.
  ReleaseVulkanLoaderLibrary();
}

bool VideoBackend::Initialize(const WindowSystemInfo& window)
{
  std::unique_ptr<VKGfx> renderer;
  if (!CreateRenderer(window, renderer))
  {
    Shutdown();
    return false;
  }
  // These objects are made only after `CreateRenderer` succeeded, so they can rely on the context,
  // the command manager and the state tracker.
  return InitializeSharedHardware(std::move(renderer), std::make_unique<VKVertexManager>(),
                                  std::make_unique<VKPerfQuery>(),
                                  std::make_unique<VKBoundingBox>());
}

void VideoBackend::Shutdown()
{
  WaitForIdleDevice();
  // False when `Initialize` failed before the shared part was up. Then only the Vulkan objects
  // below are left to remove.
  if (IsInitialized())
    ShutdownSharedVideo();
  // That may have submitted once more, and it has stopped the workers that fill the cache.
  WaitForIdleDevice();
  // Must precede the reset, which destroys the cache. It may be missing after an early failure.
  if (g_vk_object_cache)
    g_vk_object_cache->GetPipelineCache().FlushPipelineCache();

  // The command manager outlives the object cache and the state tracker, which may still need it.
  // The context goes after them because it holds the device, and the library last, because
  // destroying the device still calls into it.
  g_vk_object_cache.reset();
  StateTracker::DestroyInstance();
  g_vk_cmd_manager.reset();
  g_vk_context.reset();
  ReleaseVulkanLoaderLibrary();
}
}  // namespace Vulkan
