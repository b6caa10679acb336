/*
 * Collects descriptor writes in a fixed array and submits them together from the destructor, so
 * the scope of the writer decides when the sets are filled.
 */
#include "VideoBackends/Vulkan/Commands/DescriptorWriter.h"

#include "VideoBackends/Vulkan/Device/VulkanContext.h"

namespace Vulkan
{
DescriptorWriter::~DescriptorWriter()
{
  // Also runs when the caller returns early, and then sends what was gathered so far.
  if (m_count != 0)
    vkUpdateDescriptorSets(g_vk_context->Device(), m_count, m_writes.data(), 0, nullptr);
}

void DescriptorWriter::Buffer(VkDescriptorSet set, u32 binding, VkDescriptorType type,
                              const VkDescriptorBufferInfo& buffer)
{
  if (buffer.buffer && buffer.range != 0)
    Add(set, binding, type, 1).pBufferInfo = &buffer;
}

void DescriptorWriter::Images(VkDescriptorSet set, u32 binding, VkDescriptorType type,
                              std::span<const VkDescriptorImageInfo> images)
{
  Add(set, binding, type, images.size()).pImageInfo = images.data();
}

void DescriptorWriter::TexelBuffers(VkDescriptorSet set, u32 binding,
                                    std::span<const VkBufferView> views)
{
  Add(set, binding, VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER, views.size()).pTexelBufferView =
      views.data();
}

// Fields not named here become zero, so a write starts at array element 0 and has null for the
// pointers its caller doesn't set. Draws need the most entries: four uniform blocks, one run of
// samplers and two storage buffers make seven.
VkWriteDescriptorSet& DescriptorWriter::Add(VkDescriptorSet set, u32 binding, VkDescriptorType type,
                                            std::size_t count)
{
  return m_writes[m_count++] = {
             .sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
             .dstSet = set,
             .dstBinding = binding,
             .descriptorCount = u32(count),
             .descriptorType = type,
         };
}
}  // namespace Vulkan
