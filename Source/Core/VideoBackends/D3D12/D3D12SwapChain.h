/*
 * Declares a swap chain that owns a texture and a framebuffer for each of its buffers. Creation,
 * destruction and restart are hooks for the base class, while callers draw into the current pair
 * and then call Present.
 */
#pragma once

#include <memory>
#include <vector>

#include "VideoBackends/D3D12/DX12Framebuffer.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3DCommon/SwapChain.h"

namespace D3D12
{
class D3D12SwapChain final : public D3DCommon::SwapChain
{
public:
  static std::unique_ptr<D3D12SwapChain> Create(const WindowSystemInfo& window_info);
  explicit D3D12SwapChain(const WindowSystemInfo& window_info);

  bool Present() override;

  // Of the buffer to draw into next, while there are buffers.
  DX12Texture& GetCurrentTexture() const { return *m_buffers[m_current_buffer].texture; }
  DX12Framebuffer& GetCurrentFramebuffer() const
  {
    return *m_buffers[m_current_buffer].framebuffer;
  }

private:
  struct SwapChainBuffer
  {
    // Declared before the framebuffer, so that it is destroyed after the framebuffer that points
    // to it.
    std::unique_ptr<DX12Texture> texture;
    std::unique_ptr<DX12Framebuffer> framebuffer;
  };

  bool CreateSwapChainBuffers() override;
  void DestroySwapChainBuffers() override;
  void RestartFlipOrder() override { m_current_buffer = 0; }

  std::vector<SwapChainBuffer> m_buffers;
  // An index into m_buffers, which the getters use without a check.
  u32 m_current_buffer = 0;
};
}  // namespace D3D12
