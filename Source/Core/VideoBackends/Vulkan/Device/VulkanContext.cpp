/*
 * Builds and owns the logical device, its queues and the memory allocator on top of an instance
 * and a chosen physical device. MakeContext runs the steps in order: driver detection, the
 * optional debug messenger, queue families, extensions, device, entry points and allocator. Each
 * step uses what the earlier ones stored in the members. A failure in a step that the context
 * can't do without gives null, and the destructor cleans up whatever had been made by then.
 */
#include "VideoBackends/Vulkan/Device/VulkanContext.h"

#include <algorithm>

#include "VideoBackends/Vulkan/Device/Enumerate.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace Vulkan
{
Common::GlobalOwner<VulkanContext> g_vk_context;

namespace
{
VkBool32 OnDebugUtilsMessage(VkDebugUtilsMessageSeverityFlagBitsEXT severity,
                             VkDebugUtilsMessageTypeFlagsEXT,
                             const VkDebugUtilsMessengerCallbackDataEXT* data, void*)
{
  using enum Common::Log::LogLevel;
  // The most serious bit is tested first.
  const auto level = severity & VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT     ? Error
                     : severity & VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT ? Warning
                                                                                  : Info;
  // The messenger subscribes to verbose messages as well, but they are dropped here.
  if (severity != VK_DEBUG_UTILS_MESSAGE_SEVERITY_VERBOSE_BIT_EXT)
    Common::LogLine(level, LogType::HostGPU, "Vulkan debug message: {}", data->pMessage);
  // VK_FALSE lets the Vulkan call that caused the message go on; VK_TRUE would ask for it to be
  // aborted.
  return VK_FALSE;
}

// Neither feature is essential, so a device without them is still used and the log tells what
// suffers.
void WarnOfMissingFeatures(const VkPhysicalDeviceFeatures& features)
{
  if (!features.largePoints)
  {
    LogWarning(LogType::Video,
               "Vulkan: Missing large points feature. CPU EFB writes will be slower.");
  }
  if (!features.occlusionQueryPrecise)
  {
    LogWarning(LogType::Video,
               "Vulkan: Missing precise occlusion queries. Perf queries will be inaccurate.");
  }
}
}  // namespace

std::unique_ptr<VulkanContext> VulkanContext::MakeContext(
    OwnedInstance instance, VkPhysicalDevice gpu, OwnedSurface& surface, bool enable_debug_utils,
    bool enable_validation_layer, u32 api_version)
{
  // The context owns the instance from here on, so the instance goes when a failed context is
  // destroyed.
  auto context = std::make_unique<VulkanContext>(std::move(instance), gpu);
  DetectDriver(context->GPU());
  // The messenger is made before the device, so that it can report problems in creating the
  // device.
  if (enable_debug_utils)
    context->CreateDebugMessenger();
  if (context->CreateDevice(surface, enable_validation_layer) &&
      context->CreateAllocator(api_version))
    return context;

  // The caller still owns the surface, which would outlive the context and its instance. Vulkan
  // wants a surface destroyed before its instance, so it has to go now, while `context` is alive.
  surface.Reset();
  return nullptr;
}

VulkanContext::VulkanContext(OwnedInstance instance, VkPhysicalDevice gpu)
    : m_instance(std::move(instance)), m_physical_device(gpu), m_gpu_info(gpu)
{
}

// The allocator frees its memory through the device and so goes first. The instance is a member
// and outlasts this body. Either handle can be null here, since MakeContext may give up halfway.
// The function pointer is tested as well, because binding the device's entry points may have
// failed after the device was made.
VulkanContext::~VulkanContext()
{
  if (m_allocator)
    vmaDestroyAllocator(m_allocator);
  if (m_device && vkDestroyDevice)
    vkDestroyDevice(m_device, nullptr);
}

bool VulkanContext::HasDeviceExtension(std::string_view name) const
{
  return m_enabled_device_extensions.IsEnabled(name);
}

void VulkanContext::NameObject(VkObjectType type, const void* handle, std::string_view name) const
{
  if (name.empty() || !g_backend_info.supports_object_names)
    return;
  // A string_view need not end in a zero, which Vulkan expects, so the name is copied.
  const std::string terminated(name);
  const VkDebugUtilsObjectNameInfoEXT info{
      .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_OBJECT_NAME_INFO_EXT,
      .objectType = type,
      .objectHandle = reinterpret_cast<u64>(handle),
      .pObjectName = terminated.c_str(),
  };
  vkSetDebugUtilsObjectNameEXT(m_device, &info);
}

void VulkanContext::CreateDebugMessenger()
{
  // These functions belong to an extension, and their pointers are null when they weren't loaded.
  if (!vkCreateDebugUtilsMessengerEXT || !vkDestroyDebugUtilsMessengerEXT ||
      !vkSubmitDebugUtilsMessageEXT)
    return;

  const VkDebugUtilsMessengerCreateInfoEXT info{
      .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT,
      .messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_VERBOSE_BIT_EXT |
                         VK_DEBUG_UTILS_MESSAGE_SEVERITY_INFO_BIT_EXT |
                         VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT |
                         VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT,
      .messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_GENERAL_BIT_EXT |
                     VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT |
                     VK_DEBUG_UTILS_MESSAGE_TYPE_PERFORMANCE_BIT_EXT,
      .pfnUserCallback = OnDebugUtilsMessage,
  };
  // The result is dropped on purpose: without a messenger the context still works, only with fewer
  // messages.
  Succeeded(m_debug_messenger.Create(vkCreateDebugUtilsMessengerEXT, Instance(), &info),
            "vkCreateDebugUtilsMessengerEXT failed: ");
}

// Picks the families to draw and present with. The surface may be null, in which case presenting
// isn't asked about and the present family keeps the value `count`, which is no valid index.
bool VulkanContext::SelectQueueFamilies(VkSurfaceKHR surface)
{
  u32 count = 0;
  vkGetPhysicalDeviceQueueFamilyProperties(m_physical_device, &count, nullptr);
  if (count == 0)
  {
    LogError(LogType::Video, "No queue families found on specified vulkan physical device.");
    return false;
  }
  std::vector<VkQueueFamilyProperties> families(count);
  vkGetPhysicalDeviceQueueFamilyProperties(m_physical_device, &count, families.data());
  LogInfo(LogType::Video, "{} vulkan queue families", count);

  // One family that does both is best.
  m_graphics_queue_family = m_present_queue_family = count;
  // `count` stands for "not found". Later families overwrite earlier ones until one does all that
  // is needed. If family 0 only draws and family 1 does both, the result is 1 and 1. If family 0
  // only draws and family 1 only presents, it is 0 and 1.
  for (u32 family = 0; family < count; ++family)
  {
    VkBool32 presents = VK_FALSE;
    if (surface && !Succeeded(vkGetPhysicalDeviceSurfaceSupportKHR(m_physical_device, family,
                                                                   surface, &presents),
                              "vkGetPhysicalDeviceSurfaceSupportKHR failed: "))
      return false;
    const bool draws = families[family].queueFlags & VK_QUEUE_GRAPHICS_BIT;
    if (draws)
      m_graphics_queue_family = family;
    if (presents)
      m_present_queue_family = family;
    if (draws && (presents || !surface))
      break;
  }

  if (m_graphics_queue_family == count)
  {
    LogError(LogType::Video, "Vulkan: Failed to find an acceptable graphics queue.");
    return false;
  }
  if (surface && m_present_queue_family == count)
  {
    LogError(LogType::Video, "Vulkan: Failed to find an acceptable present queue.");
    return false;
  }
  return true;
}

bool VulkanContext::SelectDeviceExtensions(bool surface_in_use)
{
  // The null argument is the layer name, which asks for the device's own extensions and not those
  // of a layer.
  const auto offered = Enumerate<VkExtensionProperties>(
      "vkEnumerateDeviceExtensionProperties failed: ", vkEnumerateDeviceExtensionProperties,
      m_physical_device, nullptr);
  if (!offered)
    return false;
  if (offered->empty())
  {
    LogError(LogType::Video, "Vulkan: No extensions supported by device.");
    return false;
  }

  ExtensionList& list = m_enabled_device_extensions;
  list.Offer(*offered, "Available extension");
  // Without a surface the swapchain extension is neither required nor enabled.
  if (surface_in_use && !list.AddRequired("VK_KHR_swapchain"))
    return false;
  // Whether these two were found is not kept here; HasDeviceExtension answers that later, as it
  // does in CreateAllocator.
  list.AddOptional("VK_KHR_get_physical_device_properties2");
  list.AddOptional("VK_EXT_memory_budget");
  return true;
}

bool VulkanContext::CreateDevice(VkSurfaceKHR surface, bool enable_validation_layer)
{
  if (!SelectQueueFamilies(surface) || !SelectDeviceExtensions(surface != VK_NULL_HANDLE))
    return false;
  WarnOfMissingFeatures(m_gpu_info.features);

  // The queue descriptions point to this variable, so it has to live until vkCreateDevice returns.
  const float priority = 1.0f;
  const auto one_queue_of = [&](u32 family)
  {
    return VkDeviceQueueCreateInfo{
        .sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
        .queueFamilyIndex = family,
        .queueCount = 1,
        .pQueuePriorities = &priority,
    };
  };
  const VkDeviceQueueCreateInfo queues[] = {one_queue_of(m_graphics_queue_family),
                                            one_queue_of(m_present_queue_family)};
  // Vulkan doesn't allow the same family in two queue descriptions, so the second one counts only
  // if the families differ. Without a surface it holds an invalid index and must stay out as well.
  const bool presents_apart = surface && m_present_queue_family != m_graphics_queue_family;
  const VkDeviceCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
      .queueCreateInfoCount = presents_apart ? 2u : 1u,
      .pQueueCreateInfos = queues,
      .enabledLayerCount = enable_validation_layer ? 1u : 0u,
      .ppEnabledLayerNames = &VALIDATION_LAYER,
      .enabledExtensionCount = u32(m_enabled_device_extensions.Enabled().size()),
      .ppEnabledExtensionNames = m_enabled_device_extensions.Enabled().data(),
      .pEnabledFeatures = &m_gpu_info.features,
  };
  VkDevice device = VK_NULL_HANDLE;
  if (!Succeeded(vkCreateDevice(m_physical_device, &info, nullptr, &device),
                 "vkCreateDevice failed: "))
    return false;
  // Stored before the entry points are bound, so that the destructor can still find the device if
  // binding fails.
  m_device = device;
  if (!BindVulkanDeviceEntryPoints(m_device))
    return false;

  // One queue was requested per family, so its index is 0. With a shared family, both members end
  // up with the same queue.
  vkGetDeviceQueue(m_device, m_graphics_queue_family, 0, &m_graphics_queue);
  if (surface)
    vkGetDeviceQueue(m_device, m_present_queue_family, 0, &m_present_queue);
  return true;
}

bool VulkanContext::CreateAllocator(u32 instance_version)
{
  // The allocator may use only what both sides support: an instance of 1.2 with a device of 1.1
  // gives 1.1.
  const u32 version = std::min(instance_version, m_gpu_info.apiVersion);
  // With this flag the allocator takes no locks, so callers must not use it from two threads at
  // once.
  VmaAllocatorCreateFlags flags = VMA_ALLOCATOR_CREATE_EXTERNALLY_SYNCHRONIZED_BIT;
  // The budget is read through a function of Vulkan 1.1.
  if (HasDeviceExtension("VK_EXT_memory_budget") && version >= VK_API_VERSION_1_1)
    flags |= VMA_ALLOCATOR_CREATE_EXT_MEMORY_BUDGET_BIT;

  // Large heaps are allocated in blocks of 64 MiB. The version is rebuilt from its minor number
  // alone, which drops the patch number that a device reports.
  const VmaAllocatorCreateInfo info{
      .flags = flags,
      .physicalDevice = m_physical_device,
      .device = m_device,
      .preferredLargeHeapBlockSize = 64 << 20,
      .instance = Instance(),
      .vulkanApiVersion = VK_MAKE_API_VERSION(0, 1, VK_API_VERSION_MINOR(version), 0),
  };
  return Succeeded(vmaCreateAllocator(&info, &m_allocator), "vmaCreateAllocator failed: ");
}
}  // namespace Vulkan
