/*
 * A move-only owner pairs a raw Vulkan handle with the parent it was made from, and the aliases at
 * the end fix the parent type and destroy function for each kind of object. `Create` fills the
 * owner, the conversion operator lends the handle out, and assignment, `Reset` or the destructor
 * gives it back. `destroy` is a reference to a function pointer variable, read only at the moment
 * of destruction. Owners must therefore be emptied while their parent still exists and the entry
 * points are still bound.
 */
#pragma once

#include <utility>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// Owns a handle that `destroy` gives back to the instance or device that made it.
template <typename Parent, typename Handle, auto& destroy>
class Owned
{
public:
  Owned() = default;
  Owned(Owned&& other) noexcept : m_parent(other.m_parent), m_handle(other.Release()) {}
  // Taking the argument by value leaves the old handle in `other` after the swap, and its
  // destructor destroys it when the call ends.
  Owned& operator=(Owned other) noexcept
  {
    std::swap(m_parent, other.m_parent);
    std::swap(m_handle, other.m_handle);
    return *this;
  }
  ~Owned() { Reset(); }

  operator Handle() const { return m_handle; }

  /// Calls a function of the form (parent, arguments, allocation callbacks, result).
  template <typename Function, typename... Args>
  VkResult Create(Function create, Parent parent, Args... args)
  {
    // The old object goes first, so a failed call leaves the owner empty instead of still holding
    // it.
    Reset();
    Handle handle = VK_NULL_HANDLE;
    const VkResult result = create(parent, args..., nullptr, &handle);
    if (result == VK_SUCCESS)
    {
      m_parent = parent;
      m_handle = handle;
    }
    return result;
  }

  void Reset()
  {
    // `Release` empties the member before `destroy` runs, so a second `Reset` finds null and does
    // nothing.
    if (m_handle)
      destroy(m_parent, Release(), nullptr);
  }
  Handle Release() { return std::exchange(m_handle, VK_NULL_HANDLE); }

private:
  Parent m_parent = VK_NULL_HANDLE;
  Handle m_handle = VK_NULL_HANDLE;
};

using OwnedMessenger = Owned<VkInstance, VkDebugUtilsMessengerEXT, vkDestroyDebugUtilsMessengerEXT>;
using OwnedSurface = Owned<VkInstance, VkSurfaceKHR, vkDestroySurfaceKHR>;

using OwnedBufferView = Owned<VkDevice, VkBufferView, vkDestroyBufferView>;
using OwnedCommandPool = Owned<VkDevice, VkCommandPool, vkDestroyCommandPool>;
using OwnedDescriptorPool = Owned<VkDevice, VkDescriptorPool, vkDestroyDescriptorPool>;
using OwnedFence = Owned<VkDevice, VkFence, vkDestroyFence>;
using OwnedPipeline = Owned<VkDevice, VkPipeline, vkDestroyPipeline>;
using OwnedPipelineCache = Owned<VkDevice, VkPipelineCache, vkDestroyPipelineCache>;
using OwnedPipelineLayout = Owned<VkDevice, VkPipelineLayout, vkDestroyPipelineLayout>;
using OwnedQueryPool = Owned<VkDevice, VkQueryPool, vkDestroyQueryPool>;
using OwnedRenderPass = Owned<VkDevice, VkRenderPass, vkDestroyRenderPass>;
using OwnedSampler = Owned<VkDevice, VkSampler, vkDestroySampler>;
using OwnedSemaphore = Owned<VkDevice, VkSemaphore, vkDestroySemaphore>;
using OwnedSetLayout = Owned<VkDevice, VkDescriptorSetLayout, vkDestroyDescriptorSetLayout>;
using OwnedShaderModule = Owned<VkDevice, VkShaderModule, vkDestroyShaderModule>;
using OwnedSwapChain = Owned<VkDevice, VkSwapchainKHR, vkDestroySwapchainKHR>;
}  // namespace Vulkan
