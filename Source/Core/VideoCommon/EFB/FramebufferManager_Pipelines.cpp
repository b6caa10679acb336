// The pipelines with which the framebuffer manager works on the EFB.

#include <fmt/core.h>

#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Registers/EFBReinterpretType.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

using RenderState::GetColorFramebufferState;
using VideoCommon::CompileUtilityPipeline;
using VideoCommon::MakeUtilityPipelineConfig;

namespace
{
/// For the first layer alone: the guest knows one eye.
std::unique_ptr<AbstractPipeline> CompileCopy(AbstractTextureFormat target)
{
  // The null is the geometry shader, without which only one layer is drawn. `target` must be the
  // format of the texture that FillPeekCacheTile draws into.
  return g_gfx->CreatePipeline(MakeUtilityPipelineConfig(
      g_shader_cache->GetTextureCopyVS(), nullptr, g_shader_cache->GetTextureCopyPS(),
      GetColorFramebufferState(target)));
}

/// Writes the vertices' colour or depth, or both, whatever is there.
std::unique_ptr<AbstractPipeline> CompileFill(AbstractPipelineConfig config, bool color, bool alpha,
                                              bool depth)
{
  // `config` is a copy, so what is set here doesn't leak into the caller's next pipeline.
  config.blending_state.color_write = color;
  config.blending_state.alpha_write = alpha;
  // Otherwise the depth state stays as the caller gave it.
  if (depth)
    config.depth_state = RenderState::GetAlwaysWriteDepthState();
  return g_gfx->CreatePipeline(config);
}
}  // namespace

bool FramebufferManager::CompileReadbackPipelines()
{
  // These two formats must match those that CreatePeekCaches gives its textures.
  m_color_peek_cache.copy_pipeline = CompileCopy(GetEFBColorFormat());
  m_depth_peek_cache.copy_pipeline = CompileCopy(AbstractTextureFormat::R32F);

  FramebufferState whole_pixels = GetEFBFramebufferState();
  // The restore shader runs once for each pixel, and all the samples that are covered get its
  // result. Only this local state changes, so the other EFB pipelines keep their own setting.
  whole_pixels.per_sample_shading = false;
  m_efb_restore_pipeline = CompileUtilityPipeline(
      g_shader_cache->GetScreenQuadVS(), g_shader_cache->GetTexcoordPassthroughGS(),
      GenerateEfbRestorePixelShader(), "EFB restore pixel shader", whole_pixels,
      RenderState::GetAlwaysWriteDepthState());

  // With one sample and a D32F depth buffer, no resolve pipeline is compiled. Any other depth
  // format needs one even with a single sample, to turn the depth into R32F.
  const bool resolves = GetEFBSamples() > 1 || GetEFBDepthFormat() != AbstractTextureFormat::D32F;
  return m_color_peek_cache.copy_pipeline && m_depth_peek_cache.copy_pipeline &&
         m_efb_restore_pipeline && (!resolves || CompileResolvePipelines());
}

// Depth gets a pipeline in every case that comes here. With several samples its shader is made for
// that number of them, so another sample count needs a new pipeline. With one sample a plain copy
// into R32F is enough.
bool FramebufferManager::CompileResolvePipelines()
{
  const bool multisampled = GetEFBSamples() > 1;
  m_efb_depth_resolve_pipeline = CompileUtilityPipeline(
      g_shader_cache->GetTextureCopyVS(), g_shader_cache->GetTexcoordPassthroughGS(),
      multisampled ? GenerateDepthResolvePixelShader(GetEFBSamples())
                   : GenerateTextureCopyPixelShader(),
      "Depth resolve pixel shader", GetColorFramebufferState(AbstractTextureFormat::R32F));
  // Colour needs no shader where there is one sample, or where the host can resolve part of a
  // texture by itself. The colour pipeline is then left unset, which isn't a failure.
  if (!multisampled || g_backend_info.supports_partial_multisample_resolve)
    return m_efb_depth_resolve_pipeline != nullptr;

  m_efb_color_resolve_pipeline = CompileUtilityPipeline(
      g_shader_cache->GetTextureCopyVS(), g_shader_cache->GetTexcoordPassthroughGS(),
      GenerateColorResolvePixelShader(GetEFBSamples()), "Color resolve pixel shader",
      GetColorFramebufferState(GetEFBColorFormat()));
  return m_efb_depth_resolve_pipeline && m_efb_color_resolve_pipeline;
}

bool FramebufferManager::CompileConversionPipelines()
{
  // The index is the number of the EFBReinterpretType, 0 to 5. The first failure ends the loop and
  // leaves the later entries as they were.
  for (u32 i = 0; i < m_format_conversion_pipelines.size(); i++)
  {
    const auto type = EFBReinterpretType(i);
    m_format_conversion_pipelines[i] = CompileUtilityPipeline(
        g_shader_cache->GetScreenQuadVS(), g_shader_cache->GetTexcoordPassthroughGS(),
        GenerateFramebufferConversionPixelShader(type, GetEFBSamples()),
        fmt::format("Framebuffer conversion pixel shader {}", type), GetEFBFramebufferState());
    if (!m_format_conversion_pipelines[i])
      return false;
  }
  return true;
}

bool FramebufferManager::CompileClearPipelines()
{
  const auto vertex_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Vertex, GenerateClearVertexShader(), nullptr, "Clear vertex shader");
  if (!vertex_shader)
    return false;

  // The config only points to the vertex shader, which this function owns, so the shader must live
  // until the loop has made all the pipelines.
  const AbstractPipelineConfig config =
      MakeUtilityPipelineConfig(vertex_shader.get(), g_shader_cache->GetColorPassthroughGS(),
                                g_shader_cache->GetColorPS(), GetEFBFramebufferState());
  // The three bits of i go through every combination, in the order of GetClearPipeline's
  // arguments: 5 is 101 in binary, so colour and depth are written but alpha isn't, and it lands
  // at [1][0][1].
  for (int i = 0; i < 8; i++)
  {
    // As bools these become 0 or 1. The bare result of `i & 4` would be 4, beyond the end of the
    // array.
    const bool color = i & 4, alpha = i & 2, depth = i & 1;
    m_clear_pipelines[color][alpha][depth] = CompileFill(config, color, alpha, depth);
    if (!m_clear_pipelines[color][alpha][depth])
      return false;
  }
  return true;
}

bool FramebufferManager::CompilePokePipelines()
{
  VertexDeclaration declaration;
  declaration.stride = sizeof(EFBPokeVertex);
  // The four components are x, y, depth and point_size, read as one vector from the start of the
  // vertex. These fields must therefore stay first and in this order in EFBPokeVertex. The colour
  // follows them at byte 16.
  declaration.position = {.type = ComponentFormat::Float, .components = 4, .enable = true};
  declaration.colors[0] = {.type = ComponentFormat::UnsignedByte,
                           .components = 4,
                           .offset = offsetof(EFBPokeVertex, color),
                           .enable = true};
  m_poke_vertex_format = g_gfx->CreateNativeVertexFormat(declaration);
  const auto vertex_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Vertex, GenerateEfbPokeVertexShader(), nullptr, "EFB poke vertex shader");
  if (!m_poke_vertex_format || !vertex_shader)
    return false;

  AbstractPipelineConfig config =
      MakeUtilityPipelineConfig(vertex_shader.get(), g_shader_cache->GetColorPassthroughGS(),
                                g_shader_cache->GetColorPS(), GetEFBFramebufferState());
  // The config doesn't own the format; the member does, and keeps it after this function returns.
  config.vertex_format = m_poke_vertex_format.get();
  // AddPoke asks the same question to choose between one vertex and six. It depends on the EFB's
  // layers, so m_efb_config must be set before this runs.
  if (PokesArePoints())
    config.rasterization_state.primitive_type = PrimitiveKind::Points;
  // A colour poke replaces alpha too and leaves depth alone, while a depth poke writes nothing but
  // depth. That is why each can leave a filler in the vertex field it doesn't use.
  m_color_poke_pipeline = CompileFill(config, true, true, false);
  m_depth_poke_pipeline = CompileFill(config, false, false, true);
  return m_color_poke_pipeline && m_depth_poke_pipeline;
}
