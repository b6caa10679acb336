/*
 * Draws the picture to the current framebuffer through one or two passes. The first pass corrects
 * and resamples, and the second runs the user's shader, or the default one that copies. `Blit`
 * uses both only if there is a user's shader and the first is wanted; the first then draws into an
 * intermediary texture that the second reads. Shaders depend on the options and pipelines on the
 * target's format and the stereo mode, so the builders run in the order pixel shaders, vertex
 * shaders, pipelines. A pass without a pipeline is left out.
 */
#include "VideoCommon/Present/PostProcessor.h"

#include <algorithm>
#include <cstring>

#include "Common/Alert.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Present/PostProcessingShaderText.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// Holds linear light, also beyond white.
constexpr AbstractTextureFormat HDR_FORMAT = AbstractTextureFormat::RGBA16F;
/// How bright 1.0 is in such a window.
constexpr float SDR_WHITE_NITS = 80.0f;

// Besides calling for the first pass, this decides the size of the intermediary texture.
bool Resamples()
{
  return g_active_video_settings.resampling_method > 0;
}

// Two floats take 8 of the 16 bytes and the rest stays zero, just where the shader declares
// padding. What exceeds the slot is not copied.
template <typename T>
void FillSlot(std::span<u8> slot, const std::vector<T>& values)
{
  std::ranges::fill(slot, 0);
  std::copy_n(reinterpret_cast<const u8*>(values.data()),
              std::min(values.size() * sizeof(T), slot.size()), slot.begin());
}
}  // namespace

PostProcessor::PostProcessor()
{
  m_stopwatch.Start();
}

PostProcessor::~PostProcessor() = default;

// The format may still be undefined. Then only the shaders are built, and the first `Blit` makes
// the pipelines.
bool PostProcessor::Initialize(AbstractTextureFormat target_format)
{
  m_target_format = target_format;
  return BuildAll();
}

void PostProcessor::RebuildAll()
{
  for (Pass* const pass : {&m_prepass, &m_user_pass})
  {
    // The pipeline goes before the shaders it was made from, whatever order the assignment below
    // would take.
    pass->pipeline.reset();
    *pass = {};
  }
  BuildAll();
}

// Keeps the shaders, which do not depend on the target's format.
bool PostProcessor::RebuildPipelines()
{
  m_prepass.pipeline.reset();
  m_user_pass.pipeline.reset();
  return BuildPipelines();
}

bool PostProcessor::BuildAll()
{
  // The pixel shaders come first: they decide which options there are.
  return BuildPixelShaders() && BuildVertexShaders() && BuildPipelines();
}

bool PostProcessor::BuildPixelShaders()
{
  // Without this file the first pass has no shader and hence no pipeline, and `Blit` does without
  // it. That does not count as a failure.
  if (std::string text; LoadPostProcessingShaderText("default_pre_post_process", "", &text))
  {
    m_prepass.pixel_shader =
        g_gfx->CreateShaderFromSource(ShaderStage::Pixel, MakePixelHeader({}) + text, nullptr,
                                      "Default post-processing pixel shader");
    m_prepass.uniforms.resize(GetUniformBlockSize(0));
  }

  m_shader_config.Load(g_active_video_settings.post_processing_shader);
  // The default shader is compiled only if the user's fails, so the result is false only when both
  // do.
  return CompileUserPixelShader(
             m_shader_config.m_includes.get(),
             fmt::format("User post-processing pixel shader: {}", m_shader_config.m_shader_name)) ||
         ReplaceUserShader();
}

bool PostProcessor::CompileUserPixelShader(ShaderIncludeHandler* includes, std::string_view name)
{
  const PostProcessingShaderConfig& config = m_shader_config;
  m_user_pass.pixel_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Pixel, MakePixelHeader(config.m_options) + config.m_shader_text, includes, name);
  // The buffer must match the block declared in the shader: three options need 144 + 3 * 16 = 192
  // bytes.
  m_user_pass.uniforms.resize(GetUniformBlockSize(config.m_options.size()));
  return m_user_pass.pixel_shader != nullptr;
}

/// By the default one, after an alert.
bool PostProcessor::ReplaceUserShader()
{
  // The warning comes first, because `UseDefaultShader` clears the name that it shows.
  Common::ShowWarning(LogType::Video, "Failed to compile user post-processing shader {}",
                      m_shader_config.m_shader_name);
  m_shader_config.UseDefaultShader();
  return CompileUserPixelShader(nullptr, "Default user post-processing pixel shader");
}

bool PostProcessor::BuildVertexShaders()
{
  // The two stages of a pass must declare the very same block.
  const auto compile = [](const PostProcessingOptions& options, std::string_view name)
  {
    return g_gfx->CreateShaderFromSource(ShaderStage::Vertex,
                                         MakeUniformBlock(options) + MakePostProcessingVertexBody(),
                                         nullptr, name);
  };
  m_prepass.vertex_shader = compile({}, "Default post-processing vertex shader");
  m_user_pass.vertex_shader = compile(m_shader_config.m_options, "Post-processing vertex shader");
  if (m_prepass.vertex_shader && m_user_pass.vertex_shader)
    return true;

  Common::ShowWarning(LogType::Video, "Failed to compile post-processing vertex shader");
  // If one fails, both go, so that no pass can get a pipeline.
  m_prepass.vertex_shader.reset();
  m_user_pass.vertex_shader.reset();
  return false;
}

bool PostProcessor::BuildPipelines()
{
  // The pipelines have to wait for a format. `Blit` finds that its framebuffer's differs from this
  // one and calls again.
  if (m_target_format == AbstractTextureFormat::Undefined)
    return true;

  const auto build = [](Pass& pass, AbstractTextureFormat format, bool draws_both_eyes)
  {
    // The pipeline stays null, which callers take to mean that the pass is not available.
    if (!pass.vertex_shader || !pass.pixel_shader)
      return;
    pass.pipeline = g_gfx->CreatePipeline(VideoCommon::MakeUtilityPipelineConfig(
        pass.vertex_shader.get(),
        draws_both_eyes ? g_shader_cache->GetTexcoordPassthroughGS() : nullptr,
        pass.pixel_shader.get(), RenderState::GetColorFramebufferState(format)));
  };

  const StereoMode stereo = g_active_video_settings.stereo_mode;
  const bool window_has_layers = g_gfx->UIRequiresGeometryShader();
  // In these modes the user's shader reads both eyes from the intermediary texture, so the first
  // pass must fill both layers even if the window has only one.
  const bool user_shader_joins_eyes =
      HasUserShader() && (stereo == StereoMode::Anaglyph || stereo == StereoMode::Passive);
  // Before a user's shader the first pass draws into the intermediary texture and must have its
  // format; alone it draws to the target.
  build(m_prepass, HasUserShader() ? HDR_FORMAT : m_target_format,
        window_has_layers || user_shader_joins_eyes);
  build(m_user_pass, m_target_format, window_has_layers);
  // Only the second pass decides the result; a missing first pass is tolerated.
  if (m_user_pass.pipeline || !HasUserShader())
    return m_user_pass.pipeline != nullptr;

  // OpenGL finds some faults, such as a missing `main`, only when it links the program.
  m_prepass.pipeline.reset();
  // The first pass was set up to feed the user's shader and must now be built to draw to the
  // target. The vertex shaders are compiled again because the default shader has no options, which
  // changes the block.
  return ReplaceUserShader() && BuildVertexShaders() && BuildPipelines();
}

bool PostProcessor::IsDefaultPassWanted() const
{
  return g_active_video_settings.correct_color_space || g_active_video_settings.correct_gamma ||
         m_target_format == HDR_FORMAT || Resamples();
}

void PostProcessor::Blit(const Rect& target, const Rect& source_rect,
                         const AbstractTexture* source_texture, int source_layer)
{
  // A pipeline is tied to the format of its target, so a change, for instance to an HDR window,
  // calls for new ones.
  const AbstractTextureFormat format = g_gfx->GetCurrentFramebuffer()->GetColorFormat();
  if (format != m_target_format)
  {
    m_target_format = format;
    RebuildPipelines();
  }

  // `DrawPass` binds the source to both units, so a shader can read the same picture filtered
  // through `samp0` and unfiltered through `samp1`.
  g_gfx->SetSamplerState(0, RenderState::GetLinearSamplerState());
  g_gfx->SetSamplerState(1, RenderState::GetPointSamplerState());

  // A negative layer asks for all of them. The uniform then starts at 0, and the intermediary
  // texture gets as many layers as the source.
  Source source{source_texture, source_rect, std::max(source_layer, 0)};
  const bool with_default_pass = m_prepass.pipeline && IsDefaultPassWanted();
  if (with_default_pass && HasUserShader())
    source = DrawIntermediary(source, source_layer < 0 ? source_texture->GetLayers() : 1);
  else
    DestroyIntermediary();

  // The first pass is final only if no user's shader follows. In the other cases the second one
  // is, and reads either the intermediary texture or the source itself.
  Pass& final_pass = with_default_pass && !HasUserShader() ? m_prepass : m_user_pass;
  if (final_pass.pipeline)
    DrawPass(final_pass, source, target, false);
}

/// Answers what the user's shader is to read.
PostProcessor::Source PostProcessor::DrawIntermediary(const Source& source, u32 layers)
{
  // When resampling, the first pass already scales to the size in the window, so the user's shader
  // works on final pixels. Otherwise the source's own size is kept.
  const Rect& size = Resamples() ? g_presenter->GetDrawRect() : source.rect;
  if (!PrepareIntermediary({.width = u32(size.GetWidth()),
                            .height = u32(size.GetHeight()),
                            .layers = layers,
                            .samples = source.texture->GetSamples(),
                            .format = HDR_FORMAT,
                            .flags = AbstractTextureFlag_RenderTarget}))
  {
    // The user's shader then reads the uncorrected source, which is better than no picture.
    return source;
  }

  AbstractFramebuffer* const final_framebuffer = g_gfx->GetCurrentFramebuffer();
  const Rect whole = m_intermediary_texture->GetRect();
  g_gfx->SetFramebuffer(m_intermediary_framebuffer.get());
  DrawPass(m_prepass, source, whole, true);
  // `DrawPass` draws to whatever framebuffer is current, so the caller's must be back before the
  // final pass.
  g_gfx->SetFramebuffer(final_framebuffer);
  m_intermediary_texture->FinishRendering();
  // The wanted layer has been copied to the start of the new texture, so its old number no longer
  // applies.
  return {m_intermediary_texture.get(), whole, 0};
}

// Keeps the texture as long as size, layers, samples and format are unchanged. A negative size has
// become a huge unsigned one by now and is turned down by the limit.
bool PostProcessor::PrepareIntermediary(const TextureConfig& config)
{
  if (m_intermediary_framebuffer && m_intermediary_texture->GetConfig() == config)
    return true;

  DestroyIntermediary();
  // A cropped picture reaches beyond the window, by any amount.
  if (std::min(config.width, config.height) == 0 ||
      std::max(config.width, config.height) > g_backend_info.max_texture_size)
  {
    return false;
  }
  m_intermediary_texture = g_gfx->CreateTexture(config, "Intermediary post process texture");
  if (m_intermediary_texture)
    m_intermediary_framebuffer = g_gfx->CreateFramebuffer(m_intermediary_texture.get(), nullptr);
  return m_intermediary_framebuffer != nullptr;
}

void PostProcessor::DestroyIntermediary()
{
  // The framebuffer refers to the texture and so is released first.
  m_intermediary_framebuffer.reset();
  m_intermediary_texture.reset();
}

void PostProcessor::DrawPass(Pass& pass, const Source& source, const Rect& target,
                             bool intermediary)
{
  const AbstractFramebuffer* const framebuffer = g_gfx->GetCurrentFramebuffer();
  g_gfx->SetTexture(0, source.texture);
  g_gfx->SetTexture(1, source.texture);
  // Only the user's pass has option slots; the buffer of the first pass ends after the 140 fixed
  // bytes.
  FillUniformBuffer(source, framebuffer->GetRect(), g_presenter->GetDrawRect(), pass.uniforms,
                    &pass == &m_user_pass, intermediary);
  g_vertex_manager->UploadUtilityUniforms(pass.uniforms.data(), u32(pass.uniforms.size()));
  g_gfx->SetViewportAndScissor(g_gfx->ConvertFramebufferRectangle(target, framebuffer));
  g_gfx->SetPipeline(pass.pipeline.get());
  g_gfx->Draw(0, 3);
}

void PostProcessor::FillUniformBuffer(const Source& source, const Rect& target, const Rect& window,
                                      std::span<u8> buffer, bool with_options, bool intermediary)
{
  const VideoSettings& settings = g_active_video_settings;
  const float width = float(source.texture->GetWidth());
  const float height = float(source.texture->GetHeight());
  // `src_rect` is in fractions of the source: in a texture 640 wide, a left edge of 160 and a
  // width of 320 give 0.25 and 0.5. The two output flags follow the final target even while the
  // intermediary texture is drawn; `intermediary_buffer` tells the shader which case it is.
  const PostProcessingUniforms fixed{
      .resolution = ToResolution(source.texture->GetWidth(), source.texture->GetHeight()),
      .target_resolution = ToResolution(target.GetWidth(), target.GetHeight()),
      .window_resolution = ToResolution(window.GetWidth(), window.GetHeight()),
      .src_rect = {float(source.rect.left) / width, float(source.rect.top) / height,
                   float(source.rect.GetWidth()) / width, float(source.rect.GetHeight()) / height},
      .src_layer = source.layer,
      .time = u32(m_stopwatch.ElapsedMilliseconds()),
      .graphics_api = s32(g_backend_info.api_type),
      .intermediary_buffer = intermediary,
      .resampling_method = settings.resampling_method,
      .correct_color_space = settings.correct_color_space,
      .game_color_space = settings.game_color_space,
      .correct_gamma = settings.correct_gamma,
      .game_gamma = settings.game_gamma,
      .sdr_display_gamma_sRGB = settings.sdr_display_gamma_srgb,
      .sdr_display_custom_gamma = settings.sdr_display_custom_gamma,
      .linear_space_output = m_target_format == HDR_FORMAT,
      .hdr_output = m_target_format == HDR_FORMAT,
      .hdr_paper_white_nits = settings.hdr_paper_white_nits,
      .hdr_sdr_white_nits = SDR_WHITE_NITS,
  };
  // Nothing checks the size here; the builders must have resized the buffer before.
  std::memcpy(buffer.data(), &fixed, sizeof(fixed));
  if (!with_options)
    return;

  // The map's order is also that of the declarations, so the third option lies at 144 + 2 * 16 =
  // 176 in both.
  std::size_t offset = FIRST_OPTION_SLOT;
  for (auto& it : m_shader_config.m_options)
  {
    const std::span<u8> slot = buffer.subspan(offset, OPTION_SLOT_SIZE);
    offset += OPTION_SLOT_SIZE;
    switch (it.second.m_kind)
    {
      case PostProcessingOption::Kind::Bool:
        // A bool goes in as an int of 0 or 1, which is what `OptionEnabled` compares with 0.
        FillSlot<s32>(slot, {it.second.m_bool_state});
        break;
      case PostProcessingOption::Kind::Float:
        ASSERT(LogType::Video, it.second.m_float_values.size() <= 4);
        FillSlot(slot, it.second.m_float_values);
        break;
      case PostProcessingOption::Kind::Integer:
        ASSERT(LogType::Video, it.second.m_integer_values.size() <= 4);
        FillSlot(slot, it.second.m_integer_values);
        break;
    }
    // The options are written at every draw of the user's pass, whatever the flags say; this only
    // records that the buffer has the current values.
    it.second.m_dirty = false;
  }
  m_shader_config.m_options_dirty = false;
}
