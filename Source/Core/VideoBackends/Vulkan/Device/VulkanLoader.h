#pragma once

#include <source_location>
#include <string_view>

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan_core.h>

// All that the next header needs of Xlib, whose own macros would break our enumerations.
typedef struct _XDisplay Display;
typedef unsigned long Window;
typedef unsigned long VisualID;
#include <vulkan/vulkan_xlib.h>

#include "Common/Log.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocatorNames.h"

VK_DEFINE_HANDLE(VmaAllocator)
VK_DEFINE_HANDLE(VmaAllocation)

namespace Vulkan
{
// Each function is a variable of its own name, null until bound. They are bound and cleared while
// no other thread uses Vulkan. Outside this namespace they would take the place of the functions
// that another part of the program links.
#define VULKAN_ENTRY_POINT(name, level, need) extern PFN_##name name;
#include "VideoBackends/Vulkan/Device/VulkanEntryPoints.inl"
#undef VULKAN_ENTRY_POINT

bool OpenVulkanLoaderLibrary();
/// Opens the library if it is closed, and closes it again if it lacks a required function.
bool BindVulkanModuleEntryPoints();
bool BindVulkanInstanceEntryPoints(VkInstance instance);
bool BindVulkanDeviceEntryPoints(VkDevice device);
void ClearVulkanEntryPoints();
void ReleaseVulkanLoaderLibrary();

const char* VkResultToString(VkResult result);
void LogFailedVulkanCall(Common::Log::LogLevel level, std::string_view function, int line,
                         VkResult result, std::string_view message);

/// Whether `result` is VK_SUCCESS. Any other is logged as an error of the calling function.
bool Succeeded(VkResult result, std::string_view message,
               std::source_location place = std::source_location::current());
}  // namespace Vulkan
