/*
 * Supplies the D3D12 side of streamed drawing: four upload rings for vertices, indices, uniforms
 * and texels, with fixed views of them. Initialize allocates the rings, describes them and hands
 * them to the base class, which then calls the Bind hooks with offsets into them. The hooks only
 * pass addresses and descriptors to D3D12Gfx, and PrepareBatchDraw has the gathered state applied.
 */
#include "VideoBackends/D3D12/D3D12VertexManager.h"

#include "Common/Alert.h"
#include "Common/EnumMap.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D12
{
namespace
{
/// Of the whole ring.
bool CreateBufferView(FixedDescriptor& view, const D3D12StreamBuffer& ring, DXGI_FORMAT format,
                      u32 element_size)
{
  if (!view.Allocate(g_dx_context->GetDescriptorHeapManager()))
    return false;
  // The view starts at element 0 and its size is counted in elements, not bytes: a ring of 1024
  // bytes with 4-byte elements has 256.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension = D3D_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .NumElements = ring.GetSize() / element_size,
  };
  g_dx_context->GetDevice()->CreateShaderResourceView(ring.GetBuffer(), &desc, view.Get());
  return true;
}

// Returns false in every case, so that a caller can warn and give up in one statement.
bool Fail(const Common::LocatedPattern<>& alert)
{
  Common::ShowWarning(LogType::Video, alert);
  return false;
}
}  // namespace

bool D3D12VertexManager::Initialize()
{
  if (!VertexManagerBase::Initialize())
    return false;

  if (!m_vertex_stream_buffer.AllocateBuffer(VERTEX_STREAM_SIZE) ||
      !m_index_stream_buffer.AllocateBuffer(INDEX_STREAM_SIZE) ||
      !m_uniform_stream_buffer.AllocateBuffer(UNIFORM_STREAM_SIZE) ||
      !m_texel_stream_buffer.AllocateBuffer(TEXEL_STREAM_SIZE))
    return Fail("Failed to allocate streaming buffers");

  // Each format gets its own view of the same bytes. BindTexelBuffer then just picks one, and no
  // descriptor has to be written while drawing.
  for (u32 i = 0; i < NUM_TEXEL_BUFFER_FORMATS; ++i)
  {
    const auto format = TexelBufferFormat(i);
    if (!CreateBufferView(m_texel_buffer_views[i], m_texel_stream_buffer,
                          D3DCommon::GetDXGIFormatForTexelBufferFormat(format),
                          GetTexelBufferElementSize(format)))
      return Fail("Failed to allocate descriptor for texel buffer");
  }
  // Shows the vertex ring to shaders as plain 32-bit words, whatever the vertex layout.
  if (!CreateBufferView(m_vertex_srv, m_vertex_stream_buffer, DXGI_FORMAT_R32_UINT, sizeof(u32)))
    return Fail("Failed to allocate descriptor for vertex srv");

  // Must follow the allocations and come before UploadUniforms, which needs the uniform ring.
  UseStreams({
      .vertices = &m_vertex_stream_buffer,
      .indices = &m_index_stream_buffer,
      .uniforms = &m_uniform_stream_buffer,
      .texels = &m_texel_stream_buffer,
      .fences = g_dx_context.get(),
      .uniform_alignment = D3D12_CONSTANT_BUFFER_ALIGNMENT,
      .uniforms_full_warning = "Executing command list while waiting for space in uniform buffer",
  });

  // So that no root parameter is ever without an address.
  UploadUniforms();
  return true;
}

void D3D12VertexManager::BindBatchBuffers(u32 stride)
{
  D3D12Gfx& gfx = *D3D12Gfx::GetInstance();
  // Address and size cover the whole ring, so from batch to batch only the stride can differ.
  gfx.SetVertexBuffer(m_vertex_stream_buffer.GetGPUPointer(), m_vertex_srv.Get(), stride,
                      VERTEX_STREAM_SIZE);
  gfx.SetIndexBuffer(m_index_stream_buffer.GetGPUPointer(), INDEX_STREAM_SIZE,
                     DXGI_FORMAT_R16_UINT);
}

void D3D12VertexManager::BindConstants(Block block, u32 offset, u32)
{
  using enum ConstantSlot;
  // Indexed by Block, so the entries must stand in the order of that enum, with CustomPixel last.
  // A new block needs its slot added here.
  constexpr Common::EnumMap<ConstantSlot, Block::CustomPixel> SLOTS{Pixel, Vertex, Geometry,
                                                                    Custom};
  D3D12Gfx::GetInstance()->SetConstantBuffer(SLOTS[block],
                                             m_uniform_stream_buffer.GetGPUPointer() + offset);
}

void D3D12VertexManager::BindUtilityUniforms(u32 offset, u32 size)
{
  // One upload serves all three blocks, which get the same address. The geometry constants are not
  // touched and keep their last address.
  for (const Block block : {Block::Pixel, Block::Vertex, Block::CustomPixel})
    BindConstants(block, offset, size);
}

void D3D12VertexManager::BindTexelBuffer(u32 index, TexelBufferFormat format)
{
  D3D12Gfx::GetInstance()->SetTextureDescriptor(index, m_texel_buffer_views[u32(format)].Get());
}

void D3D12VertexManager::PrepareBatchDraw()
{
  // A descriptor table may need a new list.
  D3D12Gfx::GetInstance()->ApplyState();
}
}  // namespace D3D12
