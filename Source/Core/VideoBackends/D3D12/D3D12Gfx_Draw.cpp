/*
 * Turns the noted bindings into commands when a draw or a dispatch needs them. Both first build
 * their descriptor tables, which may submit the list and start another, and only then record
 * anything that must be in the same list as the work itself. A draw goes on to the framebuffer,
 * the fixed-function state and the root parameters, sending just what has its dirty bit set. A bit
 * that the current pipeline has no use for stays set until a pipeline comes that does. A dispatch
 * shares the texture and sampler tables but sets its root parameters every time.
 */
#include "Common/Log.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Framebuffer.h"
#include "VideoBackends/D3D12/DX12Pipeline.h"
#include "VideoBackends/D3D12/DX12Shader.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"

namespace D3D12
{
void D3D12Gfx::Draw(u32 base_vertex, u32 vertex_count)
{
  if (ApplyState())
    g_dx_context->GetCommandList()->DrawInstanced(vertex_count, 1, base_vertex, 0);
}

void D3D12Gfx::DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (!ApplyState())
    return;
  // Fetched after `ApplyState`, which may have replaced the list. With a base of 100 and an index
  // of 3 the shader sees 3, and needs the constant to arrive at vertex 103.
  ID3D12GraphicsCommandList* const list = g_dx_context->GetCommandList();
  // The vertex number that a shader sees is without the base.
  if (GetPipeline()->UsesVertexSRV())
    list->SetGraphicsRoot32BitConstant(RootParameter::BaseVertex, base_vertex, 0);
  list->DrawIndexedInstanced(index_count, 1, base_index, s32(base_vertex), 0);
}

void D3D12Gfx::DispatchComputeShader(const AbstractShader* shader, u32, u32, u32, u32 groups_x,
                                     u32 groups_y, u32 groups_z)
{
  UpdateDescriptorTables(nullptr);
  // Recorded after the tables are done, so that the barrier is in the same list as the dispatch.
  if (m_state.compute_image_texture)
    m_state.compute_image_texture->TransitionToState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);

  ID3D12GraphicsCommandList* const list = g_dx_context->GetCommandList();
  if (TakeDirtyBit(ComputeSignature))
    list->SetComputeRootSignature(g_dx_context->GetComputeRootSignature());
  list->SetPipelineState(static_cast<const DX12Shader*>(shader)->GetComputePipeline());
  // Compute root parameters are separate from those of draws, and the dirty bits of the tables
  // speak for the graphics side. They are left alone here, so a table made for this dispatch still
  // reaches the next draw.
  list->SetComputeRootConstantBufferView(RootParameter::PixelConstants,
                                         GetConstantBuffer(ConstantSlot::Pixel));
  list->SetComputeRootDescriptorTable(RootParameter::Textures, m_state.srv_table);
  list->SetComputeRootDescriptorTable(RootParameter::Samplers, m_state.sampler_table);
  list->SetComputeRootDescriptorTable(RootParameter::ComputeImage, m_state.compute_uav_table);
  list->Dispatch(groups_x, groups_y, groups_z);

  // A list has one pipeline for both kinds of work.
  m_dirty_bits |= Pipeline;
}

bool D3D12Gfx::ApplyState()
{
  if (!m_current_pipeline || !m_current_framebuffer)
    return false;

  // First, since they may need a new command list.
  UpdateDescriptorTables(GetPipeline());
  BindFramebuffer();
  ApplyFixedFunctionState();
  ApplyRootParameters();
  return true;
}

// If the view heap is full, the list is submitted and the views are tried again in the next. If
// only the samplers fail, the views have to be made again as well, because the new list starts
// with everything dirty. The heaps are bound last, for the list that came out of the loop, and
// before any table is set from them.
void D3D12Gfx::UpdateDescriptorTables(const DX12Pipeline* pipeline)
{
  // A new list has room for views. Its samplers may be as full as they were left, but only once.
  while (true)
  {
    const bool has_views = UpdateViewTables(pipeline);
    if (has_views && UpdateSamplerTable())
      break;
    LogWarning(LogType::Video, "Executing command list while waiting for temporary {}",
               has_views ? "samplers" : "descriptors");
    ExecuteCommandList(false);
  }
  if (TakeDirtyBit(DescriptorHeaps))
    g_dx_context->BindDescriptorHeaps();
}

bool D3D12Gfx::UpdateViewTables(const DX12Pipeline* pipeline)
{
  if (!UpdateViewTable(Textures, m_state.textures, TextureTable, m_state.srv_table))
    return false;
  if (!pipeline)
    return UpdateComputeUAVTable();
  // When the signature has no bounding box, the view's bit is not taken, so a later pipeline that
  // has one still gets its table.
  if (pipeline->GetRootSignature()->bounding_box &&
      !UpdateViewTable(PixelUAV, {&m_state.ps_uav, 1}, UAVTable, m_state.uav_table))
    return false;
  return !pipeline->UsesVertexSRV() || UpdateViewTable(VertexSRV, {&m_state.vertex_srv, 1},
                                                       VertexSRVTable, m_state.vertex_srv_table);
}

// Gathers scattered views into one contiguous run, as a root table requires. It takes a new run
// for each change because draws already recorded still refer to the old one. The views' bit is
// gone even when allocation fails, so a caller that gets false must submit the list, which sets it
// again.
bool D3D12Gfx::UpdateViewTable(DirtyBit views_bit,
                               std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> views,
                               DirtyBit table_bit, D3D12_GPU_DESCRIPTOR_HANDLE& table)
{
  if (!TakeDirtyBit(views_bit))
    return true;
  DescriptorHandle run;
  if (!g_dx_context->GetDescriptorAllocator().Allocate(u32(views.size()), &run))
    return false;

  g_dx_context->GetDevice()->CopyDescriptors(u32(views.size()), run.cpu_handle, views.data(),
                                             D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  table = run.gpu_handle;
  m_dirty_bits |= table_bit;
  return true;
}

// Sets no bit for its table, since a dispatch passes the handle on each time.
bool D3D12Gfx::UpdateComputeUAVTable()
{
  if (!TakeDirtyBit(ComputeImage))
    return true;
  DescriptorHandle slot;
  if (!g_dx_context->GetDescriptorAllocator().Allocate(1, &slot))
    return false;

  ID3D12Device* const device = g_dx_context->GetDevice();
  if (const DX12Texture* const image = m_state.compute_image_texture)
  {
    device->CopyDescriptorsSimple(1, slot.cpu_handle, image->GetUAVDescriptor(),
                                  D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  }
  else
  {
    constexpr D3D12_UNORDERED_ACCESS_VIEW_DESC nothing{};
    device->CreateUnorderedAccessView(nullptr, &nothing, slot.cpu_handle);
  }
  m_state.compute_uav_table = slot.gpu_handle;
  return true;
}

bool D3D12Gfx::UpdateSamplerTable()
{
  if (!TakeDirtyBit(Samplers))
    return true;
  // One handle stands for the whole set of samplers. As with the views, failure relies on the
  // caller submitting the list to get the bit back.
  if (!g_dx_context->GetSamplerAllocator().GetGroupHandle(m_state.samplers, &m_state.sampler_table))
  {
    // The other lists have seen much the same sets, and would be full next.
    g_dx_context->ResetSamplerAllocators();
    return false;
  }
  m_dirty_bits |= SamplerTable;
  return true;
}

void D3D12Gfx::BindFramebuffer()
{
  // One that stays bound may have been read or copied into since the last draw.
  if (TakeDirtyBit(Framebuffer))
    GetFramebuffer()->Bind(m_state.using_integer_rtv);
  else
    GetFramebuffer()->TransitionAttachments();
}

void D3D12Gfx::ApplyFixedFunctionState()
{
  ID3D12GraphicsCommandList* const list = g_dx_context->GetCommandList();
  // A dispatch sets this bit too, so the pipeline is sent again after one even if the same
  // pipeline is still current.
  if (TakeDirtyBit(Pipeline))
    list->SetPipelineState(GetPipeline()->GetPipeline());
  if (TakeDirtyBit(Viewport))
  {
    const auto& [x, y, width, height, near_depth, far_depth] = m_state.viewport;
    const D3D_VIEWPORT viewport{x, y, width, height, near_depth, far_depth};
    list->RSSetViewports(1, &viewport);
  }
  if (TakeDirtyBit(Scissor))
  {
    const auto& [left, top, right, bottom] = m_state.scissor;
    const RECT scissor{left, top, right, bottom};
    list->RSSetScissorRects(1, &scissor);
  }
  if (TakeDirtyBit(VertexBuffer))
    list->IASetVertexBuffers(0, 1, &m_state.vertex_buffer);
  if (TakeDirtyBit(IndexBuffer))
    list->IASetIndexBuffer(&m_state.index_buffer);
  if (TakeDirtyBit(Topology))
    list->IASetPrimitiveTopology(m_state.primitive_topology);
}

void D3D12Gfx::ApplyRootParameters()
{
  ID3D12GraphicsCommandList* const list = g_dx_context->GetCommandList();
  // The signature goes first because parameters are set against it. Changing to a different one
  // makes the earlier root arguments invalid, so whoever sets this bit for a new signature must
  // also set those in `RootParameters`.
  if (TakeDirtyBit(GraphicsSignature))
    list->SetGraphicsRootSignature(m_state.root_signature->object.Get());
  if (TakeDirtyBit(PixelConstants))
    list->SetGraphicsRootConstantBufferView(RootParameter::PixelConstants,
                                            GetConstantBuffer(ConstantSlot::Pixel));
  if (TakeDirtyBit(TextureTable))
    list->SetGraphicsRootDescriptorTable(RootParameter::Textures, m_state.srv_table);
  if (TakeDirtyBit(SamplerTable))
    list->SetGraphicsRootDescriptorTable(RootParameter::Samplers, m_state.sampler_table);
  // For a utility pipeline the remaining bits stay pending, and the next pipeline of the other
  // kind sends them.
  if (!GetPipeline()->IsUtility())
    ApplyGXRootParameters();
}

void D3D12Gfx::ApplyGXRootParameters()
{
  ID3D12GraphicsCommandList* const list = g_dx_context->GetCommandList();
  const RootSignature& signature = *m_state.root_signature;
  const auto point = [&](u32 parameter, ConstantSlot slot)
  { list->SetGraphicsRootConstantBufferView(parameter, GetConstantBuffer(slot)); };

  // One block is read by several stages through separate root parameters, so a single changed
  // address is sent three times. The pixel stage's parameter number comes from the signature.
  if (TakeDirtyBit(VertexConstants))
  {
    point(RootParameter::VertexConstants, ConstantSlot::Vertex);
    point(RootParameter::VertexConstantsAgain, ConstantSlot::Vertex);
    point(signature.pixel_stage_vertex_constants, ConstantSlot::Vertex);
  }
  if (TakeDirtyBit(CustomConstants))
  {
    point(RootParameter::VertexCustomConstants, ConstantSlot::Custom);
    point(RootParameter::PixelCustomConstants, ConstantSlot::Custom);
  }
  if (TakeDirtyBit(GeometryConstants))
  {
    point(RootParameter::GeometryConstants, ConstantSlot::Geometry);
    // This second parameter is optional, and is only dereferenced when the signature has it.
    if (signature.geometry_stage_constants)
      point(*signature.geometry_stage_constants, ConstantSlot::Geometry);
  }

  // These two bits wait for a pipeline that reads the table.
  if (GetPipeline()->UsesVertexSRV() && TakeDirtyBit(VertexSRVTable))
    list->SetGraphicsRootDescriptorTable(RootParameter::VertexBuffer, m_state.vertex_srv_table);
  // The signature is tested before the bit is taken. In the opposite order, a pipeline without a
  // bounding box would clear the bit and the table would never be set for the next one that has
  // it.
  if (signature.bounding_box && TakeDirtyBit(UAVTable))
    list->SetGraphicsRootDescriptorTable(*signature.bounding_box, m_state.uav_table);
}
}  // namespace D3D12
