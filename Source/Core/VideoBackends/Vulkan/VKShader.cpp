/*
 * Turns shader source or stored SPIR-V into Vulkan objects. Source is joined with its stage's
 * header, compiled and searched for descriptor uses, and then meets the path of stored binaries in
 * CreateShaderObject. Graphics stages keep a shader module, which GetStageInfo hands to pipeline
 * creation; a compute shader becomes a pipeline at once and gives up its module. The SPIR-V words
 * stay in m_code for the life of the object, so GetBinary can return bytes that CreateFromBinary
 * takes back.
 */
#include "VideoBackends/Vulkan/VKShader.h"

#include <algorithm>

#include "Common/Align.h"
#include "Common/EnumMap.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/ShaderSource.h"
#include "VideoCommon/Gfx/BackendValidation.h"
#include "VideoCommon/ShaderGen/Spirv.h"

namespace Vulkan
{
namespace
{
struct StageInfo
{
  VkShaderStageFlagBits bit;
  const std::string_view* header;
  decltype(&Spirv::CompileVertexSource) compile;
};
constexpr Common::EnumMap<StageInfo, ShaderStage::Compute> STAGES{
    StageInfo{VK_SHADER_STAGE_VERTEX_BIT, &GRAPHICS_SHADER_HEADER, Spirv::CompileVertexSource},
    StageInfo{VK_SHADER_STAGE_GEOMETRY_BIT, &GRAPHICS_SHADER_HEADER, Spirv::CompileGeometrySource},
    StageInfo{VK_SHADER_STAGE_FRAGMENT_BIT, &GRAPHICS_SHADER_HEADER, Spirv::CompileFragmentSource},
    StageInfo{VK_SHADER_STAGE_COMPUTE_BIT, &COMPUTE_SHADER_HEADER, Spirv::CompileComputeSource},
};
}  // namespace

std::unique_ptr<VKShader> VKShader::CreateFromSource(ShaderStage stage, std::string_view source,
                                                     ShaderIncludeHandler* includes,
                                                     std::string_view name)
{
  if (stage > ShaderStage::Compute)
    return nullptr;

  // Subgroup operations came to SPIR-V with version 1.3, so the source and the target version have
  // to follow the same flag.
  const bool subgroups = g_vk_context->GPU().shaderSubgroupOperations;
  std::optional<Spirv::Code> code = STAGES[stage].compile(
      BuildVulkanShaderSource(source, *STAGES[stage].header, subgroups), APIType::Vulkan,
      subgroups ? Spirv::Version::V1_3 : Spirv::Version::V1_0, includes);
  // A failed compile also leaves this empty, so the one test below covers both failures.
  std::optional<std::vector<DescriptorUse>> uses = code ? FindDescriptorUses(*code) : std::nullopt;
  if (!uses)
    return nullptr;
  // They would make up a fifth of the disk cache.
  if (!g_backend_validation)
    Spirv::RemoveNames(*code);

  std::unique_ptr<VKShader> shader = CreateShaderObject(stage, std::move(*code), name);
  if (shader)
    shader->m_descriptor_uses = std::move(*uses);
  return shader;
}

std::unique_ptr<VKShader> VKShader::CreateFromBinary(ShaderStage stage, std::span<const u8> binary,
                                                     std::string_view name)
{
  // Whole words give the alignment that pCode needs, and rounding up keeps the copy within bounds:
  // 10 bytes make 3 words, the last two bytes of which stay zero.
  std::vector<u32> code(Common::DivideRoundingUp(binary.size(), sizeof(u32)));
  std::ranges::copy(binary, reinterpret_cast<u8*>(code.data()));
  return CreateShaderObject(stage, std::move(code), name);
}

std::unique_ptr<VKShader> VKShader::CreateShaderObject(ShaderStage stage, std::vector<u32> code,
                                                       std::string_view name)
{
  // The words move into the shader first, because the create info points at its m_code.
  auto shader = std::make_unique<VKShader>(stage, std::move(code));
  const VkShaderModuleCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
      .codeSize = shader->m_code.size() * sizeof(u32),
      .pCode = shader->m_code.data(),
  };
  if (!Succeeded(shader->m_module.Create(vkCreateShaderModule, g_vk_context->Device(), &info),
                 "vkCreateShaderModule failed: "))
    return nullptr;

  // A compute shader has no module left by the time it could be named, so the name goes to its
  // pipeline.
  if (stage != ShaderStage::Compute)
    g_vk_context->NameObject(VK_OBJECT_TYPE_SHADER_MODULE, shader->m_module, name);
  else if (shader->CreateComputePipeline())
    g_vk_context->NameObject(VK_OBJECT_TYPE_PIPELINE, shader->m_compute_pipeline, name);
  else
    return nullptr;
  return shader;
}

VKShader::VKShader(ShaderStage stage, std::vector<u32> code)
    : AbstractShader(stage), m_code(std::move(code))
{
}

VKShader::~VKShader()
{
  // Without a dispatch nothing recorded can refer to the pipeline, and the members free it at once
  // on whichever thread this is. Otherwise the state tracker must forget the shader, and the
  // handle is released to the command buffer manager, which destroys it later.
  if (!m_was_set)
    return;
  StateTracker::GetInstance()->UnbindComputeShader(this);
  g_vk_cmd_manager->DeferPipelineDestruction(m_compute_pipeline.Release());
}

bool VKShader::CreateComputePipeline()
{
  const VkComputePipelineCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
      .stage = GetStageInfo(),
      .layout = g_vk_object_cache->GetLayouts().Get(PipelineLayout::Compute),
      .basePipelineIndex = -1,
  };
  const VkResult result =
      m_compute_pipeline.Create(vkCreateComputePipelines, g_vk_context->Device(),
                                g_vk_object_cache->GetPipelineCache().Get(), 1u, &info);
  // Vulkan needs the module only while the pipeline is being created, so it goes on failure too.
  // GetStageInfo has to be called before this, as it would then return a null module.
  m_module.Reset();
  return Succeeded(result, "vkCreateComputePipelines failed: ");
}

std::vector<u8> VKShader::GetBinary() const
{
  const auto* const bytes = reinterpret_cast<const u8*>(m_code.data());
  return {bytes, bytes + m_code.size() * sizeof(u32)};
}

VkPipelineShaderStageCreateInfo VKShader::GetStageInfo() const
{
  return {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
      .stage = STAGES[m_stage].bit,
      .module = m_module,
      .pName = "main",
  };
}
}  // namespace Vulkan
