/*
 * Creates the Vulkan instance in steps: list the extensions on offer, pick those the window system
 * needs, settle on an API version and call vkCreateInstance. A missing required extension ends in
 * a null owner, while a missing optional one only changes what gets enabled. The module-level
 * entry points must be bound before anything here is called, and vkEnumeratePhysicalDevices before
 * the GPUs are listed.
 */
#include "VideoBackends/Vulkan/Device/VulkanInstance.h"

#include <algorithm>

#include "VideoBackends/Vulkan/Device/Enumerate.h"
#include "VideoBackends/Vulkan/Device/ExtensionList.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace Vulkan
{
namespace
{
/// Those of a layer, or with null those of the loader and the drivers.
std::optional<std::vector<VkExtensionProperties>> ListExtensions(
    const char* layer, FailureText failure = "vkEnumerateInstanceExtensionProperties failed: ")
{
  return Enumerate<VkExtensionProperties>(failure, vkEnumerateInstanceExtensionProperties, layer);
}

// Gives false when the main list cannot be read or is empty, or when a required extension is
// missing. Everything else is tolerated.
bool SelectInstanceExtensions(ExtensionList& list, WindowSystemType window_system,
                              bool enable_debug_utils, bool validation_layer_enabled)
{
  const auto offered = ListExtensions(nullptr);
  if (!offered)
    return false;
  if (offered->empty())
  {
    LogError(LogType::Video, "Vulkan: No extensions supported by instance.");
    return false;
  }
  list.Offer(*offered, "Available extension");
  if (validation_layer_enabled)
  {
    // The layer can bring extensions that the loader does not list, so its own list joins the
    // offer. Failing to read it is not fatal.
    const auto of_layer = ListExtensions(
        VALIDATION_LAYER, "vkEnumerateInstanceExtensionProperties failed for validation layers: ");
    if (of_layer)
      list.Offer(*of_layer, "Available extension in validation layer");
  }

  const bool has_window = window_system != WindowSystemType::Headless;
  if (has_window && !list.AddRequired("VK_KHR_surface"))
    return false;
  if (window_system == WindowSystemType::X11 && !list.AddRequired("VK_KHR_xlib_surface"))
    return false;

  list.AddOptional("VK_KHR_get_physical_device_properties2");
  if (has_window)
    list.AddOptional("VK_KHR_get_surface_capabilities2");

  // Enabled whenever it is offered, since object names depend on it. `enable_debug_utils` only
  // decides whether its absence deserves a warning.
  if (list.AddOptional("VK_EXT_debug_utils"))
    g_backend_info.supports_object_names = true;
  else if (enable_debug_utils)
    LogWarning(LogType::Video, "Vulkan: Debug utils requested, but extension is not available.");
  return true;
}

u32 ChooseApiVersion()
{
  u32 supported = 0;
  // Vulkan 1.0 loaders do not have this function, so the pointer may be null and must be tested
  // before the call.
  if (!vkEnumerateInstanceVersion || vkEnumerateInstanceVersion(&supported) != VK_SUCCESS)
  {
    LogWarning(LogType::HostGPU, "Using Vulkan 1.0");
    return VK_API_VERSION_1_0;
  }

  // Caps the request at 1.2. A loader reporting 1.3.250 gives 2, and one reporting 1.1.80 gives 1.
  // Plain comparison works because the packed number holds major above minor above patch.
  const u32 minor = supported >= VK_API_VERSION_1_2 ? 2 : supported >= VK_API_VERSION_1_1 ? 1 : 0;
  LogWarning(LogType::HostGPU, "Using Vulkan 1.{}, supported: {}.{}", minor,
             VK_API_VERSION_MAJOR(supported), VK_API_VERSION_MINOR(supported));
  return VK_MAKE_API_VERSION(0, 1, minor, 0);
}
}  // namespace

void InstanceDeleter::operator()(VkInstance instance) const
{
  // It is missing when that is why the start has failed.
  if (vkDestroyInstance)
    vkDestroyInstance(instance, nullptr);
}

bool CheckValidationLayerAvailablility()
{
  const auto extensions = ListExtensions(nullptr);
  if (!extensions)
    return false;

  const auto layers = Enumerate<VkLayerProperties>("vkEnumerateInstanceLayerProperties failed: ",
                                                   vkEnumerateInstanceLayerProperties);
  // `layerName` is a character array, so the string view makes this compare text and not
  // addresses.
  const auto validates = [](const VkLayerProperties& layer)
  { return std::string_view(layer.layerName) == VALIDATION_LAYER; };
  if (!layers || std::ranges::none_of(*layers, validates))
    return false;

  if (ContainsExtension(*extensions, "VK_EXT_debug_utils"))
    return true;
  // The messenger extension may come from the layer itself instead of the loader, and either
  // source will do.
  const auto of_layer = ListExtensions(VALIDATION_LAYER);
  return of_layer && ContainsExtension(*of_layer, "VK_EXT_debug_utils");
}

OwnedInstance CreateVulkanInstance(WindowSystemType window_system, bool enable_debug_utils,
                                   bool enable_validation_layer, u32& api_version)
{
  ExtensionList extensions;
  if (!SelectInstanceExtensions(extensions, window_system, enable_debug_utils,
                                enable_validation_layer))
    return nullptr;

  // Written only once the extensions are settled, so after an earlier failure the caller's
  // variable is unchanged.
  api_version = ChooseApiVersion();
  constexpr const char* name = "Pelorin Emulator";
  constexpr u32 version = VK_MAKE_API_VERSION(0, 5, 0, 0);
  const VkApplicationInfo application{
      .sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
      .pApplicationName = name,
      .applicationVersion = version,
      .pEngineName = name,
      .engineVersion = version,
      .apiVersion = api_version,
  };
  // The layer name pointer is always set, but Vulkan ignores it when the count is 0. The extension
  // names are borrowed from `extensions`, which has to live until vkCreateInstance returns.
  const VkInstanceCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
      .pApplicationInfo = &application,
      .enabledLayerCount = enable_validation_layer ? 1u : 0u,
      .ppEnabledLayerNames = &VALIDATION_LAYER,
      .enabledExtensionCount = u32(extensions.Enabled().size()),
      .ppEnabledExtensionNames = extensions.Enabled().data(),
  };
  VkInstance instance = VK_NULL_HANDLE;
  if (!Succeeded(vkCreateInstance(&info, nullptr, &instance), "vkCreateInstance failed: "))
    return nullptr;
  return OwnedInstance(instance);
}

std::vector<VkPhysicalDevice> EnumerateGPUs(VkInstance instance)
{
  // A failed enumeration turns into an empty list, so the caller sees it just as it would see a
  // system without GPUs.
  return Enumerate<VkPhysicalDevice>(
             "vkEnumeratePhysicalDevices failed: ", vkEnumeratePhysicalDevices, instance)
      .value_or(std::vector<VkPhysicalDevice>{});
}
}  // namespace Vulkan
