#pragma once

#include <array>
#include <string>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// What the backend needs to know of a physical device, under Vulkan's own names.
struct GPUInfo
{
  GPUInfo() = default;
  explicit GPUInfo(VkPhysicalDevice device);

  std::string deviceName;
  std::array<u8, VK_UUID_SIZE> pipelineCacheUUID{};
  u32 apiVersion = VK_API_VERSION_1_0;
  u32 driverVersion = 0;
  u32 vendorID = 0;
  u32 deviceID = 0;
  u64 minUniformBufferOffsetAlignment = 1;
  u64 bufferImageGranularity = 1;
  u32 maxTexelBufferElements = 0;
  u32 maxImageDimension2D = 0;
  u32 framebufferColorSampleCounts = 0;
  u32 framebufferDepthSampleCounts = 0;
  std::array<float, 2> pointSizeRange{};
  float maxSamplerAnisotropy = 0;
  u32 subgroupSize = 1;
  u32 driverID = 0;
  /// Those that the device has and the backend uses.
  VkPhysicalDeviceFeatures features{};
  /// Fragment shaders have the operations that the bounding box is reduced with.
  bool shaderSubgroupOperations = false;
};

/// Tells `DriverBugTable` whose driver this is.
void DetectDriver(const GPUInfo& gpu);
}  // namespace Vulkan
