#pragma once

// The allocator calls Vulkan by the functions' names, and so through the loader's variables.
#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

#define VMA_STATIC_VULKAN_FUNCTIONS 1
#define VMA_DYNAMIC_VULKAN_FUNCTIONS 0
#define VMA_VULKAN_VERSION 1002000
#include <vk_mem_alloc.h>
