/*
 * Runs a shader text through the Vulkan backend's own preparation and compiler, so that tests can
 * judge the resulting SPIR-V without a GPU.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "VideoBackends/Vulkan/ShaderSource.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/ShaderGen/Spirv.h"

/// What the Vulkan backend would do with a text, without a device.
inline std::optional<Spirv::Code> CompileAsVulkan(ShaderStage stage, std::string_view source,
                                                  bool subgroups = false,
                                                  ShaderIncludeHandler* includes = nullptr)
{
  // Indexed by the value of ShaderStage, so the order must follow that enum: vertex, geometry,
  // pixel, compute.
  constexpr decltype(&Spirv::CompileVertexSource) COMPILERS[] = {
      Spirv::CompileVertexSource, Spirv::CompileGeometrySource, Spirv::CompileFragmentSource,
      Spirv::CompileComputeSource};
  const std::string text = Vulkan::BuildVulkanShaderSource(source,
                                                           stage == ShaderStage::Compute
                                                               ? Vulkan::COMPUTE_SHADER_HEADER
                                                               : Vulkan::GRAPHICS_SHADER_HEADER,
                                                           subgroups);
  // Subgroup operations need SPIR-V 1.3. A call through a pointer has no default arguments, so all
  // four are given.
  return COMPILERS[u32(stage)](text, APIType::Vulkan,
                               subgroups ? Spirv::Version::V1_3 : Spirv::Version::V1_0, includes);
}
