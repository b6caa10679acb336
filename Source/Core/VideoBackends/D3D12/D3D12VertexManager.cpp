#include "VideoBackends/D3D12/D3D12VertexManager.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoBackends/D3D12/Buffers.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Context.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoCommon/Draw/ConstantBlocks.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace D3D12
{
namespace
{
constexpr u32 VERTEX_STREAM_SIZE = 48 << 20;
constexpr u32 INDEX_STREAM_SIZE = 8 << 20;
constexpr u32 UNIFORM_STREAM_SIZE = 64 << 20;
constexpr u32 TEXEL_STREAM_SIZE = 16 << 20;

struct ConstantBlock : VideoCommon::ConstantBlock
{
  ConstantSlot slot;

  u32 GetPaddedSize() const { return Common::AlignUp(size, D3D12_CONSTANT_BUFFER_ALIGNMENT); }
};

/// In the order in which they lie in the ring.
std::array<ConstantBlock, 4> GetConstantBlocks()
{
  const VideoCommon::ConstantBlocks blocks = VideoCommon::GetConstantBlocks();
  return {{
      {blocks.pixel, ConstantSlot::Pixel},
      {blocks.vertex, ConstantSlot::Vertex},
      {blocks.geometry, ConstantSlot::Geometry},
      {blocks.custom_pixel, ConstantSlot::Custom},
  }};
}

/// Of the whole ring.
bool CreateBufferView(FixedDescriptor& view, const D3D12StreamBuffer& ring, DXGI_FORMAT format,
                      u32 element_size)
{
  if (!view.Allocate(g_dx_context->GetDescriptorHeapManager()))
    return false;
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension = D3D_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .NumElements = ring.GetSize() / element_size,
  };
  g_dx_context->GetDevice()->CreateShaderResourceView(ring.GetBuffer(), &desc, view.Get());
  return true;
}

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

  for (u32 i = 0; i < NUM_TEXEL_BUFFER_FORMATS; ++i)
  {
    const auto format = TexelBufferFormat(i);
    if (!CreateBufferView(m_texel_buffer_views[i], m_texel_stream_buffer,
                          D3DCommon::GetDXGIFormatForTexelBufferFormat(format),
                          GetTexelBufferElementSize(format)))
      return Fail("Failed to allocate descriptor for texel buffer");
  }
  if (!CreateBufferView(m_vertex_srv, m_vertex_stream_buffer, DXGI_FORMAT_R32_UINT, sizeof(u32)))
    return Fail("Failed to allocate descriptor for vertex srv");

  // So that no root parameter is ever without an address.
  UploadUniforms();
  return true;
}

void D3D12VertexManager::ResetBuffer(u32 stride)
{
  constexpr std::string_view warning =
      "Executing command list while waiting for space in vertex/index buffer";
  m_batch_dropped =
      !m_vertex_stream_buffer.ReserveOrSubmit(MAXVBUFFERSIZE, stride, warning) ||
      !m_index_stream_buffer.ReserveOrSubmit(MAXIBUFFERSIZE * sizeof(u16), sizeof(u16), warning);
  if (m_batch_dropped)
  {
    Common::ShowWarning(LogType::Video,
                        "Failed to allocate space in streaming buffers for pending draw");
    VertexManagerBase::ResetBuffer(stride);
    return;
  }

  m_batch_base_pointer = m_cur_buffer_pointer = m_vertex_stream_buffer.GetCurrentHostPointer();
  m_end_buffer_pointer = m_cur_buffer_pointer + MAXVBUFFERSIZE;
  m_index_generator.Start(reinterpret_cast<u16*>(m_index_stream_buffer.GetCurrentHostPointer()));
}

void D3D12VertexManager::CommitBuffer(u32 vertex_count, u32 stride, u32 index_count,
                                      u32& base_vertex, u32& base_index)
{
  base_vertex = stride == 0 ? 0 : m_vertex_stream_buffer.GetCurrentOffset() / stride;
  base_index = m_index_stream_buffer.GetCurrentOffset() / sizeof(u16);
  if (m_batch_dropped)
    return;

  const u32 vertex_bytes = vertex_count * stride;
  const u32 index_bytes = index_count * sizeof(u16);
  m_vertex_stream_buffer.CommitMemory(vertex_bytes);
  m_index_stream_buffer.CommitMemory(index_bytes);
  g_video_statistics.vertex_bytes_streamed += vertex_bytes;
  g_video_statistics.index_bytes_streamed += index_bytes;

  D3D12Gfx& gfx = *D3D12Gfx::GetInstance();
  gfx.SetVertexBuffer(m_vertex_stream_buffer.GetGPUPointer(), m_vertex_srv.Get(), stride,
                      VERTEX_STREAM_SIZE);
  gfx.SetIndexBuffer(m_index_stream_buffer.GetGPUPointer(), INDEX_STREAM_SIZE,
                     DXGI_FORMAT_R16_UINT);
}

void D3D12VertexManager::DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (m_batch_dropped)
    return;
  // A query, the bounding box or a descriptor table may submit the list that has the constants.
  D3D12Gfx::GetInstance()->ApplyState();
  if (AreConstantsStale())
    UploadUniforms();
  VertexManagerBase::DrawCurrentBatch(base_index, index_count, base_vertex);
}

bool D3D12VertexManager::AreConstantsStale() const
{
  return m_constants_fence_value != g_dx_context->GetCurrentFenceValue();
}

bool D3D12VertexManager::ReserveConstantStorage(u32 size)
{
  return m_uniform_stream_buffer.ReserveOrSubmit(
             size, D3D12_CONSTANT_BUFFER_ALIGNMENT,
             "Executing command list while waiting for space in uniform buffer") ||
         Fail("Failed to allocate space for constants in streaming buffer");
}

void D3D12VertexManager::UploadUniforms()
{
  const std::array blocks = GetConstantBlocks();
  if (!AreConstantsStale() && std::ranges::none_of(blocks, [](auto& block) { return block.dirty; }))
    return;

  // Room for all, since the reservation itself may make them stale.
  u32 total_size = 0;
  for (const ConstantBlock& block : blocks)
    total_size += block.GetPaddedSize();
  if (!ReserveConstantStorage(total_size))
    return;

  D3D12StreamBuffer& ring = m_uniform_stream_buffer;
  const bool upload_all = AreConstantsStale();
  for (const ConstantBlock& block : blocks)
  {
    if (!std::exchange(block.dirty, false) && !upload_all)
      continue;
    const u32 offset = ring.Append(block.data, block.size, block.GetPaddedSize());
    D3D12Gfx::GetInstance()->SetConstantBuffer(block.slot, ring.GetGPUPointer() + offset);
    g_video_statistics.uniform_bytes_streamed += block.size;
  }
  m_constants_fence_value = g_dx_context->GetCurrentFenceValue();
}

void D3D12VertexManager::UploadUtilityUniforms(const void* data, u32 size)
{
  for (const ConstantBlock& block : GetConstantBlocks())
    block.dirty = true;

  D3D12StreamBuffer& ring = m_uniform_stream_buffer;
  if (!ring.ReserveOrSubmit(
          size, D3D12_CONSTANT_BUFFER_ALIGNMENT,
          "Executing command buffer while waiting for ext space in uniform buffer"))
    return;

  const D3D12_GPU_VIRTUAL_ADDRESS address = ring.GetGPUPointer() + ring.Append(data, size, size);
  for (const auto slot : {ConstantSlot::Pixel, ConstantSlot::Vertex, ConstantSlot::Custom})
    D3D12Gfx::GetInstance()->SetConstantBuffer(slot, address);
  g_video_statistics.uniform_bytes_streamed += size;
}

bool D3D12VertexManager::ReserveTexelStorage(u32 size, u32 alignment)
{
  if (u64(size) + alignment > TEXEL_STREAM_SIZE)
    return false;
  if (m_texel_stream_buffer.ReserveOrSubmit(
          size, alignment, "Submitting command buffer while waiting for space in texel buffer"))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to allocate {} bytes from texel buffer", size);
  return false;
}

void D3D12VertexManager::BindTexelBuffer(u32 index, TexelBufferFormat format) const
{
  D3D12Gfx::GetInstance()->SetTextureDescriptor(index, m_texel_buffer_views[u32(format)].Get());
}

bool D3D12VertexManager::UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                                           u32& offset)
{
  const u32 element_size = GetTexelBufferElementSize(format);
  if (!ReserveTexelStorage(size, element_size))
    return false;

  offset = m_texel_stream_buffer.Append(data, size, size) / element_size;
  g_video_statistics.uniform_bytes_streamed += size;
  BindTexelBuffer(0, format);
  return true;
}

bool D3D12VertexManager::UploadTexelBufferWithPalette(const void* data, u32 size,
                                                      TexelBufferFormat format, u32& offset,
                                                      const void* palette, u32 palette_size,
                                                      TexelBufferFormat palette_format,
                                                      u32& palette_offset)
{
  // Both offsets count whole elements, so the start must suit the larger kind.
  const u32 element_size = GetTexelBufferElementSize(format);
  const u32 entry_size = GetTexelBufferElementSize(palette_format);
  if (!ReserveTexelStorage(size + entry_size + palette_size, std::max(element_size, entry_size)))
    return false;

  const u32 padded_size = Common::AlignUp(size, entry_size);
  offset = m_texel_stream_buffer.Append(data, size, padded_size) / element_size;
  palette_offset = m_texel_stream_buffer.Append(palette, palette_size, palette_size) / entry_size;
  g_video_statistics.uniform_bytes_streamed += padded_size + palette_size;
  BindTexelBuffer(0, format);
  BindTexelBuffer(1, palette_format);
  return true;
}
}  // namespace D3D12
