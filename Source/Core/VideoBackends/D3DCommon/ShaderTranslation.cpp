/*
 * Carries a shader from GLSL to HLSL text by way of SPIR-V. A header with binding macros and HLSL
 * names is put before the source, glslang compiles the two together, and SPIRV-Cross writes HLSL
 * for the level's shader model. Geometry shaders skip both steps. An empty result at either step
 * ends the chain and is passed up to the caller.
 */
#include "VideoBackends/D3DCommon/ShaderTranslation.h"

#include <spirv_cross/spirv_hlsl.hpp>

#include "Common/Log.h"
#include "VideoBackends/Shared/ShaderDialect.h"

namespace D3DCommon
{
namespace
{
// A binding becomes the number of a register. glslang knows `#include` by the second extension
// only.
constexpr std::string_view GRAPHICS_HEADER = R"(
  // Target GLSL 4.5.
  #version 450 core

  #extension GL_ARB_shading_language_include : enable
  #extension GL_GOOGLE_include_directive : enable

  #define ATTRIBUTE_LOCATION(x) layout(location = x)
  #define FRAGMENT_OUTPUT_LOCATION(x) layout(location = x)
  #define FRAGMENT_OUTPUT_LOCATION_INDEXED(x, y) layout(location = x, index = y)
  #define UBO_BINDING(packing, x) layout(packing, binding = (x - 1))
  #define SAMPLER_BINDING(x) layout(binding = x)
  #define TEXEL_BUFFER_BINDING(x) layout(binding = x)
  #define SSBO_BINDING(x) layout(binding = (x + 2))
  #define VARYING_LOCATION(x) layout(location = x)
  #define FORCE_EARLY_Z layout(early_fragment_tests) in

  // hlsl to glsl function translation
)" HLSL_NAMES "\n  #define API_D3D 1\n";

// Uniform buffers are numbered from 1 in the sources but registers from 0, so `UBO_BINDING`
// subtracts one: 1 becomes b0. Compute shaders get an image macro, and none for storage buffers,
// attributes or outputs.
constexpr std::string_view COMPUTE_HEADER = R"(
  // Target GLSL 4.5.
  #version 450 core
  #extension GL_GOOGLE_include_directive : enable
  // All resources are packed into one descriptor set for compute.
  #define UBO_BINDING(packing, x) layout(packing, binding = (x - 1))
  #define SAMPLER_BINDING(x) layout(binding = x)
  #define TEXEL_BUFFER_BINDING(x) layout(binding = x)
  #define IMAGE_BINDING(format, x) layout(format, binding = x)

  // hlsl to glsl function translation
)" HLSL_NAMES "\n  #define API_D3D 1\n";
}  // namespace

std::optional<std::string> TranslateToHLSL(D3D_FEATURE_LEVEL level, ShaderStage stage,
                                           std::string_view source, ShaderIncludeHandler* includes)
{
  // Must come first, since `CompileGlslToSpirv()` has nothing for this stage and the shader would
  // be taken for a failure.
  if (stage == ShaderStage::Geometry)
    return std::string(source);
  std::optional<Spirv::Code> code = CompileGlslToSpirv(stage, source, includes);
  return code ? ConvertSpirvToHLSL(std::move(*code), level) : std::nullopt;
}

std::optional<Spirv::Code> CompileGlslToSpirv(ShaderStage stage, std::string_view source,
                                              ShaderIncludeHandler* includes)
{
  const auto compile = [&](auto compile_stage, std::string_view header)
  {
    // Header and source are arguments and not the format string, so their braces are left alone.
    // Version 1.0 is also what the disassembler in Shader.cpp is set to.
    return compile_stage(fmt::format("{}{}", header, source), APIType::D3D, Spirv::Version::V1_0,
                         includes);
  };
  switch (stage)
  {
    case ShaderStage::Vertex:
      return compile(Spirv::CompileVertexSource, GRAPHICS_HEADER);
    case ShaderStage::Pixel:
      return compile(Spirv::CompileFragmentSource, GRAPHICS_HEADER);
    case ShaderStage::Compute:
      return compile(Spirv::CompileComputeSource, COMPUTE_HEADER);
    // A geometry shader arrives here when a refused one is being dumped.
    default:
      return std::nullopt;
  }
}

std::optional<std::string> ConvertSpirvToHLSL(Spirv::Code code, D3D_FEATURE_LEVEL level)
{
  // SPIRV-Cross reports what it cannot express by throwing; callers expect an empty result.
  try
  {
    spirv_cross::CompilerHLSL compiler(std::move(code));
    spirv_cross::CompilerHLSL::Options options;
    options.shader_model = GetShaderModel(level);
    compiler.set_hlsl_options(options);
    return compiler.compile();
  }
  catch (const spirv_cross::CompilerError& error)
  {
    LogError(LogType::Video, "Failed to translate a shader to HLSL: {}", error.what());
    return std::nullopt;
  }
}

u32 GetShaderModel(D3D_FEATURE_LEVEL level)
{
  switch (level)
  {
    case D3D_FEATURE_LEVEL_10_0:
      return 40;
    case D3D_FEATURE_LEVEL_10_1:
      return 41;
    // Model 5.0 serves 11_0 and whatever lies above it.
    default:
      return 50;
  }
}
}  // namespace D3DCommon
