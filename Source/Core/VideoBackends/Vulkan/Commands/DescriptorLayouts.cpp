/*
 * Builds the descriptor set layouts and, from them, the pipeline layouts of draws, utility draws
 * and dispatches. Create settles first what each set contains and then how many consecutive sets
 * each pipeline layout takes, so the second step relies on the results of the first. The binding
 * lists stay in memory after creation, because Offers later compares the needs of a shader with
 * them.
 */
#include "VideoBackends/Vulkan/Commands/DescriptorLayouts.h"

#include <algorithm>

#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
namespace
{
constexpr VkDescriptorType UNIFORMS = VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC;
constexpr VkDescriptorType SAMPLER = VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
constexpr VkDescriptorType TEXELS = VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER;
constexpr VkDescriptorType STORAGE = VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;
constexpr VkDescriptorType IMAGE = VK_DESCRIPTOR_TYPE_STORAGE_IMAGE;

constexpr VkShaderStageFlags VERTEX = VK_SHADER_STAGE_VERTEX_BIT;
constexpr VkShaderStageFlags GEOMETRY = VK_SHADER_STAGE_GEOMETRY_BIT;
constexpr VkShaderStageFlags FRAGMENT = VK_SHADER_STAGE_FRAGMENT_BIT;
constexpr VkShaderStageFlags COMPUTE = VK_SHADER_STAGE_COMPUTE_BIT;

/// Descriptors of one kind, on the next free binding numbers.
struct Run
{
  u32 count;
  VkDescriptorType type;
  VkShaderStageFlags stages;
  bool is_array = false;  // one binding holds them all, and the numbers of the others stay unused
};

// Turns runs into bindings, counting descriptors rather than bindings. An array run of 8 followed
// by a plain run of 8 gives binding 0 with eight descriptors and then bindings 8 to 15 with one
// each. A run with a count of 0 adds nothing and takes no number, which is how optional bindings
// are left out.
std::vector<VkDescriptorSetLayoutBinding> NumberBindings(std::initializer_list<Run> runs)
{
  std::vector<VkDescriptorSetLayoutBinding> bindings;
  u32 first = 0;
  for (const Run& run : runs)
  {
    const u32 step = run.is_array ? run.count : 1;
    for (u32 i = 0; i < run.count; i += step)
      bindings.push_back({first + i, run.type, step, run.stages, nullptr});
    first += run.count;
  }
  return bindings;
}

bool CreateSetLayout(OwnedSetLayout& layout,
                     const std::vector<VkDescriptorSetLayoutBinding>& bindings)
{
  const VkDescriptorSetLayoutCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .bindingCount = u32(bindings.size()),
      .pBindings = bindings.data(),
  };
  return Succeeded(layout.Create(vkCreateDescriptorSetLayout, g_vk_context->Device(), &info),
                   "vkCreateDescriptorSetLayout failed: ");
}
}  // namespace

bool DescriptorLayouts::Create()
{
  // Read once and handed to both steps, so that the stages of the geometry block and the number of
  // sets rest on the same answer.
  const bool expands = g_active_video_settings.ExpandsLinesAndPointsInVertexShader();
  return CreateDescriptorSetLayouts(expands) && CreatePipelineLayouts(expands);
}

bool DescriptorLayouts::CreateDescriptorSetLayouts(bool vertex_shader_expands)
{
  // Zero if the vertex shader doesn't expand lines and points and there are no geometry shaders.
  // The block is then left out, and draws have three uniform blocks instead of four.
  const VkShaderStageFlags geometry_block_readers =
      (vertex_shader_expands ? VERTEX : 0) |
      (g_backend_info.supports_geometry_shaders ? GEOMETRY : 0);
  const u32 geometry_blocks = geometry_block_readers != 0;
  m_draw_uniform_block_count = 3 + geometry_blocks;
  m_has_vertex_storage_binding = g_backend_info.supports_dynamic_vertex_loader;

  using enum SetLayout;
  const auto create = [this](SetLayout layout, std::initializer_list<Run> runs)
  {
    m_bindings[layout] = NumberBindings(runs);
    return CreateSetLayout(m_set_layouts[layout], m_bindings[layout]);
  };
  // The order of the runs decides the binding numbers, so it has to agree with DrawUniformBlock
  // and ComputeBinding. For compute that gives uniforms at 0, samplers at 1 to 8, texel buffers at
  // 9 and 10, and images at 11 to 18. The first failure ends the chain.
  return create(DrawUniforms, {{1, UNIFORMS, FRAGMENT},
                               {2, UNIFORMS, VERTEX | FRAGMENT},
                               {geometry_blocks, UNIFORMS, geometry_block_readers}}) &&
         // The emulated GPU's eight units, and eight for graphics mods, which sample in both
         // stages. One write fills all, so all have the same.
         create(DrawSamplers,
                {{8, SAMPLER, VERTEX | FRAGMENT, true}, {8, SAMPLER, VERTEX | FRAGMENT}}) &&
         create(DrawStorage,
                {{1, STORAGE, FRAGMENT}, {m_has_vertex_storage_binding, STORAGE, VERTEX}}) &&
         create(UtilityUniforms, {{1, UNIFORMS, VERTEX | GEOMETRY | FRAGMENT}}) &&
         create(UtilitySamplers,
                {{NUM_UTILITY_SAMPLERS, SAMPLER, VERTEX | FRAGMENT}, {1, TEXELS, FRAGMENT}}) &&
         create(Compute, {{1, UNIFORMS, COMPUTE},
                          {NUM_UTILITY_SAMPLERS, SAMPLER, COMPUTE},
                          {NUM_COMPUTE_TEXEL_BUFFERS, TEXELS, COMPUTE},
                          {NUM_COMPUTE_IMAGES, IMAGE, COMPUTE}});
}

bool DescriptorLayouts::CreatePipelineLayouts(bool vertex_shader_expands)
{
  // Takes set layouts that follow each other in SetLayout, so the order of those enumerators
  // matters: Utility starts at UtilityUniforms with two sets, which makes UtilitySamplers its set
  // 1.
  const auto create = [this](PipelineLayout layout, SetLayout first_set, u32 set_count)
  {
    std::vector<VkDescriptorSetLayout> sets;
    for (u32 i = 0; i < set_count; ++i)
      sets.push_back(m_set_layouts[SetLayout(u32(first_set) + i)]);
    m_first_sets[layout] = first_set;
    m_set_counts[layout] = set_count;
    const VkPipelineLayoutCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
        .setLayoutCount = set_count,
        .pSetLayouts = sets.data(),
    };
    return m_pipeline_layouts[layout].Create(vkCreatePipelineLayout, g_vk_context->Device(), &info);
  };

  // DrawStorage is the last of the draw sets, so a layout that doesn't need it just stops after
  // two. Uber draws also need it when shaders can fetch the vertices from it.
  const bool draws_store = g_backend_info.supports_bounding_box || vertex_shader_expands;
  const bool uber_draws_store = draws_store || m_has_vertex_storage_binding;
  const struct
  {
    PipelineLayout layout;
    SetLayout first_set;
    u32 set_count;
  } layouts[] = {
      {PipelineLayout::Draw, SetLayout::DrawUniforms, draws_store ? 3u : 2u},
      {PipelineLayout::UberDraw, SetLayout::DrawUniforms, uber_draws_store ? 3u : 2u},
      {PipelineLayout::Utility, SetLayout::UtilityUniforms, 2},
      {PipelineLayout::Compute, SetLayout::Compute, 1},
  };
  for (const auto& [layout, first_set, set_count] : layouts)
  {
    if (!Succeeded(create(layout, first_set, set_count), "vkCreatePipelineLayout failed: "))
      return false;
  }
  return true;
}

bool DescriptorLayouts::Offers(PipelineLayout layout, VkShaderStageFlags stage,
                               const DescriptorUse& use) const
{
  // Without this check a set number past the end would reach the sets of another layout:
  // DrawUniforms plus 3 is UtilityUniforms.
  if (use.set >= m_set_counts[layout])
    return false;
  const auto fits = [&](const VkDescriptorSetLayoutBinding& binding)
  {
    // The binding may hold more descriptors than the shader uses, but not fewer. Numbers swallowed
    // by an array, such as 1 to 7 of DrawSamplers, match no binding.
    return binding.binding == use.binding && binding.descriptorType == use.type &&
           binding.descriptorCount >= use.count && (binding.stageFlags & stage);
  };
  return std::ranges::any_of(m_bindings[SetLayout(u32(m_first_sets[layout]) + use.set)], fits);
}
}  // namespace Vulkan
