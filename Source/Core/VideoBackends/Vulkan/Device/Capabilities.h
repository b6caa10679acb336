#pragma once

#include <span>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

struct VideoBackendInfo;

namespace Vulkan
{
struct GPUInfo;

/// What holds on every device. The rest is off until a device is known.
void FillBackendInfoDefaults(VideoBackendInfo& info);
void FillBackendInfoAdapters(VideoBackendInfo& info, std::span<const VkPhysicalDevice> gpus);
/// Asks for driver bugs, so `DetectDriver` comes first.
void FillBackendInfoFeatures(VideoBackendInfo& info, const GPUInfo& gpu);
void FillBackendInfoMultisampleModes(VideoBackendInfo& info, VkPhysicalDevice device,
                                     const GPUInfo& gpu);
}  // namespace Vulkan
