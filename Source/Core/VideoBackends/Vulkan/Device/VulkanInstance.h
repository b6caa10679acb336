#pragma once

#include <memory>
#include <vector>

#include "Common/WindowSystemInfo.h"
#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
inline constexpr const char* VALIDATION_LAYER = "VK_LAYER_KHRONOS_validation";

struct InstanceDeleter
{
  void operator()(VkInstance instance) const;
};
using OwnedInstance = std::unique_ptr<VkInstance_T, InstanceDeleter>;

/// Whether the layer is installed and has a way to tell what it finds.
bool CheckValidationLayerAvailablility();
/// Also tells `g_backend_info` whether objects can be named.
OwnedInstance CreateVulkanInstance(WindowSystemType window_system, bool enable_debug_utils,
                                   bool enable_validation_layer, u32& api_version);
/// In the driver's order, to which adapter indices refer.
std::vector<VkPhysicalDevice> EnumerateGPUs(VkInstance instance);
}  // namespace Vulkan
