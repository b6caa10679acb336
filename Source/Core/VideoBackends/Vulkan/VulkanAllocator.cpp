#define VMA_IMPLEMENTATION
#include "VideoBackends/Vulkan/VulkanAllocator.h"
