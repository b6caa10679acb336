#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

using namespace Vulkan;  // where the allocator finds the functions that it calls

#define VMA_IMPLEMENTATION
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
