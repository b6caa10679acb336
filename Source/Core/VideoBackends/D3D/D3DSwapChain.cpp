/*
 * Gives the shared swap chain code its Direct3D 11 part: it wraps the window's buffer in a
 * texture, and that in a framebuffer to draw to. Both are made and dropped together, through the
 * two overrides at the end.
 */
#include "VideoBackends/D3D/D3DSwapChain.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/DXFramebuffer.h"
#include "VideoBackends/D3D/DXTexture.h"

namespace D3D
{
D3DSwapChain::D3DSwapChain(const WindowSystemInfo& window)
    : SwapChain(window, dxgi_factory.Get(), device.Get())
{
}

D3DSwapChain::~D3DSwapChain() = default;

std::unique_ptr<D3DSwapChain> D3DSwapChain::Create(const WindowSystemInfo& window)
{
  // The constructor is private, which rules out make_unique.
  std::unique_ptr<D3DSwapChain> swap_chain(new D3DSwapChain(window));
  if (!swap_chain->CreateSwapChain(WantsStereo(), WantsHDR()))
    return nullptr;
  return swap_chain;
}

bool D3DSwapChain::CreateSwapChainBuffers()
{
  ComPtr<ID3D11Texture2D> buffer;
  const HRESULT hr = GetDXGISwapChain()->GetBuffer(0, ID3D11Texture2D::ID, buffer.OutVoid());
  if (!VERIFY_SUCCEEDED(hr, "Failed to get swap chain buffer: {}",
                        DeviceResultFormatter::format(hr)))
    return false;

  m_texture = DXTexture::CreateAdopted(std::move(buffer));
  if (m_texture)
    m_framebuffer = DXFramebuffer::Create(m_texture.get(), nullptr, {});
  return m_framebuffer != nullptr;
}

void D3DSwapChain::DestroySwapChainBuffers()
{
  // The framebuffer was made from a plain pointer to the texture, so it goes first. DXGI can't
  // resize the buffers while references to them are left.
  m_framebuffer.reset();
  m_texture.reset();
}
}  // namespace D3D
