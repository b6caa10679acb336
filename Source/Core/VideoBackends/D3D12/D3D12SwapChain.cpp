/*
 * Wraps the buffers of a DXGI swap chain as textures with framebuffers, and tracks which one is
 * drawn into next. The buffers are made and dropped as a set, and the index moves on with each
 * successful present.
 */
#include "VideoBackends/D3D12/D3D12SwapChain.h"

#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
std::unique_ptr<D3D12SwapChain> D3D12SwapChain::Create(const WindowSystemInfo& window_info)
{
  auto swap_chain = std::make_unique<D3D12SwapChain>(window_info);
  // On failure the half-built object is destroyed on return and the caller gets null.
  return swap_chain->CreateSwapChain(WantsStereo(), WantsHDR()) ? std::move(swap_chain) : nullptr;
}

D3D12SwapChain::D3D12SwapChain(const WindowSystemInfo& window_info)
    : SwapChain(window_info, g_dx_context->GetDXGIFactory(), g_dx_context->GetCommandQueue())
{
}

bool D3D12SwapChain::CreateSwapChainBuffers()
{
  for (u32 i = 0; i < BUFFER_COUNT; ++i)
  {
    ComPtr<ID3D12Resource> resource;
    const HRESULT hr = GetDXGISwapChain()->GetBuffer(i, ID3D12Resource::ID, resource.OutVoid());
    if (!VERIFY_RESULT(hr, "Failed to get swap chain buffer {}: {}", i))
      return false;

    // Entry i must hold DXGI buffer i, because m_current_buffer indexes this vector. After a
    // failure below, the entry stays behind with null members, which DestroySwapChainBuffers
    // allows for.
    SwapChainBuffer& buffer = m_buffers.emplace_back();
    buffer.texture = DX12Texture::CreateAdopted(resource.Get());
    ASSERT_MSG(LogType::Video, buffer.texture != nullptr,
               "Failed to create swap chain buffer texture");
    if (!buffer.texture)
      return false;

    buffer.framebuffer = DX12Framebuffer::Create(buffer.texture.get(), nullptr, {});
    ASSERT_MSG(LogType::Video, buffer.framebuffer != nullptr,
               "Failed to create swap chain buffer framebuffer");
    if (!buffer.framebuffer)
      return false;
  }
  return true;
}

void D3D12SwapChain::DestroySwapChainBuffers()
{
  // At once: no resize succeeds while a buffer is referenced.
  for (auto& [texture, framebuffer] : m_buffers)
  {
    framebuffer.reset();
    if (texture)
      texture->DestroyResource();
  }
  m_buffers.clear();
}

bool D3D12SwapChain::Present()
{
  if (!SwapChain::Present())
    return false;
  // Steps only after a successful present. With three buffers it would run 0, 1, 2, 0.
  m_current_buffer = (m_current_buffer + 1) % BUFFER_COUNT;
  return true;
}
}  // namespace D3D12
