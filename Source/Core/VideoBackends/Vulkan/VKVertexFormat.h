/*
 * Holds the vertex binding and attribute descriptions that a graphics pipeline is created with,
 * filled once on construction.
 */
#pragma once

#include <array>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace Vulkan
{
class VKVertexFormat final : public NativeVertexFormat
{
public:
  explicit VKVertexFormat(const VertexDeclaration& declaration);

  /// Points into this object.
  VkPipelineVertexInputStateCreateInfo GetVertexInputStateInfo() const;

private:
  static constexpr u32 MAX_VERTEX_ATTRIBUTES = 16;

  static VkFormat VarToVkFormat(ComponentFormat type, int components, bool integer);
  void AddAttribute(u32 location, const AttributeLayout& attribute);

  const VkVertexInputBindingDescription m_binding;
  std::array<VkVertexInputAttributeDescription, MAX_VERTEX_ATTRIBUTES> m_attributes{};
  // Also the index of the next free entry. Entries from here on stay zeroed and are not passed to
  // Vulkan.
  u32 m_num_attributes = 0;
};
}  // namespace Vulkan
