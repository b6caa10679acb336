#define VMA_IMPLEMENTATION
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
