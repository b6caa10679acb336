/*
 * Translates a vertex declaration into Vulkan's vertex input state. The constructor lists the
 * declaration's attributes and appends a description for each, with its format looked up by
 * component type, count and integer flag. GetVertexInputStateInfo then returns pointers to these
 * arrays, so the object must outlive any use of that result and must not be moved meanwhile.
 */
#include "VideoBackends/Vulkan/VKVertexFormat.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoBackends/Shared/VertexAttributes.h"

namespace Vulkan
{
namespace
{
// By `ComponentFormat` and by the number of components.
constexpr VkFormat NORMALIZED_FORMATS[5][4] = {
    {VK_FORMAT_R8_UNORM, VK_FORMAT_R8G8_UNORM, VK_FORMAT_R8G8B8_UNORM, VK_FORMAT_R8G8B8A8_UNORM},
    {VK_FORMAT_R8_SNORM, VK_FORMAT_R8G8_SNORM, VK_FORMAT_R8G8B8_SNORM, VK_FORMAT_R8G8B8A8_SNORM},
    {VK_FORMAT_R16_UNORM, VK_FORMAT_R16G16_UNORM, VK_FORMAT_R16G16B16_UNORM,
     VK_FORMAT_R16G16B16A16_UNORM},
    {VK_FORMAT_R16_SNORM, VK_FORMAT_R16G16_SNORM, VK_FORMAT_R16G16B16_SNORM,
     VK_FORMAT_R16G16B16A16_SNORM},
    {VK_FORMAT_R32_SFLOAT, VK_FORMAT_R32G32_SFLOAT, VK_FORMAT_R32G32B32_SFLOAT,
     VK_FORMAT_R32G32B32A32_SFLOAT},
};
// Rows match those of the table above. Floats have no integer form, so the last row is the same in
// both.
constexpr VkFormat INTEGER_FORMATS[5][4] = {
    {VK_FORMAT_R8_UINT, VK_FORMAT_R8G8_UINT, VK_FORMAT_R8G8B8_UINT, VK_FORMAT_R8G8B8A8_UINT},
    {VK_FORMAT_R8_SINT, VK_FORMAT_R8G8_SINT, VK_FORMAT_R8G8B8_SINT, VK_FORMAT_R8G8B8A8_SINT},
    {VK_FORMAT_R16_UINT, VK_FORMAT_R16G16_UINT, VK_FORMAT_R16G16B16_UINT,
     VK_FORMAT_R16G16B16A16_UINT},
    {VK_FORMAT_R16_SINT, VK_FORMAT_R16G16_SINT, VK_FORMAT_R16G16B16_SINT,
     VK_FORMAT_R16G16B16A16_SINT},
    {VK_FORMAT_R32_SFLOAT, VK_FORMAT_R32G32_SFLOAT, VK_FORMAT_R32G32B32_SFLOAT,
     VK_FORMAT_R32G32B32A32_SFLOAT},
};
}  // namespace

// The base class is initialized first, so the stride is already known when the binding takes it.
VKVertexFormat::VKVertexFormat(const VertexDeclaration& declaration)
    : NativeVertexFormat(declaration), m_binding{0, GetVertexStride(), VK_VERTEX_INPUT_RATE_VERTEX}
{
  for (const VertexAttribute& attribute : ListVertexAttributes(declaration))
    AddAttribute(attribute.location, attribute.layout);
}

VkPipelineVertexInputStateCreateInfo VKVertexFormat::GetVertexInputStateInfo() const
{
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
      .vertexBindingDescriptionCount = 1,
      .pVertexBindingDescriptions = &m_binding,
      .vertexAttributeDescriptionCount = m_num_attributes,
      .pVertexAttributeDescriptions = m_attributes.data(),
  };
}

VkFormat VKVertexFormat::VarToVkFormat(ComponentFormat type, int components, bool integer)
{
  // A bad count falls back to one component, which keeps the column index within 0 to 3.
  if (!VERIFY(LogType::Video, components > 0 && components <= 4))
    components = 1;
  // Types beyond Float use the float row. An integer attribute in row 2 with 3 components gives
  // VK_FORMAT_R16G16B16_UINT.
  const u32 row = u32(std::min(type, ComponentFormat::Float));
  return (integer ? INTEGER_FORMATS : NORMALIZED_FORMATS)[row][components - 1];
}

void VKVertexFormat::AddAttribute(u32 location, const AttributeLayout& attribute)
{
  // Attributes past the sixteenth are left out rather than written beyond the array.
  if (!VERIFY(LogType::Video, m_num_attributes < MAX_VERTEX_ATTRIBUTES))
    return;
  m_attributes[m_num_attributes++] = {
      .location = location,
      .format = VarToVkFormat(attribute.type, attribute.components, attribute.integer),
      .offset = u32(attribute.offset),
  };
}
}  // namespace Vulkan
