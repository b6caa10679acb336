/*
 * Gives a set of textures the views needed to draw into them, and records their binding, clearing
 * and discarding. Create checks the attachments and makes all views up front, so the later calls
 * only use stored handles. Each of those calls first moves the textures it touches to the state
 * that the command needs. The views sit in descriptor heaps owned by the context, and the textures
 * are not owned here.
 */
#include "VideoBackends/D3D12/DX12Framebuffer.h"

#include "Common/Alert.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D12
{
namespace
{
// The texture must not be null; callers test optional attachments first.
const DX12Texture& Cast(const AbstractTexture* texture)
{
  return *static_cast<const DX12Texture*>(texture);
}

void DiscardTexture(const AbstractTexture* texture)
{
  constexpr D3D12_DISCARD_REGION region{.FirstSubresource = 0, .NumSubresources = 1};
  if (texture)
    g_dx_context->GetCommandList()->DiscardResource(Cast(texture).GetResource(), &region);
}
}  // namespace

std::unique_ptr<DX12Framebuffer> DX12Framebuffer::Create(AbstractTexture* color,
                                                         AbstractTexture* depth,
                                                         std::vector<AbstractTexture*> extra_colors)
{
  if (!ValidateConfig(color, depth, extra_colors))
    return nullptr;
  auto framebuffer = std::make_unique<DX12Framebuffer>(color, depth, std::move(extra_colors));
  return framebuffer->CreateViews() ? std::move(framebuffer) : nullptr;
}

// The pointer is compared with the bound one, and nothing is done when g_gfx is already gone.
DX12Framebuffer::~DX12Framebuffer()
{
  // Another one may come to lie at this address.
  if (g_gfx && g_gfx->GetCurrentFramebuffer() == this)
    g_gfx->SetFramebuffer(nullptr);
}

bool DX12Framebuffer::CreateViews()
{
  // The main colour texture goes first and the extras follow in order, since the position in
  // m_render_targets_raw is the render target index that shaders write to.
  if (m_color_texture && !CreateRTVDescriptor(m_color_texture, m_layers))
    return false;
  for (AbstractTexture* const texture : m_extra_color_textures)
  {
    if (!CreateRTVDescriptor(texture, 1))
      return false;
  }
  if (D3DCommon::HasIntegerView(m_color_format))
  {
    // A second view of the same main texture. It stays out of m_render_targets_raw, so clears and
    // normal binds never pick it up.
    if (!m_int_render_target.Allocate(g_dx_context->GetRTVHeapManager()))
      return false;
    WriteRTV(m_int_render_target, m_color_texture, m_layers, true);
  }
  // Having no depth texture is a success, and m_depth_stencil then stays empty.
  return !m_depth_texture || CreateDSVDescriptor();
}

bool DX12Framebuffer::CreateRTVDescriptor(AbstractTexture* texture, u32 layers)
{
  FixedDescriptor& view = m_render_targets.emplace_back();
  if (!view.Allocate(g_dx_context->GetRTVHeapManager()))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate RTV descriptor");
    return false;
  }
  // The bare handles are kept side by side because OMSetRenderTargets takes them as one array.
  m_render_targets_raw.push_back(view.Get());
  WriteRTV(view, texture, layers, false);
  return true;
}

void DX12Framebuffer::WriteRTV(const FixedDescriptor& view, AbstractTexture* texture, u32 layers,
                               bool integer)
{
  // The dimension must match the texture: 4 samples choose the multisampled array, 1 sample the
  // plain one. Even a single layer is viewed as an array, of size 1.
  const D3D12_RENDER_TARGET_VIEW_DESC desc{
      .Format = D3DCommon::GetRTVFormatForAbstractFormat(texture->GetFormat(), integer),
      .ViewDimension =
          m_samples > 1 ? D3D_RTV_DIMENSION_TEXTURE2DMSARRAY : D3D_RTV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = layers,
  };
  g_dx_context->GetDevice()->CreateRenderTargetView(Cast(texture).GetResource(), &desc, view.Get());
}

bool DX12Framebuffer::CreateDSVDescriptor()
{
  if (!m_depth_stencil.Allocate(g_dx_context->GetDSVHeapManager()))
    return false;
  const D3D12_DEPTH_STENCIL_VIEW_DESC desc{
      .Format = D3DCommon::GetDSVFormatForAbstractFormat(m_depth_format),
      .ViewDimension =
          m_samples > 1 ? D3D_DSV_DIMENSION_TEXTURE2DMSARRAY : D3D_DSV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = m_layers,
  };
  g_dx_context->GetDevice()->CreateDepthStencilView(Cast(m_depth_texture).GetResource(), &desc,
                                                    m_depth_stencil.Get());
  return true;
}

void DX12Framebuffer::TransitionRenderTargets() const
{
  if (m_color_texture)
    Cast(m_color_texture).TransitionToState(D3D12_RESOURCE_STATE_RENDER_TARGET);
  for (const AbstractTexture* const texture : m_extra_color_textures)
    Cast(texture).TransitionToState(D3D12_RESOURCE_STATE_RENDER_TARGET);
}

void DX12Framebuffer::TransitionDepth() const
{
  if (m_depth_texture)
    Cast(m_depth_texture).TransitionToState(D3D12_RESOURCE_STATE_DEPTH_WRITE);
}

void DX12Framebuffer::TransitionAttachments() const
{
  TransitionRenderTargets();
  TransitionDepth();
}

void DX12Framebuffer::Bind(bool integer) const
{
  TransitionAttachments();
  // The integer view replaces the whole list, so extra colour targets are not bound with it. If
  // the format has no such view, the normal targets are used even when integer is set.
  std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> targets = m_render_targets_raw;
  if (integer && m_int_render_target)
    targets = {&m_int_render_target.Get(), 1};
  // A null depth pointer binds no depth buffer.
  g_dx_context->GetCommandList()->OMSetRenderTargets(
      u32(targets.size()), targets.data(), m_depth_stencil ? &m_depth_stencil.Get() : nullptr);
}

void DX12Framebuffer::ClearRenderTargets(const ClearColor& color, const RECT* rect) const
{
  TransitionRenderTargets();
  // Without a rectangle the count must be 0, which clears the whole view. The colour goes to every
  // target, extras included.
  for (const D3D12_CPU_DESCRIPTOR_HANDLE view : m_render_targets_raw)
    g_dx_context->GetCommandList()->ClearRenderTargetView(view, color.data(), rect ? 1 : 0, rect);
}

void DX12Framebuffer::ClearDepth(float depth, const RECT* rect) const
{
  if (!m_depth_stencil)
    return;
  TransitionDepth();
  // Only the depth flag is given, so the stencil value of 0 is not written.
  g_dx_context->GetCommandList()->ClearDepthStencilView(
      m_depth_stencil.Get(), D3D12_CLEAR_FLAG_DEPTH, depth, 0, rect ? 1 : 0, rect);
}

void DX12Framebuffer::Discard() const
{
  // DiscardResource needs colour textures in the render target state and depth textures in the
  // depth write state, so the transitions come first. Their old contents are undefined afterwards,
  // so the next use must clear or overwrite them.
  TransitionAttachments();
  DiscardTexture(m_color_texture);
  for (const AbstractTexture* const texture : m_extra_color_textures)
    DiscardTexture(texture);
  DiscardTexture(m_depth_texture);
}
}  // namespace D3D12
