#pragma once

#include <memory>
#include <string_view>

#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/Vulkan/Device/ExtensionList.h"
#include "VideoBackends/Vulkan/Device/GPUInfo.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"
#include "VideoBackends/Vulkan/Device/VulkanInstance.h"

namespace Vulkan
{
/// The instance, the device with its queues, and the memory allocator. It outlives all that is made
/// from the device. Any thread may read it, but only the video thread may call the allocator.
class VulkanContext
{
public:
  /// `surface` may be null. A failure destroys it together with the instance.
  static std::unique_ptr<VulkanContext> MakeContext(OwnedInstance instance, VkPhysicalDevice gpu,
                                                    OwnedSurface& surface, bool enable_debug_utils,
                                                    bool enable_validation_layer, u32 api_version);
  VulkanContext(OwnedInstance instance, VkPhysicalDevice gpu);
  ~VulkanContext();

  VkInstance Instance() const { return m_instance.get(); }
  VkPhysicalDevice PhysicalDevice() const { return m_physical_device; }
  VkDevice Device() const { return m_device; }
  VmaAllocator Allocator() const { return m_allocator; }
  VkQueue GraphicsQueue() const { return m_graphics_queue; }
  u32 GraphicsQueueFamily() const { return m_graphics_queue_family; }
  /// Null without a surface.
  VkQueue PresentQueue() const { return m_present_queue; }
  u32 PresentQueueFamily() const { return m_present_queue_family; }
  const GPUInfo& GPU() const { return m_gpu_info; }
  bool HasDeviceExtension(std::string_view name) const;

  /// For debuggers and the validation layer.
  void NameObject(VkObjectType type, const void* handle, std::string_view name) const;

private:
  void CreateDebugMessenger();
  bool SelectQueueFamilies(VkSurfaceKHR surface);
  bool SelectDeviceExtensions(bool surface_in_use);
  bool CreateDevice(VkSurfaceKHR surface, bool enable_validation_layer);
  bool CreateAllocator(u32 instance_version);

  const OwnedInstance m_instance;
  OwnedMessenger m_debug_messenger;
  const VkPhysicalDevice m_physical_device;
  const GPUInfo m_gpu_info;
  VkDevice m_device = VK_NULL_HANDLE;
  VmaAllocator m_allocator = VK_NULL_HANDLE;
  VkQueue m_graphics_queue = VK_NULL_HANDLE;
  u32 m_graphics_queue_family = 0;
  VkQueue m_present_queue = VK_NULL_HANDLE;
  u32 m_present_queue_family = 0;
  ExtensionList m_enabled_device_extensions;
};

extern Common::GlobalOwner<VulkanContext> g_vk_context;
}  // namespace Vulkan
