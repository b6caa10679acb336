/*
 * Keeps the DXGI swap chain of one window through creation, mode changes, resizing and fullscreen.
 * Creation tries the flip model, then the older kind, switches to HDR buffers if asked, and ends
 * by having the buffers wrapped through `CreateSwapChainBuffers()`. Wrapped buffers must be
 * released before the chain is resized or dropped. A change of surface, stereo or HDR makes a new
 * chain, while a change of size keeps the old one. `m_has_buffers` tells whether there is
 * something to present.
 */
#include "VideoBackends/D3DCommon/SwapChain.h"

#include "Common/Alert.h"
#include "Common/HRWrap.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoCommon/VideoSettings.h"

namespace D3DCommon
{
using Common::HRWrapFormatter;

SwapChain::SwapChain(const WindowSystemInfo& window_info, IDXGIFactory* factory, IUnknown* device)
    : m_window_info(window_info), m_factory(factory), m_device(device)
{
}

// Fullscreen must end in the body, while `m_swap_chain` still holds the chain; the member lets go
// of it afterwards.
SwapChain::~SwapChain()
{
  LeaveFullscreen();
}

bool SwapChain::WantsStereo()
{
  return g_active_video_settings.stereo_mode == StereoMode::QuadBuffer;
}

bool SwapChain::WantsHDR()
{
  return g_active_video_settings.hdr_output;
}

bool SwapChain::CreateSwapChain(bool stereo, bool hdr)
{
  if (RECT client; GetClientRect(GetWindow(), &client))
  {
    m_width = u32(client.right - client.left);
    m_height = u32(client.bottom - client.top);
  }
  m_stereo = m_hdr = false;

  const bool flip_model = CreateFlipModel(stereo);
  // The second attempt runs only if the first failed, and has shown its own warning when it
  // returns false.
  if (!flip_model && !CreateLegacy())
    return false;
  RestartFlipOrder();

  // Whoever owns the window decides about fullscreen.
  const HRESULT hr = m_factory->MakeWindowAssociation(
      GetWindow(), DXGI_MWA_NO_WINDOW_CHANGES | DXGI_MWA_NO_ALT_ENTER);
  if (FAILED(hr))
    LogWarning(LogType::Video, "MakeWindowAssociation() failed: {}", HRWrapFormatter::format(hr));

  m_stereo = stereo;
  // HDR is tried only on the flip model, and doing without it is no failure: `TryHDR()` returns
  // false only if it cannot bring back the normal format. It must run before `WrapBuffers()`, as a
  // resize demands that no buffer is in use.
  const bool format_fits = !hdr || !flip_model || TryHDR();
  if (format_fits && WrapBuffers())
    return true;

  Common::ShowWarning(LogType::Video, "Failed to create swap chain buffers");
  m_swap_chain.Reset();
  return false;
}

bool SwapChain::IsTearingSupported() const
{
  ComPtr<IDXGIFactory5> factory;
  s32 allowed = 0;
  return SUCCEEDED(m_factory.As(&factory)) &&
         SUCCEEDED(factory->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &allowed,
                                                sizeof(allowed))) &&
         allowed != 0;
}

bool SwapChain::CreateFlipModel(bool stereo)
{
  ComPtr<IDXGIFactory2> factory;
  if (FAILED(m_factory.As(&factory)))
    return false;
  m_allow_tearing = IsTearingSupported();

  // Older systems know only the second.
  for (const auto effect : {DXGI_SWAP_EFFECT_FLIP_DISCARD, DXGI_SWAP_EFFECT_FLIP_SEQUENTIAL})
  {
    const DXGI_SWAP_CHAIN_DESC1 desc{
        .Width = m_width,
        .Height = m_height,
        .Format = GetDXGIFormatForAbstractFormat(m_texture_format, false),
        .Stereo = stereo,
        .SampleDesc = {.Count = 1},
        .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
        .BufferCount = BUFFER_COUNT,
        .Scaling = DXGI_SCALING_STRETCH,
        .SwapEffect = effect,
        .Flags = GetFlags(),
    };
    if (SUCCEEDED(factory->CreateSwapChainForHwnd(m_device.Get(), GetWindow(), &desc,
                                                  m_swap_chain.Out())))
      return true;
  }
  return false;
}

bool SwapChain::CreateLegacy()
{
  // Tearing needs the flip model, and `CreateFlipModel()` may have set this before it failed.
  m_allow_tearing = false;
  const DXGI_SWAP_CHAIN_DESC desc{
      .BufferDesc = {m_width, m_height, GetDXGIFormatForAbstractFormat(m_texture_format, false)},
      .SampleDesc = {.Count = 1},
      .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
      .BufferCount = BUFFER_COUNT,
      .OutputWindow = GetWindow(),
      .Windowed = true,
      .SwapEffect = DXGI_SWAP_EFFECT_DISCARD,
  };
  const HRESULT hr = m_factory->CreateSwapChain(m_device.Get(), &desc, m_swap_chain.Out());
  if (FAILED(hr))
    Common::ShowWarning(LogType::Video, "Failed to create swap chain: {}",
                        HRWrapFormatter::format(hr));
  return SUCCEEDED(hr);
}

bool SwapChain::TryHDR()
{
  // Every window takes linear colours, so it is the other space that tells an HDR display.
  ComPtr<IDXGISwapChain4> swap_chain;
  u32 support = 0;
  const bool has_float_buffers =
      SUCCEEDED(m_swap_chain.As(&swap_chain)) &&
      SUCCEEDED(swap_chain->CheckColorSpaceSupport(DXGI_COLOR_SPACE_RGB_FULL_G2084_NONE_P2020,
                                                   &support)) &&
      (support & DXGI_COLOR_SPACE_SUPPORT_PRESENT) &&
      SUCCEEDED(ResizeBuffers(GetDXGIFormatForAbstractFormat(m_hdr_texture_format, false)));
  // The resize is the last of these steps, so after a refusal the chain goes on in SDR with its
  // normal format.
  if (!has_float_buffers)
    return true;

  m_hdr = SUCCEEDED(swap_chain->SetColorSpace1(DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709));
  // Float buffers are of no use without their colour space, so the normal format is restored.
  return m_hdr || SUCCEEDED(ResizeBuffers(GetDXGIFormatForAbstractFormat(m_texture_format, false)));
}

HRESULT SwapChain::ResizeBuffers(DXGI_FORMAT format)
{
  // Count and flags are given as at creation; DXGI does not let a resize add or remove the tearing
  // flag.
  const HRESULT hr = m_swap_chain->ResizeBuffers(BUFFER_COUNT, 0, 0, format, GetFlags());
  if (SUCCEEDED(hr))
    RestartFlipOrder();
  return hr;
}

bool SwapChain::WrapBuffers()
{
  m_has_buffers = CreateSwapChainBuffers();
  // A failure may leave some buffers wrapped, so they are all dropped.
  if (!m_has_buffers)
    DestroySwapChainBuffers();
  return m_has_buffers;
}

void SwapChain::ReleaseBuffers()
{
  m_has_buffers = false;
  DestroySwapChainBuffers();
}

void SwapChain::DestroySwapChain()
{
  ReleaseBuffers();
  LeaveFullscreen();
  m_swap_chain.Reset();
}

bool SwapChain::ResizeSwapChain()
{
  // An earlier failure left no chain, so a resize is also a fresh attempt, with the modes from the
  // settings.
  if (!m_swap_chain)
    return CreateSwapChain(WantsStereo(), WantsHDR());

  ReleaseBuffers();
  if (const HRESULT hr = ResizeBuffers(DXGI_FORMAT_UNKNOWN); FAILED(hr))
    LogWarning(LogType::Video, "ResizeBuffers() failed: {}", HRWrapFormatter::format(hr));

  if (ComPtr<IDXGISwapChain4> swap_chain; SUCCEEDED(m_swap_chain.As(&swap_chain)))
  {
    swap_chain->SetColorSpace1(m_hdr ? DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709
                                     : DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709);
  }
  // The resize took the window's size without naming it, so the real one is read back from the
  // chain.
  if (DXGI_SWAP_CHAIN_DESC desc; SUCCEEDED(m_swap_chain->GetDesc(&desc)))
  {
    m_width = desc.BufferDesc.Width;
    m_height = desc.BufferDesc.Height;
  }
  return WrapBuffers();
}

bool SwapChain::ChangeSurface(void* surface)
{
  // A failure has lost the modes.
  const bool stereo = m_swap_chain ? m_stereo : WantsStereo();
  const bool hdr = m_swap_chain ? m_hdr : WantsHDR();
  // Only after the two questions above, which would otherwise find no chain and fall back on the
  // settings.
  DestroySwapChain();
  m_window_info.render_surface = surface;
  return CreateSwapChain(stereo, hdr);
}

void SwapChain::SetStereo(bool stereo)
{
  if (!SwitchMode(stereo, m_hdr))
  {
    Common::ShowWarning(LogType::Video, "Failed to switch swap chain stereo mode");
    CreateSwapChain(false, false);
  }
}

void SwapChain::SetHDR(bool hdr)
{
  if (!SwitchMode(m_stereo, hdr))
  {
    Common::ShowWarning(LogType::Video, "Failed to switch swap chain SDR/HDR mode");
    CreateSwapChain(false, false);
  }
}

// True means that a usable chain stands or that there was none to switch, not that the mode was
// reached: on a display without HDR the new chain is fine and `m_hdr` is still false.
bool SwapChain::SwitchMode(bool stereo, bool hdr)
{
  if (!m_swap_chain || (stereo == m_stereo && hdr == m_hdr))
    return true;
  DestroySwapChain();
  return CreateSwapChain(stereo, hdr);
}

bool SwapChain::Present()
{
  if (!m_has_buffers)
    return false;

  // Exclusive fullscreen tears by itself, and refuses the flag.
  const bool vsync = g_active_video_settings.effective_vsync;
  const bool tear = m_allow_tearing && !vsync && !m_fullscreen;
  // With vsync the call is (1, 0); without it (0, 0x200) in a window that may tear and (0, 0) in
  // exclusive fullscreen.
  const HRESULT hr = m_swap_chain->Present(vsync ? 1 : 0, tear ? DXGI_PRESENT_ALLOW_TEARING : 0);
  if (FAILED(hr))
    LogWarning(LogType::Video, "Swap chain present failed: {}", HRWrapFormatter::format(hr));
  return SUCCEEDED(hr);
}

// Asks the chain and not `m_fullscreen`, which may lag behind the system. Without a chain the
// answer is no.
bool SwapChain::GetFullscreen() const
{
  bool fullscreen = false;
  return m_swap_chain && SUCCEEDED(m_swap_chain->GetFullscreenState(&fullscreen)) && fullscreen;
}

void SwapChain::SetFullscreen(bool fullscreen)
{
  if (m_swap_chain)
    m_swap_chain->SetFullscreenState(fullscreen);
}

void SwapChain::LeaveFullscreen()
{
  // A swap chain must not be released while it owns the display.
  if (GetFullscreen())
    SetFullscreen(false);
}

// Carries out a pending request, then compares the remembered state with the real one; true means
// that it changed. A request that fails stays pending for the next call, unless the comparison
// overrides it.
bool SwapChain::CheckForFullscreenChange()
{
  if (!m_swap_chain)
    return false;
  if (m_fullscreen_request != m_fullscreen &&
      SUCCEEDED(m_swap_chain->SetFullscreenState(m_fullscreen_request)))
  {
    m_fullscreen = m_fullscreen_request;
    return true;
  }

  // The system takes fullscreen away when another program comes to the front.
  if (GetFullscreen() == m_fullscreen)
    return false;
  // The request follows as well: if the chain has lost fullscreen, both become false, or the next
  // call would take the display back.
  m_fullscreen_request = m_fullscreen = !m_fullscreen;
  return true;
}
}  // namespace D3DCommon
