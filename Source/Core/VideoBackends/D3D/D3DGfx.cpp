/*
 * Turns the renderer's abstract calls into Direct3D 11 work. Creation is passed to the DX classes.
 * Textures, samplers and framebuffers go through state_manager, whose Apply is called before a
 * draw or a clear, while scissor and viewport go straight to the context. The current pipeline and
 * framebuffer are remembered to skip repeated sets, and a draw that lacks either is dropped. In
 * each frame BindBackbuffer must come before the drawing and PresentBackbuffer after it.
 */
#include "VideoBackends/D3D/D3DGfx.h"

#include <algorithm>

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/D3DNativeVertexFormat.h"
#include "VideoBackends/D3D/D3DSwapChain.h"
#include "VideoBackends/D3D/DXFramebuffer.h"
#include "VideoBackends/D3D/DXPipeline.h"
#include "VideoBackends/D3D/DXShader.h"
#include "VideoBackends/D3D/DXStagingTexture.h"
#include "VideoBackends/D3D/DXTexture.h"
#include "VideoBackends/D3D/StateManager.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"

namespace D3D
{
namespace
{
ID3D11ShaderResourceView* GetSRV(const AbstractTexture* texture)
{
  return texture ? static_cast<const DXTexture*>(texture)->GetSRV() : nullptr;
}
}  // namespace

D3DGfx::D3DGfx(std::unique_ptr<D3DSwapChain> swap_chain, float backbuffer_scale)
    : m_backbuffer_scale(backbuffer_scale), m_swap_chain(std::move(swap_chain))
{
}

D3DGfx::~D3DGfx() = default;

SurfaceInfo D3DGfx::GetSurfaceInfo() const
{
  // Without a swap chain there is no surface to describe, which the zero size and undefined format
  // tell the caller.
  if (!m_swap_chain)
    return {0, 0, m_backbuffer_scale, AbstractTextureFormat::Undefined};
  return {m_swap_chain->GetWidth(), m_swap_chain->GetHeight(), m_backbuffer_scale,
          m_swap_chain->GetFormat()};
}

std::unique_ptr<AbstractTexture> D3DGfx::CreateTexture(const TextureConfig& config,
                                                       std::string_view name)
{
  return DXTexture::Create(config, name);
}

std::unique_ptr<AbstractStagingTexture> D3DGfx::CreateStagingTexture(StagingTextureType type,
                                                                     const TextureConfig& config)
{
  return DXStagingTexture::Create(type, config);
}

std::unique_ptr<AbstractFramebuffer> D3DGfx::CreateFramebuffer(
    AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra_colors)
{
  return DXFramebuffer::Create(color, depth, std::move(extra_colors));
}

std::unique_ptr<AbstractShader> D3DGfx::CreateShaderFromSource(
    ShaderStage stage, std::string_view source, ShaderIncludeHandler* include_handler,
    std::string_view name)
{
  // Compiles for the level of the created device, so D3D::Create must have run. A failed
  // compilation gives null.
  auto bytecode = DXShader::CompileShader(feature_level, stage, source, include_handler);
  return bytecode ? DXShader::CreateFromBytecode(stage, std::move(*bytecode), name) : nullptr;
}

std::unique_ptr<AbstractShader> D3DGfx::CreateShaderFromBinary(ShaderStage stage,
                                                               std::span<const u8> binary,
                                                               std::string_view name)
{
  return DXShader::CreateFromBytecode(stage, DXShader::CreateByteCode(binary.data(), binary.size()),
                                      name);
}

std::unique_ptr<NativeVertexFormat> D3DGfx::CreateNativeVertexFormat(
    const VertexDeclaration& declaration)
{
  return std::make_unique<D3DNativeVertexFormat>(declaration);
}

std::unique_ptr<AbstractPipeline> D3DGfx::CreatePipeline(const AbstractPipelineConfig& config,
                                                         std::span<const u8>)
{
  // The cache data in the last parameter is ignored. State objects come from m_state_cache, which
  // samplers share.
  return DXPipeline::Create(config, m_state_cache);
}

void D3DGfx::SetPipeline(const AbstractPipeline* pipeline)
{
  if (pipeline == m_current_pipeline)
    return;
  // The old pipeline is used once more here, so it has to outlive the call that replaces it. It is
  // unbound first, so that its Unbind can't undo what the new one's Bind sets.
  if (m_current_pipeline)
    static_cast<const DXPipeline*>(m_current_pipeline)->Unbind();
  if (pipeline)
    static_cast<const DXPipeline*>(pipeline)->Bind();
  m_current_pipeline = pipeline;
}

void D3DGfx::SetScissorRect(const Common::Rectangle<int>& rect)
{
  // Widens an empty or inverted rectangle to one pixel on each axis: left 10 and right 10 become
  // 10 and 11.
  const RECT scissor{rect.left, rect.top, std::max(rect.right, rect.left + 1),
                     std::max(rect.bottom, rect.top + 1)};
  context->RSSetScissorRects(1, &scissor);
}

void D3DGfx::SetViewport(float x, float y, float width, float height, float near_depth,
                         float far_depth)
{
  const D3D_VIEWPORT viewport{x, y, width, height, near_depth, far_depth};
  context->RSSetViewports(1, &viewport);
}

void D3DGfx::SetTexture(u32 index, const AbstractTexture* texture)
{
  state_manager->SetTexture(index, GetSRV(texture));
}

void D3DGfx::SetSamplerState(u32 index, const SamplerState& state)
{
  state_manager->SetSampler(index, m_state_cache.Get(state));
}

void D3DGfx::SetComputeImageTexture(u32 index, AbstractTexture* texture, bool, bool)
{
  state_manager->SetComputeUAV(index,
                               texture ? static_cast<DXTexture*>(texture)->GetUAV() : nullptr);
}

void D3DGfx::UnbindTexture(const AbstractTexture* texture)
{
  state_manager->UnbindTexture(GetSRV(texture));
}

void D3DGfx::SetFramebuffer(AbstractFramebuffer* framebuffer)
{
  if (framebuffer == m_current_framebuffer)
    return;
  // Direct3D 11 doesn't let a resource be shader input and render target at once, so Unbind is
  // called on the new framebuffer, not the old one, before it is set. Null is accepted and leaves
  // none current.
  const auto* const target = static_cast<const DXFramebuffer*>(framebuffer);
  if (target)
    target->Unbind();
  state_manager->SetFramebuffer(target);
  m_current_framebuffer = framebuffer;
}

void D3DGfx::SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer)
{
  // Nothing is discarded here; the earlier contents stay until they are drawn over.
  SetFramebuffer(framebuffer);
}

void D3DGfx::SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                                    float depth)
{
  SetFramebuffer(framebuffer);
  state_manager->Apply();
  if (framebuffer)
    static_cast<const DXFramebuffer*>(framebuffer)->Clear(color, depth);
}

void D3DGfx::ForgetFramebuffer(const AbstractFramebuffer* framebuffer)
{
  // Framebuffers are compared by address. Without this, a new one placed where a destroyed one was
  // would count as already set, and SetFramebuffer would skip it.
  if (framebuffer == m_current_framebuffer)
    m_current_framebuffer = nullptr;
}

bool D3DGfx::PrepareDraw()
{
  if (!m_current_pipeline || !m_current_framebuffer)
    return false;
  state_manager->Apply();
  return true;
}

void D3DGfx::Draw(u32 base_vertex, u32 vertex_count)
{
  // The context takes the count before the start, the reverse of this method's order.
  if (PrepareDraw())
    context->Draw(vertex_count, base_vertex);
}

void D3DGfx::DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (PrepareDraw())
    context->DrawIndexed(index_count, base_index, s32(base_vertex));
}

void D3DGfx::DispatchComputeShader(const AbstractShader* shader, u32, u32, u32, u32 groups_x,
                                   u32 groups_y, u32 groups_z)
{
  // Direct3D is told only the number of groups, since the size of a group is compiled into the
  // shader. Bindings are synchronized here because a dispatch doesn't pass through PrepareDraw.
  state_manager->SetComputeShader(DXShader::GetObject<ID3D11ComputeShader>(shader));
  state_manager->SyncComputeBindings();
  context->Dispatch(groups_x, groups_y, groups_z);
}

void D3DGfx::Flush()
{
  context->Flush();
}

bool D3DGfx::BindBackbuffer(const ClearColor& color)
{
  if (!m_swap_chain)
    return false;
  // Comes before the buffer test and before the framebuffer is fetched, since a resize or a new
  // surface can change both.
  FollowWindow();
  if (!m_swap_chain->HasBuffers())
    return false;
  SetAndClearFramebuffer(m_swap_chain->GetFramebuffer(), color, 0);
  return true;
}

void D3DGfx::FollowWindow()
{
  const bool replaced = g_presenter->TakeSurfaceReplaced();
  // The resize request is taken even if the surface was replaced, so that it doesn't cause another
  // resize in the next frame. The fullscreen check runs only when no resize was requested.
  const bool resized =
      g_presenter->TakeSurfaceResized() || m_swap_chain->CheckForFullscreenChange();
  if (replaced)
    m_swap_chain->ChangeSurface(g_presenter->TakeNewSurfaceHandle());
  else if (resized)
    m_swap_chain->ResizeSwapChain();
  else
    return;
  g_presenter->SetBackbufferSize(int(m_swap_chain->GetWidth()), int(m_swap_chain->GetHeight()));
}

void D3DGfx::PresentBackbuffer()
{
  // Presenting also submits the queued commands; when there is nothing to present, Flush has to do
  // that.
  if (m_swap_chain && m_swap_chain->HasBuffers())
    m_swap_chain->Present();
  else
    Flush();
}

void D3DGfx::SetFullscreen(bool fullscreen)
{
  if (m_swap_chain)
    m_swap_chain->SetFullscreen(fullscreen);
}

bool D3DGfx::IsFullscreen() const
{
  return m_swap_chain && m_swap_chain->GetFullscreen();
}

void D3DGfx::OnConfigChanged(u32 changed_bits)
{
  AbstractGfx::OnConfigChanged(changed_bits);
  if (!m_swap_chain)
    return;
  // Two separate tests, because one change can carry both bits.
  if (changed_bits & ConfigChange::Stereo)
    m_swap_chain->SetStereo(D3DSwapChain::WantsStereo());
  if (changed_bits & ConfigChange::HDR)
    m_swap_chain->SetHDR(D3DSwapChain::WantsHDR());
}
}  // namespace D3D
