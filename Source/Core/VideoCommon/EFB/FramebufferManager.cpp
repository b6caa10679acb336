/*
 * Owns the textures that stand for the embedded frame buffer at a whole multiple of its size, and
 * replaces them when the scale changes. Color has a twin of the same layout: a change of pixel
 * format is drawn from one into the other, and the two swap roles. Users who need single-sampled
 * data get it from the resolve methods, which return the live texture where that will do. Before
 * the contents are converted or replaced, waiting pokes are flushed; afterwards the peek caches
 * are invalidated or rebuilt, because they hold copies of the old pixels.
 */
#include "VideoCommon/EFB/FramebufferManager.h"

#include <utility>

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Registers/EFBReinterpretType.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
bool OrAlert(bool succeeded, std::string_view failure)
{
  // Returns its argument, so that calls can be chained with && and the first failure both warns
  // and ends the chain.
  if (!succeeded)
    Common::ShowWarning(LogType::Video, "{}", Common::TranslateString(failure));
  return succeeded;
}

EFBReinterpretType FindReinterpretation(PixelFormat from, PixelFormat to)
{
  using enum EFBReinterpretType;
  // The formats must differ, which SetPixelFormat has checked: RGB8_Z24 to itself would come out
  // as RGB8ToRGB565. A source that is neither of the first two counts as RGB565.
  if (from == PixelFormat::RGB8_Z24)
    return to == PixelFormat::RGBA6_Z24 ? RGB8ToRGBA6 : RGB8ToRGB565;
  if (from == PixelFormat::RGBA6_Z24)
    return to == PixelFormat::RGB8_Z24 ? RGBA6ToRGB8 : RGBA6ToRGB565;
  return to == PixelFormat::RGB8_Z24 ? RGB565ToRGB8 : RGB565ToRGBA6;
}
}  // namespace

FramebufferManager::FramebufferManager() = default;
FramebufferManager::~FramebufferManager() = default;

bool FramebufferManager::Initialize(int internal_resolution)
{
  // A negative setting counts as 0.
  m_efb_access_tile_size = std::max(g_active_video_settings.efb_access_tile_size, 0);
  m_frame_end_hook = Core::System::GetInstance().GetVideoEvents().frame_end.AddHook(
      [this]
      {
        AgePeekCacheTiles();
        InvalidatePeekCaches(false);  // a deferred invalidation waits no longer than its frame
      });

  // A resolution of 0 asks g_presenter for the scale, so the presenter must exist by then.
  m_wanted_scale = ChooseScale(internal_resolution);
  return OrAlert(CreateEFBTargets(m_wanted_scale), "Failed to create EFB framebuffer") &&
         OrAlert(CreatePeekCaches(), "Failed to create EFB readback framebuffer") &&
         OrAlert(CompileReadbackPipelines(), "Failed to compile EFB readback pipelines") &&
         OrAlert(CompileConversionPipelines(), "Failed to compile EFB conversion pipelines") &&
         OrAlert(CompileClearPipelines(), "Failed to compile EFB clear pipelines") &&
         OrAlert(CompilePokePipelines(), "Failed to compile EFB poke pipelines");
}

void FramebufferManager::FollowScale()
{
  const int resolution = g_active_video_settings.internal_resolution;
  // A minimised window keeps its EFB.
  if (resolution == 0 && g_presenter->GetDrawRect().IsEmpty())
    return;
  const int scale = ChooseScale(resolution);
  // Compared with the wanted scale, not the one in use. If 8 failed and the EFB fell back to 1,
  // the next call finds 8 again and does nothing, instead of failing anew each time.
  if (std::exchange(m_wanted_scale, scale) != scale)
    RecreateEFBTargets();
}

int FramebufferManager::ChooseScale(int internal_resolution)
{
  // The width is the larger side, so it alone sets the limit: 16384 over 640 gives 25.
  const int largest = int(g_backend_info.max_texture_size / EFB_WIDTH);
  const int wanted =
      internal_resolution == 0 ? int(g_presenter->ComputeAutoScale()) : internal_resolution;
  // The lower bound is applied last, so the scale is at least 1 whatever the limit or the
  // presenter says.
  return std::max(std::min(wanted, largest), 1);
}

void FramebufferManager::RecreateEFBTargets()
{
  // Queued draws and pokes belong to the old targets and must reach them before those are
  // destroyed.
  g_vertex_manager->Flush();
  FlushEFBPokes();
  InvalidatePeekCaches(true);

  // Tried with the wanted scale, then with 1. Each try first clears away what a failed one left
  // behind, and if both fail DestroyTargets leaves nothing half-built.
  const auto recreate = [this](int scale)
  {
    DestroyTargets();
    g_gfx->WaitForGPUIdle();  // what it still draws into keeps its memory
    return CreateEFBTargets(scale) && CreatePeekCaches();
  };
  // What failed was most likely too large.
  if (!OrAlert(recreate(m_wanted_scale), "Failed to recreate EFB framebuffer") && !recreate(1))
    DestroyTargets();

  // The copies have the old scale, and so have viewport, scissor and constants.
  g_texture_cache->InvalidateAll();
  MarkAllRegistersChanged();
}

Common::Rectangle<int> FramebufferManager::ScaleEFBRectangle(
    const Common::Rectangle<int>& rect) const
{
  return {ScaleEFBCoordinate(rect.left), ScaleEFBCoordinate(rect.top),
          ScaleEFBCoordinate(rect.right), ScaleEFBCoordinate(rect.bottom)};
}

float FramebufferManager::ScaleEFBXFloat(float x) const
{
  // Fractions survive: at a scale of 3, 10.5 becomes 31.5.
  return x * (float(GetEFBWidth()) / float(EFB_WIDTH));
}

float FramebufferManager::ScaleEFBYFloat(float y) const
{
  return y * (float(GetEFBHeight()) / float(EFB_HEIGHT));
}

AbstractTextureFormat FramebufferManager::GetEFBDepthFormat()
{
  return DriverBugTable::HasBug(DriverBugTable::Bug::BrokenD32FClear)
             ? AbstractTextureFormat::D24_S8
             : AbstractTextureFormat::D32F;
}

FramebufferState FramebufferManager::GetEFBFramebufferState() const
{
  FramebufferState state;
  state.color_format = GetEFBColorFormat();
  state.depth_format = GetEFBDepthFormat();
  state.sample_count = GetEFBSamples();
  // Shading per sample is asked for only where a pixel has more than one.
  state.per_sample_shading = GetEFBSamples() > 1 && g_active_video_settings.ssaa;
  return state;
}

void FramebufferManager::BindEFBFramebuffer()
{
  // Without an EFB the current framebuffer stays bound.
  if (HasEFB())
    g_gfx->SetFramebuffer(m_efb_framebuffer.get());
}

// On failure, what has been created so far stays in the members, and clearing it is up to the
// caller.
bool FramebufferManager::CreateEFBTargets(int scale)
{
  m_efb_scale = scale;
  m_efb_config = {
      .width = m_efb_scale * EFB_WIDTH,
      .height = m_efb_scale * EFB_HEIGHT,
      .layers = g_active_video_settings.stereo_mode == StereoMode::Off ? 1u : 2u,
      .samples = g_active_video_settings.multisamples,
      .format = GetEFBColorFormat(),
      .flags = AbstractTextureFlag_RenderTarget,
  };
  const TextureConfig& color = m_efb_config;
  // Size, layers and samples must match the color texture, as both are attached to one
  // framebuffer.
  TextureConfig depth = color;
  depth.format = GetEFBDepthFormat();

  m_efb_color_texture = g_gfx->CreateTexture(color, "EFB color texture");
  m_efb_depth_texture = g_gfx->CreateTexture(depth, "EFB depth texture");
  // Has the same configuration as the color texture, because ReinterpretPixelData swaps the two.
  m_efb_convert_color_texture = g_gfx->CreateTexture(color, "EFB convert color texture");
  if (!m_efb_color_texture || !m_efb_depth_texture || !m_efb_convert_color_texture)
    return false;

  // Both framebuffers share the one depth texture, so a color conversion leaves depth in place and
  // needs no copy of it.
  m_efb_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_color_texture.get(), m_efb_depth_texture.get());
  m_efb_convert_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_convert_color_texture.get(), m_efb_depth_texture.get());
  if (!m_efb_framebuffer || !m_efb_convert_framebuffer || !CreateResolveTargets())
    return false;

  const float farthest = g_backend_info.supports_reversed_depth_range ? 1.0f : 0.0f;
  g_gfx->SetAndClearFramebuffer(m_efb_framebuffer.get(), {}, farthest);
  // Only now, as the pixel shaders' constants depend on the new scale.
  Core::System::GetInstance().GetPixelShaderManager().UpdateEfbScaleAndFog();
  return true;
}

bool FramebufferManager::CreateResolveTargets()
{
  TextureConfig config = m_efb_config;
  config.samples = 1;

  if (GetEFBSamples() > 1)
  {
    // A host that can't resolve just a part has to draw the region instead, which needs a render
    // target. Whether the framebuffer exists is what ResolveEFBColorTexture later goes by.
    const bool resolves_by_drawing = !g_backend_info.supports_partial_multisample_resolve;
    config.flags = resolves_by_drawing ? u32(AbstractTextureFlag_RenderTarget) : 0;
    m_efb_color_resolve_texture = g_gfx->CreateTexture(config, "EFB color resolve texture");
    if (!m_efb_color_resolve_texture)
      return false;
    if (resolves_by_drawing)
    {
      m_efb_color_resolve_framebuffer =
          g_gfx->CreateFramebuffer(m_efb_color_resolve_texture.get(), nullptr);
      if (!m_efb_color_resolve_framebuffer)
        return false;
    }
  }

  // Made even with one sample, because ResolveEFBDepthTexture also draws into it to turn another
  // depth format into R32F. The flags are set again since the color branch may have cleared them.
  config.format = AbstractTextureFormat::R32F;
  config.flags = AbstractTextureFlag_RenderTarget;
  m_efb_depth_resolve_texture = g_gfx->CreateTexture(config, "EFB depth resolve texture");
  if (!m_efb_depth_resolve_texture)
    return false;
  m_efb_depth_resolve_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_depth_resolve_texture.get(), nullptr);
  return m_efb_depth_resolve_framebuffer != nullptr;
}

void FramebufferManager::DestroyTargets()
{
  for (EFBPeekCache* cache : {&m_color_peek_cache, &m_depth_peek_cache})
  {
    cache->readback_texture.reset();
    cache->framebuffer.reset();
    cache->texture.reset();
  }
  // Framebuffers go before the textures they refer to. Resetting an empty pointer does nothing, so
  // this also works on targets that were only partly created.
  for (auto* framebuffer : {&m_efb_framebuffer, &m_efb_convert_framebuffer,
                            &m_efb_color_resolve_framebuffer, &m_efb_depth_resolve_framebuffer})
  {
    framebuffer->reset();
  }
  for (auto* texture : {&m_efb_color_texture, &m_efb_convert_color_texture, &m_efb_depth_texture,
                        &m_efb_color_resolve_texture, &m_efb_depth_resolve_texture})
  {
    texture->reset();
  }
}

AbstractTexture* FramebufferManager::ResolveEFBColorTexture(const Rect& region)
{
  // The live texture itself, not a copy: later draws change what the caller sees.
  if (GetEFBSamples() == 1)
    return m_efb_color_texture.get();

  // Only this rectangle of the resolve texture is brought up to date, and the caller may not rely
  // on the rest.
  const Rect rect = region.ClampedTo(m_efb_color_texture->GetRect());
  if (m_efb_color_resolve_framebuffer)
  {
    DrawRegion(m_efb_color_texture.get(), rect, m_efb_color_resolve_framebuffer.get(), rect,
               m_efb_color_resolve_pipeline.get(), RenderState::GetPointSamplerState());
  }
  else
  {
    // A resolve handles one layer, and stereo has two.
    for (u32 layer = 0; layer < GetEFBLayers(); layer++)
      m_efb_color_resolve_texture->ResolveFromTexture(m_efb_color_texture.get(), rect, layer, 0);
    m_efb_color_resolve_texture->FinishRendering();
  }
  return m_efb_color_resolve_texture.get();
}

AbstractTexture* FramebufferManager::ResolveEFBDepthTexture(const Rect& region, bool force_r32f)
{
  // With one sample, D24_S8 is returned as it is unless R32F is forced, and D32F in either case.
  // With more samples the depth is drawn into the R32F texture whatever the flag says.
  if (GetEFBSamples() == 1 &&
      (!force_r32f || m_efb_depth_texture->GetFormat() == AbstractTextureFormat::D32F))
  {
    return m_efb_depth_texture.get();
  }

  const Rect rect = region.ClampedTo(m_efb_depth_texture->GetRect());
  DrawRegion(m_efb_depth_texture.get(), rect, m_efb_depth_resolve_framebuffer.get(), rect,
             m_efb_depth_resolve_pipeline.get(), RenderState::GetPointSamplerState());
  return m_efb_depth_resolve_texture.get();
}

void FramebufferManager::DrawRegion(AbstractTexture* source, const Rect& source_rect,
                                    AbstractFramebuffer* target, const Rect& target_rect,
                                    const AbstractPipeline* pipeline, const SamplerState& sampler)
{
  g_gfx->BeginUtilityDrawing();
  // Rendering into the source must be finished before the pass samples it, as it must be for the
  // target before anyone reads the result.
  source->FinishRendering();
  const auto uniforms =
      TextureCopyUniforms::ForRegion(source_rect, source->GetWidth(), source->GetHeight());
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
  // Discards the target's whole former content, not just target_rect, so nothing outside the
  // rectangle may still be needed.
  g_gfx->SetAndDiscardFramebuffer(target);
  g_gfx->DrawTexturePass(target_rect, pipeline, source, sampler);
  target->GetColorTexture()->FinishRendering();
  g_gfx->EndUtilityDrawing();
}

void FramebufferManager::SetPixelFormat(PixelFormat format)
{
  // A format beyond RGB565_Z16 is ignored and the current one stays, which also keeps
  // FindReinterpretation to formats it knows.
  if (format > PixelFormat::RGB565_Z16 || format == m_color_format)
    return;
  // Waiting pokes were meant for the old format and have to be in the buffer before its bits are
  // read anew.
  FlushEFBPokes();
  g_efb_interface->ReinterpretPixelData(FindReinterpretation(m_color_format, format));
  // Set last, since the conversion is chosen by the old format.
  m_color_format = format;
}

bool FramebufferManager::ReinterpretPixelData(EFBReinterpretType type)
{
  // The enum's value is the index, so the pipelines must be stored in its order.
  const AbstractPipeline* const pipeline = m_format_conversion_pipelines[u32(type)].get();
  if (!pipeline || !HasEFB())
    return false;

  g_gfx->BeginUtilityDrawing();
  m_efb_color_texture->FinishRendering();
  // Nothing may be discarded: its depth is the live one.
  g_gfx->SetFramebuffer(m_efb_convert_framebuffer.get());
  g_gfx->DrawTexturePass(m_efb_framebuffer->GetRect(), pipeline, m_efb_color_texture.get(),
                         RenderState::GetPointSamplerState());

  // Texture and framebuffer swap together, so that m_efb_framebuffer goes on drawing into
  // m_efb_color_texture. The converted pixels become the EFB without being copied back, and the
  // old texture is the target of the next conversion.
  std::swap(m_efb_color_texture, m_efb_convert_color_texture);
  std::swap(m_efb_framebuffer, m_efb_convert_framebuffer);
  g_gfx->EndUtilityDrawing();
  // The cached pixels were read before the conversion.
  InvalidatePeekCaches(true);
  return true;
}
