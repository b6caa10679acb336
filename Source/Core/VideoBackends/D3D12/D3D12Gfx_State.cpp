/*
 * Collects the pipeline, targets, textures, samplers and buffers for coming draws and dispatches.
 * The setters record no bind commands of their own: each hands a stored field, its new value and
 * the flags of the state concerned to Update. ApplyState is where other code asks for that state
 * to be brought to the command list. Texture slots hold bare descriptor handles, so real textures,
 * texel buffer views and the null view share one array. Objects about to go away are taken out
 * through ForgetPipeline, UnbindTexture or SetFramebuffer(nullptr).
 */
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Framebuffer.h"
#include "VideoBackends/D3D12/DX12Pipeline.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"

namespace D3D12
{
const DX12Pipeline* D3D12Gfx::GetPipeline() const
{
  return static_cast<const DX12Pipeline*>(m_current_pipeline);
}

const DX12Framebuffer* D3D12Gfx::GetFramebuffer() const
{
  return static_cast<const DX12Framebuffer*>(m_current_framebuffer);
}

void D3D12Gfx::SetPipeline(const AbstractPipeline* pipeline)
{
  // With null only the pipeline pointer changes. Root signature, integer flag and topology keep
  // the values of the last real pipeline.
  Update(m_current_pipeline, pipeline, Pipeline);
  const DX12Pipeline* const current = GetPipeline();
  if (!current)
    return;

  current->MarkAsUsed();
  // A new signature unsets all parameters.
  Update(m_state.root_signature, current->GetRootSignature(), GraphicsSignature | RootParameters);
  // Flagged as Framebuffer because the integer view is chosen while render targets are bound, not
  // by the pipeline itself.
  Update(m_state.using_integer_rtv, current->UsesIntegerRTV(), Framebuffer);
  Update(m_state.primitive_topology, current->GetPrimitiveTopology(), Topology);
}

void D3D12Gfx::ForgetPipeline(const DX12Pipeline* pipeline)
{
  if (m_current_pipeline == pipeline)
    SetPipeline(nullptr);
}

void D3D12Gfx::SetFramebuffer(AbstractFramebuffer* framebuffer)
{
  Update(m_current_framebuffer, framebuffer, Framebuffer);
}

void D3D12Gfx::SetScissorRect(const Common::Rectangle<int>& rect)
{
  Update(m_state.scissor, rect, Scissor);
}

void D3D12Gfx::SetViewport(float x, float y, float width, float height, float near_depth,
                           float far_depth)
{
  Update(m_state.viewport, {x, y, width, height, near_depth, far_depth}, Viewport);
}

void D3D12Gfx::SetTexture(u32 index, const AbstractTexture* texture)
{
  const auto* const ours = static_cast<const DX12Texture*>(texture);
  // Also when the slot holds it already: it may have been written to since.
  if (ours)
    ours->TransitionToState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  // An empty slot gets the null SRV, so the array holds a valid descriptor for it.
  SetTextureDescriptor(index,
                       ours ? ours->GetSRVDescriptor() : g_dx_context->GetNullSRVDescriptor());
}

void D3D12Gfx::SetTextureDescriptor(u32 index, D3D12_CPU_DESCRIPTOR_HANDLE view)
{
  Update(m_state.textures[index], view, Textures);
}

void D3D12Gfx::SetSamplerState(u32 index, const SamplerState& state)
{
  Update(m_state.samplers[index], state, Samplers);
}

// The slot number and both bools are ignored. There is a single image slot, so a later call
// replaces the earlier texture.
void D3D12Gfx::SetComputeImageTexture(u32, AbstractTexture* texture, bool, bool)
{
  Update(m_state.compute_image_texture, static_cast<const DX12Texture*>(texture), ComputeImage);
}

void D3D12Gfx::UnbindTexture(const AbstractTexture* texture)
{
  if (!texture)
    return;
  const D3D12_CPU_DESCRIPTOR_HANDLE view =
      static_cast<const DX12Texture*>(texture)->GetSRVDescriptor();
  // Slots remember only handles, so the texture is found by its SRV. One that is bound to several
  // slots is removed from each.
  for (u32 index = 0; index < NUM_TEXTURE_SLOTS; ++index)
  {
    if (m_state.textures[index] == view)
      SetTexture(index, nullptr);
  }
  if (m_state.compute_image_texture == texture)
    SetComputeImageTexture(0, nullptr, false, false);
}

void D3D12Gfx::SetConstantBuffer(ConstantSlot slot, D3D12_GPU_VIRTUAL_ADDRESS address)
{
  // The flags must follow the order of ConstantSlot: slot 0 sets PixelConstants itself, slot 2 the
  // flag two bits above it.
  Update(m_state.constant_buffers[u32(slot)], address, PixelConstants << u32(slot));
}

void D3D12Gfx::SetVertexBuffer(D3D12_GPU_VIRTUAL_ADDRESS address, D3D12_CPU_DESCRIPTOR_HANDLE view,
                               u32 stride, u32 size)
{
  Update(m_state.vertex_buffer, {address, size, stride}, VertexBuffer);
  Update(m_state.vertex_srv, view, VertexSRV);
}

void D3D12Gfx::SetIndexBuffer(D3D12_GPU_VIRTUAL_ADDRESS address, u32 size, DXGI_FORMAT format)
{
  Update(m_state.index_buffer, {address, size, format}, IndexBuffer);
}

void D3D12Gfx::SetPixelShaderUAV(D3D12_CPU_DESCRIPTOR_HANDLE view)
{
  Update(m_state.ps_uav, view, PixelUAV);
}
}  // namespace D3D12
