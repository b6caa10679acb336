/*
 * Makes the views through which Direct3D 11 draws to a set of textures, and keeps them for binding
 * and clearing. Create checks the textures, then adds the colour view, the extra colour views and
 * the depth view; that order gives the main colour slot 0 and the extras the slots after it. The
 * textures are held by plain pointer and must exist as long as the framebuffer is used. GetRTVs
 * picks the views to bind, and Unbind takes the textures off the shader inputs.
 */
#include "VideoBackends/D3D/DXFramebuffer.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/D3DGfx.h"
#include "VideoBackends/D3D/DXTexture.h"
#include "VideoBackends/D3D/StateManager.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace D3D
{
namespace
{
// Textures are viewed as arrays, even with one layer, so one description fits single and layered
// targets.
HRESULT CreateRTV(const AbstractTexture* texture, bool integer, u32 layers,
                  ComPtr<ID3D11RenderTargetView>* view)
{
  const D3D11_RENDER_TARGET_VIEW_DESC desc{
      .Format = D3DCommon::GetRTVFormatForAbstractFormat(texture->GetFormat(), integer),
      .ViewDimension = texture->GetSamples() > 1 ? D3D_RTV_DIMENSION_TEXTURE2DMSARRAY
                                                 : D3D_RTV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = layers,
  };
  return device->CreateRenderTargetView(static_cast<const DXTexture*>(texture)->GetResource(),
                                        &desc, view->Out());
}

}  // namespace

std::unique_ptr<DXFramebuffer> DXFramebuffer::Create(AbstractTexture* color, AbstractTexture* depth,
                                                     std::vector<AbstractTexture*> extra_colors)
{
  if (!ValidateConfig(color, depth, extra_colors))
    return nullptr;
  auto result = std::make_unique<DXFramebuffer>(color, depth, std::move(extra_colors));
  // On failure the half-made object is destroyed, and with it the views it has so far.
  if (!result->CreateColorViews() || !result->CreateExtraColorViews() || !result->CreateDepthView())
    return nullptr;
  return result;
}

DXFramebuffer::~DXFramebuffer()
{
  // The window's framebuffer is made before the renderer, and goes while that is taken down.
  if (g_gfx)
    D3DGfx::GetInstance().ForgetFramebuffer(this);
  if (state_manager)
    state_manager->ForgetFramebuffer(this);
}

bool DXFramebuffer::CreateColorViews()
{
  if (!m_color_texture)
  {
    // A null view holds slot 0, so the extra colours keep their slots when there is no main one.
    AddRTV(nullptr);
    return true;
  }

  ComPtr<ID3D11RenderTargetView> view;
  HRESULT hr = CreateRTV(m_color_texture, false, m_layers, &view);
  if (!VERIFY_SUCCEEDED(hr, "Failed to create render target view for framebuffer: {}",
                        DeviceResultFormatter::format(hr)))
    return false;
  AddRTV(std::move(view));

  // Without this one only logic operations go wrong.
  if (g_backend_info.supports_logic_op && D3DCommon::HasIntegerView(m_color_format))
  {
    hr = CreateRTV(m_color_texture, true, m_layers, &m_integer_rtv);
    ASSERT_MSG(LogType::Video, SUCCEEDED(hr),
               "Failed to create integer render target view for framebuffer: {}",
               DeviceResultFormatter::format(hr));
    m_integer_rtv_pointer = m_integer_rtv.Get();
  }
  return true;
}

bool DXFramebuffer::CreateExtraColorViews()
{
  for (const AbstractTexture* texture : m_extra_color_textures)
  {
    ComPtr<ID3D11RenderTargetView> view;
    const HRESULT hr = CreateRTV(texture, false, 1, &view);
    if (!VERIFY_SUCCEEDED(hr, "Create render target view for framebuffer: {}",
                          DeviceResultFormatter::format(hr)))
      return false;
    AddRTV(std::move(view));
  }
  return true;
}

bool DXFramebuffer::CreateDepthView()
{
  if (!m_depth_texture)
    return true;
  const D3D11_DEPTH_STENCIL_VIEW_DESC desc{
      .Format = D3DCommon::GetDSVFormatForAbstractFormat(m_depth_format),
      .ViewDimension =
          m_samples > 1 ? D3D_DSV_DIMENSION_TEXTURE2DMSARRAY : D3D_DSV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = m_layers,
  };
  const HRESULT hr = device->CreateDepthStencilView(
      static_cast<const DXTexture*>(m_depth_texture)->GetResource(), &desc, m_dsv.Out());
  return VERIFY_SUCCEEDED(hr, "Failed to create depth stencil view for framebuffer: {}",
                          DeviceResultFormatter::format(hr));
}

void DXFramebuffer::AddRTV(ComPtr<ID3D11RenderTargetView> view)
{
  // Taken before the move, which empties view. The two lists stay in step: one owns the views, the
  // other is the plain array that Direct3D takes.
  m_rtv_pointers.push_back(view.Get());
  m_rtvs.push_back(std::move(view));
}

std::span<ID3D11RenderTargetView* const> DXFramebuffer::GetRTVs(bool integer) const
{
  // The integer view stands alone, without the extra colours, and when it is missing the normal
  // ones are used. The span points into this object, so it lasts no longer than the framebuffer.
  if (integer && m_integer_rtv)
    return {&m_integer_rtv_pointer, 1};
  return m_rtv_pointers;
}

void DXFramebuffer::Unbind() const
{
  // Direct3D 11 doesn't let a texture be read by shaders and drawn to at once, so its shader view
  // has to leave its slots first.
  const auto unbind = [](const AbstractTexture* texture)
  {
    if (texture)
      state_manager->UnbindTexture(static_cast<const DXTexture*>(texture)->GetSRV());
  };
  unbind(m_color_texture);
  unbind(m_depth_texture);
  for (const AbstractTexture* texture : m_extra_color_textures)
    unbind(texture);
}

void DXFramebuffer::Clear(const ClearColor& color, float depth) const
{
  // Clears depth and leaves any stencil alone, since D3D11_CLEAR_DEPTH is the sole flag. The extra
  // targets get the same colour as the main one.
  if (m_dsv)
    context->ClearDepthStencilView(m_dsv.Get(), D3D11_CLEAR_DEPTH, depth, 0);
  for (ID3D11RenderTargetView* view : m_rtv_pointers)
  {
    if (view)
      context->ClearRenderTargetView(view, color.data());
  }
}
}  // namespace D3D
