#pragma once

#include <vector>

#include "Common/EnumMap.h"
#include "VideoBackends/Vulkan/DescriptorUses.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"

namespace Vulkan
{
constexpr u32 NUM_DRAW_SAMPLERS = 16;
constexpr u32 NUM_UTILITY_SAMPLERS = 8;  // also of compute shaders
constexpr u32 NUM_COMPUTE_TEXEL_BUFFERS = 2;
constexpr u32 NUM_COMPUTE_IMAGES = 8;

/// The bindings of `SetLayout::DrawUniforms`.
enum class DrawUniformBlock : u32
{
  Pixel = 0,
  Vertex = 1,
  CustomPixel = 2,
  Geometry = 3,
};

/// The first bindings of each kind in `SetLayout::Compute`.
namespace ComputeBinding
{
constexpr u32 Uniforms = 0;
constexpr u32 Samplers = 1;
constexpr u32 TexelBuffers = Samplers + NUM_UTILITY_SAMPLERS;
constexpr u32 Images = TexelBuffers + NUM_COMPUTE_TEXEL_BUFFERS;
}  // namespace ComputeBinding

enum class SetLayout : u8
{
  DrawUniforms,
  DrawSamplers,
  DrawStorage,  // the bounding box, and the vertices for shaders that fetch them
  UtilityUniforms,
  UtilitySamplers,  // and one texel buffer behind them
  Compute,
};

enum class PipelineLayout : u8
{
  Draw,
  UberDraw,
  Utility,
  Compute,
};

/// Where shaders find their resources. The layouts follow the capabilities and settings at the
/// start, and stay as they are until the end, so any thread may read them.
class DescriptorLayouts
{
public:
  bool Create();

  VkDescriptorSetLayout Get(SetLayout layout) const { return m_set_layouts[layout]; }
  VkPipelineLayout Get(PipelineLayout layout) const { return m_pipeline_layouts[layout]; }
  u32 GetSetCount(PipelineLayout layout) const { return m_set_counts[layout]; }
  /// Whether shaders of that stage find there what they look for.
  bool Offers(PipelineLayout layout, VkShaderStageFlags stage, const DescriptorUse& use) const;
  /// Without the geometry block where no shader could read it.
  u32 GetDrawUniformBlockCount() const { return m_draw_uniform_block_count; }
  bool HasVertexStorageBinding() const { return m_has_vertex_storage_binding; }

private:
  bool CreateDescriptorSetLayouts(bool vertex_shader_expands);
  bool CreatePipelineLayouts(bool vertex_shader_expands);

  Common::EnumMap<OwnedSetLayout, SetLayout::Compute> m_set_layouts;
  Common::EnumMap<OwnedPipelineLayout, PipelineLayout::Compute> m_pipeline_layouts;
  Common::EnumMap<SetLayout, PipelineLayout::Compute> m_first_sets;
  Common::EnumMap<u32, PipelineLayout::Compute> m_set_counts;
  Common::EnumMap<std::vector<VkDescriptorSetLayoutBinding>, SetLayout::Compute> m_bindings;
  u32 m_draw_uniform_block_count = 0;
  bool m_has_vertex_storage_binding = false;
};
}  // namespace Vulkan
