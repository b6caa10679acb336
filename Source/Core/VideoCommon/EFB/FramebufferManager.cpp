#include "VideoCommon/EFB/FramebufferManager.h"

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/VideoSettings.h"

bool FramebufferManager::Initialize(int internal_resolution)
{
  if (!CreateEFBTargets(internal_resolution))
  {
    Common::ShowWarning(LogType::Video, "Failed to create EFB framebuffer");
    return false;
  }
  return true;
}

Common::Rectangle<int> FramebufferManager::ScaleEFBRectangle(
    const Common::Rectangle<int>& rect) const
{
  return {ScaleEFBCoordinate(rect.left), ScaleEFBCoordinate(rect.top),
          ScaleEFBCoordinate(rect.right), ScaleEFBCoordinate(rect.bottom)};
}

float FramebufferManager::ScaleEFBXFloat(float x) const
{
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
  state.color_format = m_efb_color_texture->GetFormat();
  state.depth_format = m_efb_depth_texture->GetFormat();
  state.sample_count = GetEFBSamples();
  state.per_sample_shading = GetEFBSamples() > 1 && g_active_video_settings.ssaa;
  return state;
}

void FramebufferManager::BindEFBFramebuffer()
{
  g_gfx->SetFramebuffer(m_efb_framebuffer.get());
}

bool FramebufferManager::CreateEFBTargets(int internal_resolution)
{
  const int largest_scale = int(g_backend_info.max_texture_size / EFB_WIDTH);
  m_efb_scale = std::max(std::min(internal_resolution, largest_scale), 1);

  const TextureConfig color{
      .width = m_efb_scale * EFB_WIDTH,
      .height = m_efb_scale * EFB_HEIGHT,
      .layers = g_active_video_settings.stereo_mode == StereoMode::Off ? 1u : 2u,
      .samples = g_active_video_settings.multisamples,
      .format = GetEFBColorFormat(),
      .flags = AbstractTextureFlag_RenderTarget,
  };
  TextureConfig depth = color;
  depth.format = GetEFBDepthFormat();

  m_efb_color_texture = g_gfx->CreateTexture(color, "EFB color texture");
  m_efb_depth_texture = g_gfx->CreateTexture(depth, "EFB depth texture");
  m_efb_convert_color_texture = g_gfx->CreateTexture(color, "EFB convert color texture");
  if (!m_efb_color_texture || !m_efb_depth_texture || !m_efb_convert_color_texture)
    return false;

  m_efb_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_color_texture.get(), m_efb_depth_texture.get());
  m_efb_convert_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_convert_color_texture.get(), m_efb_depth_texture.get());
  if (!m_efb_framebuffer || !m_efb_convert_framebuffer || !CreateResolveTargets())
    return false;

  const float farthest = g_backend_info.supports_reversed_depth_range ? 1.0f : 0.0f;
  g_gfx->SetAndClearFramebuffer(m_efb_framebuffer.get(), {}, farthest);
  Core::System::GetInstance().GetPixelShaderManager().UpdateEfbScaleAndFog();
  return true;
}

bool FramebufferManager::CreateResolveTargets()
{
  TextureConfig config = m_efb_color_texture->GetConfig();
  config.samples = 1;

  if (GetEFBSamples() > 1)
  {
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

  config.format = AbstractTextureFormat::R32F;
  config.flags = AbstractTextureFlag_RenderTarget;
  m_efb_depth_resolve_texture = g_gfx->CreateTexture(config, "EFB depth resolve texture");
  if (!m_efb_depth_resolve_texture)
    return false;
  m_efb_depth_resolve_framebuffer =
      g_gfx->CreateFramebuffer(m_efb_depth_resolve_texture.get(), nullptr);
  return m_efb_depth_resolve_framebuffer != nullptr;
}
