/*
 * Creates the backend's objects, submits command lists, clears targets and takes the swap chain
 * from binding to presenting. The bindings are kept in `m_state`, with dirty bits for what the
 * list has yet to receive, and submitting a list sets every bit because a new list inherits no
 * bindings. A frame for the window starts with `BindBackbuffer`, which first follows changes of
 * the window, and ends with `PresentBackbuffer`. Work that replaces swap chain buffers or samplers
 * waits for the GPU first, since submitted lists may still use them.
 */
#include "VideoBackends/D3D12/D3D12Gfx.h"

#include "VideoBackends/D3D12/D3D12PerfQuery.h"
#include "VideoBackends/D3D12/D3D12SwapChain.h"
#include "VideoBackends/D3D12/DX12Pipeline.h"
#include "VideoBackends/D3D12/DX12Shader.h"
#include "VideoBackends/D3D12/DX12StagingTexture.h"
#include "VideoBackends/D3D12/DX12VertexFormat.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"

namespace D3D12
{
D3D12Gfx::D3D12Gfx(std::unique_ptr<D3D12SwapChain> swap_chain, float backbuffer_scale)
    : m_backbuffer_scale(backbuffer_scale), m_swap_chain(std::move(swap_chain))
{
  m_state.root_signature = g_dx_context->GetGXRootSignature();
  // The whole array is copied into a descriptor table whichever slots are in use, so an empty slot
  // needs a null view and not a zero handle.
  m_state.textures.fill(g_dx_context->GetNullSRVDescriptor());
  m_state.vertex_srv = g_dx_context->GetNullSRVDescriptor();
  m_state.samplers.fill(RenderState::GetPointSamplerState());
}

D3D12Gfx::~D3D12Gfx() = default;

std::unique_ptr<AbstractTexture> D3D12Gfx::CreateTexture(const TextureConfig& config,
                                                         std::string_view name)
{
  return DX12Texture::Create(config, name);
}

std::unique_ptr<AbstractStagingTexture> D3D12Gfx::CreateStagingTexture(StagingTextureType type,
                                                                       const TextureConfig& config)
{
  return DX12StagingTexture::Create(type, config);
}

std::unique_ptr<AbstractFramebuffer> D3D12Gfx::CreateFramebuffer(
    AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra_colors)
{
  return DX12Framebuffer::Create(color, depth, std::move(extra_colors));
}

std::unique_ptr<AbstractShader> D3D12Gfx::CreateShaderFromSource(
    ShaderStage stage, std::string_view source, ShaderIncludeHandler* include_handler,
    std::string_view name)
{
  return DX12Shader::CreateFromSource(stage, source, include_handler, name);
}

std::unique_ptr<AbstractShader> D3D12Gfx::CreateShaderFromBinary(ShaderStage stage,
                                                                 std::span<const u8> binary,
                                                                 std::string_view name)
{
  return DX12Shader::CreateFromBytecode(
      stage, DX12Shader::CreateByteCode(binary.data(), binary.size()), name);
}

std::unique_ptr<NativeVertexFormat> D3D12Gfx::CreateNativeVertexFormat(
    const VertexDeclaration& declaration)
{
  return std::make_unique<DX12VertexFormat>(declaration);
}

std::unique_ptr<AbstractPipeline> D3D12Gfx::CreatePipeline(const AbstractPipelineConfig& config,
                                                           std::span<const u8> cache_data)
{
  return DX12Pipeline::Create(config, cache_data);
}

// Queries are resolved while the old list is still open and resumed in the new one, since a D3D12
// query must begin and end in the same list.
void D3D12Gfx::ExecuteCommandList(bool wait_for_completion)
{
  auto* const queries = static_cast<D3D12PerfQuery*>(g_perf_query.get());
  if (queries)
    queries->ResolveQueries();
  g_dx_context->ExecuteCommandList(wait_for_completion);
  m_dirty_bits = Everything;
  if (queries)
    queries->ResumeQuery();
}

void D3D12Gfx::SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer)
{
  SetFramebuffer(framebuffer);
  GetFramebuffer()->Discard();
}

void D3D12Gfx::SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                                      float depth)
{
  SetFramebuffer(framebuffer);
  // Binds now instead of at the next draw. This uses up the framebuffer's dirty bit, so a draw
  // that follows in the same list only transitions the attachments.
  BindFramebuffer();
  GetFramebuffer()->ClearRenderTargets(color, nullptr);
  GetFramebuffer()->ClearDepth(depth, nullptr);
}

void D3D12Gfx::ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable,
                           bool alpha_enable, bool depth_enable, u32 color, u32 depth)
{
  const DX12Framebuffer* const framebuffer = GetFramebuffer();
  if (!framebuffer)
    return;

  const RECT rect{target_rect.left, target_rect.top, target_rect.right, target_rect.bottom};
  // A clear writes all four channels, so it serves only when color and alpha are both wanted. With
  // color and depth but no alpha, depth is cleared here and color by the draw below, which is told
  // to leave depth alone.
  if (color_enable && alpha_enable)
    framebuffer->ClearRenderTargets(ToClearColor(color), &rect);
  if (depth_enable)
    framebuffer->ClearDepth(ToHostDepth(depth), &rect);
  // Only a draw has a write mask.
  if (color_enable != alpha_enable)
    AbstractGfx::ClearRegion(target_rect, color_enable, alpha_enable, false, color, depth);
}

SurfaceInfo D3D12Gfx::GetSurfaceInfo() const
{
  if (!m_swap_chain)
    return {0, 0, m_backbuffer_scale, AbstractTextureFormat::Undefined};
  return {m_swap_chain->GetWidth(), m_swap_chain->GetHeight(), m_backbuffer_scale,
          m_swap_chain->GetFormat()};
}

void D3D12Gfx::FollowWindow()
{
  // Asked separately from the resize, so that both questions are put even if the surface was
  // replaced. A replacement then takes precedence, and one wait covers either case.
  const bool replaced = g_presenter->TakeSurfaceReplaced();
  const bool resized =
      g_presenter->TakeSurfaceResized() || m_swap_chain->CheckForFullscreenChange();
  if (!replaced && !resized)
    return;

  WaitForGPUIdle();
  if (replaced)
    m_swap_chain->ChangeSurface(g_presenter->TakeNewSurfaceHandle());
  else
    m_swap_chain->ResizeSwapChain();
  g_presenter->SetBackbufferSize(int(m_swap_chain->GetWidth()), int(m_swap_chain->GetHeight()));
}

bool D3D12Gfx::BindBackbuffer(const ClearColor& color)
{
  if (!m_swap_chain)
    return false;
  FollowWindow();
  // Checked after following the window, since that may have changed the buffers.
  if (!m_swap_chain->HasBuffers())
    return false;
  SetAndClearFramebuffer(&m_swap_chain->GetCurrentFramebuffer(), color, 0.0f);
  return true;
}

void D3D12Gfx::PresentBackbuffer()
{
  // Work that was recorded without a window to show it still has to reach the GPU.
  if (!m_swap_chain || !m_swap_chain->HasBuffers())
  {
    Flush();
    return;
  }
  // Draws are refused from here until another framebuffer is set. The transition must be in the
  // list before it is submitted, and the list submitted before the buffer is presented.
  SetFramebuffer(nullptr);
  m_swap_chain->GetCurrentTexture().TransitionToState(D3D12_RESOURCE_STATE_PRESENT);
  Flush();
  m_swap_chain->Present();
}

void D3D12Gfx::OnConfigChanged(u32 changed_bits)
{
  AbstractGfx::OnConfigChanged(changed_bits);

  if (m_swap_chain && (changed_bits & ConfigChange::Stereo))
  {
    WaitForGPUIdle();
    m_swap_chain->SetStereo(D3D12SwapChain::WantsStereo());
  }
  if (m_swap_chain && (changed_bits & ConfigChange::HDR))
  {
    WaitForGPUIdle();
    m_swap_chain->SetHDR(D3D12SwapChain::WantsHDR());
  }
  // The samplers of the old settings won't be asked for again.
  if (changed_bits & (ConfigChange::Anisotropy | ConfigChange::TextureFiltering))
  {
    // Besides making the heap free to clear, this marks the samplers dirty, so the next draw or
    // dispatch looks its table up again instead of using a handle into the cleared heap.
    WaitForGPUIdle();
    g_dx_context->GetSamplerHeapManager().Clear();
    g_dx_context->ResetSamplerAllocators();
  }
  if (changed_bits & ConfigChange::HostFlags)
    g_dx_context->RecreateGXRootSignature();
}
}  // namespace D3D12
