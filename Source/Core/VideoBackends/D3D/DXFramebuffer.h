#pragma once

#include <memory>
#include <span>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace D3D
{
class DXFramebuffer final : public AbstractFramebuffer
{
public:
  static std::unique_ptr<DXFramebuffer> Create(AbstractTexture* color, AbstractTexture* depth,
                                               std::vector<AbstractTexture*> extra_colors);
  ~DXFramebuffer() override;

  /// The first is null without a colour attachment. For `integer` it is the integer view alone,
  /// where there is one.
  std::span<ID3D11RenderTargetView* const> GetRTVs(bool integer) const;
  ID3D11DepthStencilView* GetDSV() const { return m_dsv.Get(); }

  /// Shaders must not read its attachments while it is drawn into.
  void Unbind() const;
  void Clear(const ClearColor& color, float depth) const;

private:
  using AbstractFramebuffer::AbstractFramebuffer;

  bool CreateColorViews();
  bool CreateExtraColorViews();
  bool CreateDepthView();
  void AddRTV(ComPtr<ID3D11RenderTargetView> view);

  std::vector<ComPtr<ID3D11RenderTargetView>> m_rtvs;
  ComPtr<ID3D11RenderTargetView> m_integer_rtv;
  ComPtr<ID3D11DepthStencilView> m_dsv;

  // The same as the context takes them.
  std::vector<ID3D11RenderTargetView*> m_rtv_pointers;
  ID3D11RenderTargetView* m_integer_rtv_pointer = nullptr;
};
}  // namespace D3D
