#pragma once

#include <array>
#include <span>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// Gathers the writes of one bind and hands them to the device in one call when it goes. What they
/// point to must live until then. A write of several descriptors runs on into the next bindings.
class DescriptorWriter
{
public:
  DescriptorWriter() = default;
  ~DescriptorWriter();
  DescriptorWriter(const DescriptorWriter&) = delete;
  DescriptorWriter& operator=(const DescriptorWriter&) = delete;

  /// Leaves the binding unwritten when there is no buffer, or nothing of it.
  void Buffer(VkDescriptorSet set, u32 binding, VkDescriptorType type,
              const VkDescriptorBufferInfo& buffer);
  void Images(VkDescriptorSet set, u32 binding, VkDescriptorType type,
              std::span<const VkDescriptorImageInfo> images);
  void TexelBuffers(VkDescriptorSet set, u32 binding, std::span<const VkBufferView> views);

private:
  VkWriteDescriptorSet& Add(VkDescriptorSet set, u32 binding, VkDescriptorType type,
                            std::size_t count);

  std::array<VkWriteDescriptorSet, 8> m_writes;
  u32 m_count = 0;
};
}  // namespace Vulkan
