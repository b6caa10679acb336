#pragma once

#include "Common/WindowSystemInfo.h"
#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/DXGI.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace D3DCommon
{
/// The buffers that a window shows. A backend derives from it and wraps them as its own textures.
///
/// A failed resize, surface change or mode switch leaves it without buffers. It then does nothing
/// until a later resize or a new surface succeeds. Video thread only.
class SwapChain
{
public:
  static constexpr u32 BUFFER_COUNT = 3;

  virtual ~SwapChain();
  SwapChain(const SwapChain&) = delete;
  SwapChain& operator=(const SwapChain&) = delete;

  // What the active settings ask for.
  static bool WantsStereo();
  static bool WantsHDR();

  /// Null after a failure.
  IDXGISwapChain* GetDXGISwapChain() const { return m_swap_chain.Get(); }
  bool HasBuffers() const { return m_has_buffers; }
  u32 GetWidth() const { return m_width; }
  u32 GetHeight() const { return m_height; }
  AbstractTextureFormat GetFormat() const
  {
    return m_hdr ? m_hdr_texture_format : m_texture_format;
  }
  bool IsHDR() const { return m_hdr; }

  virtual bool Present();

  // These four replace the buffers, which must not be in use.
  /// To the window's size.
  bool ResizeSwapChain();
  bool ChangeSurface(void* surface);
  void SetStereo(bool stereo);
  void SetHDR(bool hdr);

  /// Exclusive fullscreen as it is now.
  bool GetFullscreen() const;
  /// Switches at once. The next `CheckForFullscreenChange` reports it.
  void SetFullscreen(bool fullscreen);
  /// Leaves the switch to the next `CheckForFullscreenChange`.
  void RequestFullscreen(bool fullscreen) { m_fullscreen_request = fullscreen; }
  /// Once a frame. True when fullscreen was gained or lost, which calls for a resize.
  bool CheckForFullscreenChange();

protected:
  /// `device` is a Direct3D 11 device or a Direct3D 12 command queue. The backend goes on with
  /// `CreateSwapChain`.
  SwapChain(const WindowSystemInfo& window_info, IDXGIFactory* factory, IUnknown* device);

  /// HDR is only a wish: a window that can't have it stays as it is.
  bool CreateSwapChain(bool stereo, bool hdr);
  void DestroySwapChain();

  virtual bool CreateSwapChainBuffers() = 0;
  /// Also called when only some of them exist, or none.
  virtual void DestroySwapChainBuffers() = 0;
  /// The buffers are new ones, and the first is the next to be shown. After a resize that has
  /// failed the old ones are wrapped again, and go on where they were.
  virtual void RestartFlipOrder() {}

private:
  static constexpr AbstractTextureFormat m_texture_format = AbstractTextureFormat::RGB10_A2;
  static constexpr AbstractTextureFormat m_hdr_texture_format = AbstractTextureFormat::RGBA16F;

  HWND GetWindow() const { return static_cast<HWND>(m_window_info.render_surface); }
  u32 GetFlags() const { return m_allow_tearing ? DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING : 0; }

  bool IsTearingSupported() const;
  bool CreateFlipModel(bool stereo);
  bool CreateLegacy();
  /// False when the buffers were left in a format that the colour space doesn't have.
  bool TryHDR();
  HRESULT ResizeBuffers(DXGI_FORMAT format);
  bool WrapBuffers();
  void ReleaseBuffers();
  void LeaveFullscreen();
  /// False when the old swap chain is gone and no new one was made.
  bool SwitchMode(bool stereo, bool hdr);

  WindowSystemInfo m_window_info;
  ComPtr<IDXGIFactory> m_factory;
  ComPtr<IDXGISwapChain> m_swap_chain;
  ComPtr<IUnknown> m_device;

  u32 m_width = 1;
  u32 m_height = 1;
  bool m_has_buffers = false;
  bool m_stereo = false;
  bool m_hdr = false;
  bool m_allow_tearing = false;
  bool m_fullscreen = false;  // as last seen
  bool m_fullscreen_request = false;
};
}  // namespace D3DCommon
