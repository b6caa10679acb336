/*
 * Translates an abstract pipeline configuration into a Vulkan graphics pipeline.
 * `VKPipeline::Create` finds a render pass and a layout, has each `Describe` function fill in one
 * part of the create info, and lets the driver build the pipeline through the shared pipeline
 * cache. The constant tables map the emulated GPU's enumerations to Vulkan's by position. Shaders
 * are compared with the layout before the driver sees them, and a failure at any step yields null
 * instead of a pipeline.
 */
#include "VideoBackends/Vulkan/VKPipeline.h"

#include <vector>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/ImageAccess.h"
#include "VideoBackends/Vulkan/VKShader.h"
#include "VideoBackends/Vulkan/VKVertexFormat.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace Vulkan
{
namespace
{
using Common::EnumMap;

// Indexed by usage, so the order must follow the enumeration. `Utility` is the last valid key,
// which is why `Create` turns away anything greater before the lookup.
constexpr EnumMap<PipelineLayout, AbstractPipelineUsage::Utility> LAYOUTS{
    PipelineLayout::Draw, PipelineLayout::UberDraw, PipelineLayout::Utility};

// Indexed by `PrimitiveKind`, in the order of its values: an entry out of place would draw the
// wrong kind of primitive.
constexpr EnumMap<VkPrimitiveTopology, PrimitiveKind::TriangleStrip> TOPOLOGIES{
    VK_PRIMITIVE_TOPOLOGY_POINT_LIST, VK_PRIMITIVE_TOPOLOGY_LINE_LIST,
    VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST, VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP};

// Indexed by `CullMode`, whose last value culls both faces.
constexpr EnumMap<VkCullModeFlags, CullMode::All> CULL_MODES{
    VK_CULL_MODE_NONE, VK_CULL_MODE_BACK_BIT, VK_CULL_MODE_FRONT_BIT, VK_CULL_MODE_FRONT_AND_BACK};

/// The second is for a depth buffer that holds 1 minus the emulated depth.
struct Comparison
{
  // Both do the same test on the emulated depth and differ only in how the buffer stores it.
  VkCompareOp plain, mirrored;
};
// The row is the number of the emulated compare function. Depths 0.2 and 0.6 are stored as 0.8 and
// 0.4 when mirrored, so less becomes greater. Equality, never and always aren't affected by
// mirroring.
constexpr Comparison COMPARISONS[] = {
    {VK_COMPARE_OP_NEVER, VK_COMPARE_OP_NEVER},
    {VK_COMPARE_OP_LESS, VK_COMPARE_OP_GREATER},
    {VK_COMPARE_OP_EQUAL, VK_COMPARE_OP_EQUAL},
    {VK_COMPARE_OP_LESS_OR_EQUAL, VK_COMPARE_OP_GREATER_OR_EQUAL},
    {VK_COMPARE_OP_GREATER, VK_COMPARE_OP_LESS},
    {VK_COMPARE_OP_NOT_EQUAL, VK_COMPARE_OP_NOT_EQUAL},
    {VK_COMPARE_OP_GREATER_OR_EQUAL, VK_COMPARE_OP_LESS_OR_EQUAL},
    {VK_COMPARE_OP_ALWAYS, VK_COMPARE_OP_ALWAYS},
};

// Differs from the destination table in the third and fourth entries: a colour factor refers to
// the other operand, so here it is the destination's colour.
constexpr EnumMap<VkBlendFactor, SrcBlendFactor::InvDstAlpha> SOURCE_FACTORS{
    VK_BLEND_FACTOR_ZERO,      VK_BLEND_FACTOR_ONE,
    VK_BLEND_FACTOR_DST_COLOR, VK_BLEND_FACTOR_ONE_MINUS_DST_COLOR,
    VK_BLEND_FACTOR_SRC_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
    VK_BLEND_FACTOR_DST_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA};

// The third and fourth entries are the source's colour here. The alpha entries name their operand
// outright and are the same in both tables.
constexpr EnumMap<VkBlendFactor, DstBlendFactor::InvDstAlpha> DESTINATION_FACTORS{
    VK_BLEND_FACTOR_ZERO,      VK_BLEND_FACTOR_ONE,
    VK_BLEND_FACTOR_SRC_COLOR, VK_BLEND_FACTOR_ONE_MINUS_SRC_COLOR,
    VK_BLEND_FACTOR_SRC_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
    VK_BLEND_FACTOR_DST_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA};

/// A driver takes it for granted, and may end the process where a mod's shader gets it wrong.
bool FitsLayout(const VKShader& shader, PipelineLayout layout)
{
  // Checks what the shader declares, by stage, set, binding and kind, against what the layout
  // offers. The first mismatch is logged and ends the check.
  for (const DescriptorUse& use : shader.GetDescriptorUses())
  {
    if (g_vk_object_cache->GetLayouts().Offers(layout, shader.GetStageInfo().stage, use))
      continue;
    LogError(LogType::Video,
             "A shader can't be used: it declares '{}' in set {} at binding {}, where there is "
             "nothing of that kind.",
             use.name, use.set, use.binding);
    return false;
  }
  return true;
}

/// Empty when one of the shaders looks for what the layout doesn't have.
std::vector<VkPipelineShaderStageCreateInfo> DescribeStages(const AbstractPipelineConfig& config,
                                                            PipelineLayout layout)
{
  std::vector<VkPipelineShaderStageCreateInfo> stages;
  for (const AbstractShader* shader :
       {config.vertex_shader, config.geometry_shader, config.pixel_shader})
  {
    // A stage may be absent, such as the geometry shader, and is then left out.
    if (!shader)
      continue;
    const auto& stage = static_cast<const VKShader&>(*shader);
    // One misfit discards the stages already gathered, so that the caller can take an empty list
    // as failure.
    if (!FitsLayout(stage, layout))
      return {};
    stages.push_back(stage.GetStageInfo());
  }
  return stages;
}

// Without a format the state has no bindings and no attributes, which suits a vertex shader that
// makes its vertices from the vertex index.
VkPipelineVertexInputStateCreateInfo DescribeVertexInput(const NativeVertexFormat* format)
{
  if (!format)
    return {.sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
  return static_cast<const VKVertexFormat*>(format)->GetVertexInputStateInfo();
}

// Restart is limited to strips. Core Vulkan doesn't allow it for list topologies, where each
// primitive is separate anyway.
VkPipelineInputAssemblyStateCreateInfo DescribeInputAssembly(PrimitiveKind primitive)
{
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
      .topology = TOPOLOGIES[primitive],
      .primitiveRestartEnable =
          g_backend_info.supports_primitive_restart && primitive == PrimitiveKind::TriangleStrip,
  };
}

// With depth clamping, geometry beyond the near or far plane is kept and its depth clamped, where
// otherwise it would be clipped. The line width must be 1 unless the wide lines feature is
// enabled.
VkPipelineRasterizationStateCreateInfo DescribeRasterization(CullMode cull_mode)
{
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .depthClampEnable = g_backend_info.supports_depth_clamp,
      .polygonMode = VK_POLYGON_MODE_FILL,
      .cullMode = CULL_MODES[cull_mode],
      .frontFace = VK_FRONT_FACE_CLOCKWISE,
      .lineWidth = 1.0f,
  };
}

// The sample count is cast directly, which works because Vulkan's flag for a count has that count
// as its value: 4 samples are flag 4. The minimum of 1 asks for shading at each sample, and has
// effect only if sample shading is on.
VkPipelineMultisampleStateCreateInfo DescribeMultisampling(const FramebufferState& state)
{
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
      .rasterizationSamples = VkSampleCountFlagBits(state.sample_count.Value()),
      .sampleShadingEnable = state.per_sample_shading,
      .minSampleShading = 1.0f,
  };
}

// Without support for a reversed depth range the buffer holds the mirrored depth, so a test for
// less is made as greater. The bounds test stays off, so the maximum bound has no effect.
VkPipelineDepthStencilStateCreateInfo DescribeDepth(const DepthState& state)
{
  const auto [plain, mirrored] = COMPARISONS[u32(state.compare_function.Value())];
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO,
      .depthTestEnable = state.test_enabled,
      .depthWriteEnable = state.write_enabled,
      .depthCompareOp = g_backend_info.supports_reversed_depth_range ? plain : mirrored,
      .maxDepthBounds = 1.0f,
  };
}

VkPipelineColorBlendAttachmentState DescribeAttachmentBlending(const BlendingState& state)
{
  // With dual source blending the alpha for blending comes from the shader's second output, so
  // both source alpha factors are switched to it. Other factors pass through unchanged.
  const auto factor = [&](VkBlendFactor single_source)
  {
    if (state.dual_source && single_source == VK_BLEND_FACTOR_SRC_ALPHA)
      return VK_BLEND_FACTOR_SRC1_ALPHA;
    if (state.dual_source && single_source == VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA)
      return VK_BLEND_FACTOR_ONE_MINUS_SRC1_ALPHA;
    return single_source;
  };
  // Reverse subtraction takes the source from the destination: with both factors one, 0.75 in the
  // buffer and 0.25 from the shader give 0.5.
  const auto operation = [](bool subtract)
  { return subtract ? VK_BLEND_OP_REVERSE_SUBTRACT : VK_BLEND_OP_ADD; };

  // Red, green and blue are switched together, alpha on its own. If both are off the mask is 0 and
  // a draw leaves the colour buffer as it is.
  VkColorComponentFlags written = 0;
  if (state.color_write)
    written |= VK_COLOR_COMPONENT_R_BIT | VK_COLOR_COMPONENT_G_BIT | VK_COLOR_COMPONENT_B_BIT;
  if (state.alpha_write)
    written |= VK_COLOR_COMPONENT_A_BIT;
  return {
      .blendEnable = state.blend_enabled,
      .srcColorBlendFactor = factor(SOURCE_FACTORS[state.color_src_factor]),
      .dstColorBlendFactor = factor(DESTINATION_FACTORS[state.color_dst_factor]),
      .colorBlendOp = operation(state.color_subtract),
      .srcAlphaBlendFactor = factor(SOURCE_FACTORS[state.alpha_src_factor]),
      .dstAlphaBlendFactor = factor(DESTINATION_FACTORS[state.alpha_dst_factor]),
      .alphaBlendOp = operation(state.alpha_subtract),
      .colorWriteMask = written,
  };
}

// The result points into `attachments`, which must therefore stay alive until the pipeline is
// created. The blend constants aren't used by any factor in the tables above.
VkPipelineColorBlendStateCreateInfo DescribeBlending(
    const BlendingState& state, std::span<const VkPipelineColorBlendAttachmentState> attachments)
{
  // Where the device lacks logic operations the request is dropped and the ordinary blending
  // applies. Where one is enabled, Vulkan ignores the blending.
  const bool logic = state.logic_op_enabled && g_backend_info.supports_logic_op;
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
      .logicOpEnable = logic,
      // Vulkan numbers the operations as the emulated GPU does.
      .logicOp = logic ? VkLogicOp(state.logic_op.Value()) : VK_LOGIC_OP_CLEAR,
      .attachmentCount = u32(attachments.size()),
      .pAttachments = attachments.data(),
      .blendConstants = {1.0f, 1.0f, 1.0f, 1.0f},
  };
}

// Gives only the counts. The rectangles themselves are dynamic, so their pointers may be null.
constexpr VkPipelineViewportStateCreateInfo ONE_VIEWPORT{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
    .viewportCount = 1,
    .scissorCount = 1,
};
// Being dynamic, these must be set in each command buffer before a draw, but a change of viewport
// or scissor needs no new pipeline.
constexpr VkDynamicState DYNAMIC_STATES[] = {VK_DYNAMIC_STATE_VIEWPORT, VK_DYNAMIC_STATE_SCISSOR};
constexpr VkPipelineDynamicStateCreateInfo LEFT_OPEN{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
    .dynamicStateCount = std::size(DYNAMIC_STATES),
    .pDynamicStates = DYNAMIC_STATES,
};
}  // namespace

std::unique_ptr<VKPipeline> VKPipeline::Create(const AbstractPipelineConfig& config)
{
  // The load operation doesn't matter: a pipeline fits all passes over the same attachments.
  const FramebufferState& target = config.framebuffer_state;
  // Built from the target's formats and sample count, since a pipeline can be used only in render
  // passes compatible with its own.
  const VkRenderPass render_pass = g_vk_object_cache->GetRenderPass(
      {GetVkFormatForHostTextureFormat(target.color_format),
       GetVkFormatForHostTextureFormat(target.depth_format), target.sample_count,
       VK_ATTACHMENT_LOAD_OP_LOAD, target.extra_color_count});
  if (!render_pass)
  {
    Common::ShowWarning(LogType::Video, "Failed to get render pass");
    return nullptr;
  }
  if (config.usage > AbstractPipelineUsage::Utility)
  {
    Common::ShowWarning(LogType::Video, "Unknown pipeline layout.");
    return nullptr;
  }

  const PipelineLayout layout = LAYOUTS[config.usage];
  // Kept in a variable because the create info points to it. The same holds for the other parts
  // below, which must all outlive the creation call.
  const auto stages = DescribeStages(config, layout);
  // The reason was logged by `FitsLayout`. A configuration without any shader ends here as well.
  if (stages.empty())
    return nullptr;
  const auto vertex_input = DescribeVertexInput(config.vertex_format);
  const auto input_assembly = DescribeInputAssembly(config.rasterization_state.primitive_type);
  const auto rasterization = DescribeRasterization(config.rasterization_state.cull_mode);
  const auto multisampling = DescribeMultisampling(target);
  const auto depth = DescribeDepth(config.depth_state);
  // Counts as 1 in the sum below: a colour target with two extra ones gives 3 attachments, a
  // target with depth alone gives 0.
  const bool has_color = target.color_format != AbstractTextureFormat::Undefined;
  // All attachments share one blending state. The number has to match the colour attachments of
  // the render pass.
  const std::vector attachments(has_color + target.extra_color_count,
                                DescribeAttachmentBlending(config.blending_state));
  const auto blending = DescribeBlending(config.blending_state, attachments);
  const VkGraphicsPipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
      .stageCount = u32(stages.size()),
      .pStages = stages.data(),
      .pVertexInputState = &vertex_input,
      .pInputAssemblyState = &input_assembly,
      .pViewportState = &ONE_VIEWPORT,
      .pRasterizationState = &rasterization,
      .pMultisampleState = &multisampling,
      .pDepthStencilState = &depth,
      .pColorBlendState = &blending,
      .pDynamicState = &LEFT_OPEN,
      .layout = g_vk_object_cache->GetLayouts().Get(layout),
      .renderPass = render_pass,
      .basePipelineIndex = -1,
  };
  OwnedPipeline pipeline;
  // Creation goes through the shared cache, so that the driver can reuse earlier compilations. On
  // failure nothing has to be undone, as the handle is still empty.
  if (!Succeeded(pipeline.Create(vkCreateGraphicsPipelines, g_vk_context->Device(),
                                 g_vk_object_cache->GetPipelineCache().Get(), 1u, &info),
                 "vkCreateGraphicsPipelines failed: "))
    return nullptr;
  // The layout is kept with the pipeline, because binding descriptor sets for it needs the same
  // one.
  return std::make_unique<VKPipeline>(config, std::move(pipeline), layout);
}

VKPipeline::VKPipeline(const AbstractPipelineConfig& config, OwnedPipeline pipeline,
                       PipelineLayout layout)
    : AbstractPipeline(config), m_pipeline(std::move(pipeline)), m_layout(layout)
{
}

// A pipeline that was never set is in no command buffer, so its handle can be destroyed at once
// with the member.
VKPipeline::~VKPipeline()
{
  if (!m_was_set)
    return;
  // The tracker must let go of the pointer before the object dies. The handle is then released to
  // the command manager, because submitted work may still use it, and so the member doesn't
  // destroy it too.
  StateTracker::GetInstance()->UnbindPipeline(this);
  g_vk_cmd_manager->DeferPipelineDestruction(m_pipeline.Release());
}
}  // namespace Vulkan
