// The shaders and pipelines with which the video core draws for itself.

#include <fmt/format.h>

#include "Common/Alert.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

namespace VideoCommon
{
namespace
{
using enum ShaderStage;

/// A generator gives no text for what it can't do.
std::unique_ptr<AbstractShader> Compile(ShaderStage stage, std::string_view text,
                                        std::string_view name)
{
  // Missing text and a failed compile both come out as null, so callers need only one check.
  return text.empty() ? nullptr : g_gfx->CreateShaderFromSource(stage, text, nullptr, name);
}

// The entry stays in the map even when `build` gives null. A key that fails on the first call
// therefore returns null on the second without building again. Later insertions don't invalidate
// pointers already handed out, since each object is owned through its own pointer.
template <typename Map, typename Build>
auto* FindOrBuild(Map& map, const typename Map::key_type& key, Build build)
{
  const auto [entry, is_new] = map.try_emplace(key);
  if (is_new)
    entry->second = build();
  return entry->second.get();
}
}  // namespace

AbstractPipelineConfig MakeUtilityPipelineConfig(const AbstractShader* vertex_shader,
                                                 const AbstractShader* geometry_shader,
                                                 const AbstractShader* pixel_shader,
                                                 FramebufferState target)
{
  // The configuration only borrows the shaders, so they must live at least until the pipeline is
  // created from it. The geometry shader may be null.
  return {
      .vertex_shader = vertex_shader,
      .geometry_shader = geometry_shader,
      .pixel_shader = pixel_shader,
      .rasterization_state = RenderState::GetNoCullRasterizationState(PrimitiveKind::Triangles),
      .depth_state = RenderState::GetNoDepthTestingDepthState(),
      .blending_state = RenderState::GetNoBlendingBlendState(),
      .framebuffer_state = target,
      .usage = AbstractPipelineUsage::Utility,
  };
}

// The pixel shader is freed on return, so the finished pipeline must not need that object any
// more. The vertex and geometry shaders belong to the caller.
std::unique_ptr<AbstractPipeline> CompileUtilityPipeline(const AbstractShader* vertex_shader,
                                                         const AbstractShader* geometry_shader,
                                                         std::string_view pixel_text,
                                                         std::string_view name,
                                                         FramebufferState target, DepthState depth)
{
  const auto pixel_shader = Compile(Pixel, pixel_text, name);
  if (!pixel_shader)
    return nullptr;
  AbstractPipelineConfig config =
      MakeUtilityPipelineConfig(vertex_shader, geometry_shader, pixel_shader.get(), target);
  // Replaces the state without depth testing that the shared configuration starts with.
  config.depth_state = depth;
  return g_gfx->CreatePipeline(config);
}

// Needs the API type and the host flags to be set already. A false result makes Initialize fail
// before there is a compiler or a draw cache.
bool ShaderCache::CompileSharedShaders()
{
  m_screen_quad_vs = Compile(Vertex, GenerateScreenQuadVertexShader(), "Screen quad vertex shader");
  m_texture_copy_vs =
      Compile(Vertex, GenerateTextureCopyVertexShader(), "Texture copy vertex shader");
  // The generated buffer is a temporary that lives until the end of this statement, long enough
  // for the compile.
  m_efb_copy_vs = Compile(Vertex, GenerateEfbCopyVertexShader(m_api_type).GetBuffer(),
                          "EFB copy vertex shader");
  m_texture_copy_ps = Compile(Pixel, GenerateTextureCopyPixelShader(), "Texture copy pixel shader");
  m_color_ps = Compile(Pixel, GenerateColorPixelShader(), "Color pixel shader");
  if (!m_screen_quad_vs || !m_texture_copy_vs || !m_efb_copy_vs || !m_texture_copy_ps ||
      !m_color_ps)
  {
    return false;
  }

  m_copy_pipeline = g_gfx->CreatePipeline(
      MakeUtilityPipelineConfig(GetTextureCopyVS(), nullptr, GetTextureCopyPS()));
  // Both are needed. With stereo on but no geometry shaders on the host, the passthrough shaders
  // stay null and the pipelines below are built without that stage.
  const bool stereo = m_host_flags.stereo && m_host_flags.has_geometry_shaders;
  // The order matters: the palette conversions take the texcoord geometry shader, which is null
  // until CompileStereoShaders has made it.
  return m_copy_pipeline && (!stereo || CompileStereoShaders()) &&
         (!m_host_flags.has_texel_buffers || CompilePaletteConversions());
}

bool ShaderCache::CompileStereoShaders()
{
  // For a backend without shaders their text is empty, and that is no failure.
  m_texcoord_gs = g_gfx->CreateShaderFromSource(Geometry, GeneratePassthroughGeometryShader(1, 0),
                                                nullptr, "Texcoord passthrough geometry shader");
  m_color_gs = g_gfx->CreateShaderFromSource(Geometry, GeneratePassthroughGeometryShader(0, 1),
                                             nullptr, "Color passthrough geometry shader");
  if (!m_texcoord_gs || !m_color_gs)
    return false;
  // Differs from the plain copy pipeline only in the geometry stage, which has to pass on the one
  // texture coordinate that the pixel shader reads.
  m_stereo_copy_pipeline = g_gfx->CreatePipeline(MakeUtilityPipelineConfig(
      GetTextureCopyVS(), GetTexcoordPassthroughGS(), GetTextureCopyPS()));
  return m_stereo_copy_pipeline != nullptr;
}

// Built in advance, unlike the pipelines below, which wait for their first use. The first failure
// ends the loop and with it the whole initialization.
bool ShaderCache::CompilePaletteConversions()
{
  for (std::size_t i = 0; i < m_palette_pipelines.size(); i++)
  {
    // The index is the format's value, and GetPaletteConversionPipeline relies on the same order.
    const auto format = TLUTFormat(i);
    m_palette_pipelines[i] =
        CompileUtilityPipeline(GetScreenQuadVS(), GetTexcoordPassthroughGS(),
                               GeneratePaletteConversionPixelShader(format, m_api_type),
                               fmt::format("Palette conversion pixel shader: {}", format));
    if (!m_palette_pipelines[i])
      return false;
  }
  return true;
}

const AbstractPipeline* ShaderCache::GetPaletteConversionPipeline(TLUTFormat format) const
{
  // Keeps the array access in range: 2 passes, 3 gives null. A valid format gives null too when
  // the host has no texel buffers, as nothing was compiled then.
  if (!VERIFY(LogType::Video, static_cast<size_t>(format) < NUM_PALETTE_CONVERSION_SHADERS))
    return nullptr;
  return m_palette_pipelines[std::size_t(format)].get();
}

const AbstractPipeline* ShaderCache::GetEFBCopyToRAMPipeline(const EfbCopyToRamParams& params)
{
  const auto build = [&]
  {
    // Takes no geometry shader even in stereo, and names its target state instead of using the
    // default.
    return CompileUtilityPipeline(
        GetScreenQuadVS(), nullptr, GenerateEncodingShader(params, m_api_type),
        fmt::format("EFB copy to RAM pixel shader: {}", params),
        RenderState::GetColorFramebufferState(AbstractTextureFormat::RGBA8));
  };
  return FindOrBuild(m_copy_to_ram_pipelines, params, build);
}

const AbstractPipeline* ShaderCache::GetEFBCopyToVRAMPipeline(const efb_copy_to_vram_uid_data& uid)
{
  // Captures by reference, which holds because FindOrBuild calls it before returning or not at
  // all. Text and name are thus generated only for a new key.
  const auto build = [&]
  {
    // The geometry shader is null without stereo, and the pipeline then simply lacks that stage.
    return CompileUtilityPipeline(GetEfbCopyVS(), GetTexcoordPassthroughGS(),
                                  GenerateEfbCopyToVramPixelShader(m_api_type, uid).GetBuffer(),
                                  fmt::format("EFB copy to VRAM pixel shader: {}", uid));
  };
  return FindOrBuild(m_copy_to_vram_pipelines, uid, build);
}

const AbstractPipeline* ShaderCache::GetTextureReinterpretPipeline(TextureFormat from,
                                                                   TextureFormat to)
{
  const auto build = [&]
  {
    return CompileUtilityPipeline(
        GetScreenQuadVS(), GetTexcoordPassthroughGS(),
        GenerateTextureReinterpretPixelShader(from, to),
        fmt::format("Texture reinterpret pixel shader: {} to {}", from, to));
  };
  // The pair is ordered, so converting A to B and B to A are two entries. A pair for which the
  // generator has no text keeps its null.
  return FindOrBuild(m_reinterpret_pipelines, {from, to}, build);
}

const AbstractShader* ShaderCache::GetTextureDecodingShader(
    TextureFormat format, std::optional<TLUTFormat> palette_format)
{
  // The shader itself is kept here, not a pipeline, as a compute shader has no vertex or pixel
  // stage to be joined with.
  const auto build = [&]
  {
    const std::string name =
        palette_format
            ? fmt::format("Texture decoding compute shader: {}, {}", format, *palette_format)
            : fmt::format("Texture decoding compute shader: {}", format);
    // Every backend takes compute shaders as GLSL.
    return Compile(Compute, GenerateDecodingShader(format, palette_format, APIType::OpenGL), name);
  };
  return FindOrBuild(m_decoding_shaders, {format, palette_format.value_or(TLUTFormat{})}, build);
}
}  // namespace VideoCommon
