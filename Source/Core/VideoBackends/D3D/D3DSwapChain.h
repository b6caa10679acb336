#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/SwapChain.h"

namespace D3D
{
class DXFramebuffer;
class DXTexture;

/// Direct3D 11 turns the buffers itself, so one texture stands for whichever is next.
class D3DSwapChain final : public D3DCommon::SwapChain
{
public:
  static std::unique_ptr<D3DSwapChain> Create(const WindowSystemInfo& window);
  ~D3DSwapChain() override;

  /// Null without buffers.
  DXFramebuffer* GetFramebuffer() const { return m_framebuffer.get(); }

private:
  explicit D3DSwapChain(const WindowSystemInfo& window);

  bool CreateSwapChainBuffers() override;
  void DestroySwapChainBuffers() override;

  std::unique_ptr<DXTexture> m_texture;
  std::unique_ptr<DXFramebuffer> m_framebuffer;
};
}  // namespace D3D
