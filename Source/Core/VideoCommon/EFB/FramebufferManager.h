#pragma once

#include <memory>

#include "Common/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/RenderState.h"

/// The host's copy of the EFB: a whole multiple of its size, perhaps with several samples a pixel,
/// and with a layer for each eye. Video thread.
class FramebufferManager
{
public:
  bool Initialize(int internal_resolution);

  int GetEFBScale() const { return m_efb_scale; }
  int ScaleEFBCoordinate(int coordinate) const { return coordinate * m_efb_scale; }
  Common::Rectangle<int> ScaleEFBRectangle(const Common::Rectangle<int>& rect) const;
  float ScaleEFBXFloat(float x) const;
  float ScaleEFBYFloat(float y) const;

  AbstractTexture* GetEFBColorTexture() const { return m_efb_color_texture.get(); }
  AbstractTexture* GetEFBDepthTexture() const { return m_efb_depth_texture.get(); }
  AbstractFramebuffer* GetEFBFramebuffer() const { return m_efb_framebuffer.get(); }
  u32 GetEFBWidth() const { return m_efb_color_texture->GetWidth(); }
  u32 GetEFBHeight() const { return m_efb_color_texture->GetHeight(); }
  u32 GetEFBLayers() const { return m_efb_color_texture->GetLayers(); }
  u32 GetEFBSamples() const { return m_efb_color_texture->GetSamples(); }
  static AbstractTextureFormat GetEFBColorFormat() { return AbstractTextureFormat::RGBA8; }
  static AbstractTextureFormat GetEFBDepthFormat();
  FramebufferState GetEFBFramebufferState() const;

  void BindEFBFramebuffer();

private:
  bool CreateEFBTargets(int internal_resolution);
  bool CreateResolveTargets();

  int m_efb_scale = 1;

  std::unique_ptr<AbstractTexture> m_efb_color_texture;
  std::unique_ptr<AbstractTexture> m_efb_convert_color_texture;
  std::unique_ptr<AbstractTexture> m_efb_depth_texture;
  std::unique_ptr<AbstractTexture> m_efb_color_resolve_texture;
  std::unique_ptr<AbstractTexture> m_efb_depth_resolve_texture;

  std::unique_ptr<AbstractFramebuffer> m_efb_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_convert_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_color_resolve_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_depth_resolve_framebuffer;
};

/// Null while no video backend runs.
inline std::unique_ptr<FramebufferManager> g_framebuffer_manager;
