/*
 * Streams the data of draws to the GPU: vertices and indices, shader constants, and texel data.
 * CommitBuffer copies a batch behind the last one in one of two large buffers, and moves to the
 * other when it is full. The Upload methods write constants and texels, then bind them through
 * state_manager. Writing goes through MapForWriting: appended data must not touch bytes in use,
 * while full buffers and rewritten constants are mapped with discard. The cursors count bytes, but
 * draws and shaders get their places in vertices, indices or elements.
 */
#include "VideoBackends/D3D/D3DVertexManager.h"

#include <algorithm>
#include <utility>

#include "Common/Align.h"
#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/StateManager.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoCommon/Draw/ConstantBlocks.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

namespace D3D
{
namespace
{
constexpr u32 STREAM_BUFFER_SIZE = 28 << 20;
constexpr u32 TEXEL_BUFFER_SIZE = 16 << 20;

HRESULT CreateDynamicBuffer(u32 size, u32 bind_flags, ComPtr<ID3D11Buffer>* buffer)
{
  const D3D11_BUFFER_DESC desc{
      .ByteWidth = size,
      .Usage = D3D11_USAGE_DYNAMIC,
      .BindFlags = bind_flags,
      .CPUAccessFlags = D3D11_CPU_ACCESS_WRITE,
  };
  return device->CreateBuffer(&desc, nullptr, buffer->Out());
}

/// With `discard` the draws so far keep the old bytes, and the new ones are undefined.
HRESULT MapForWriting(ID3D11Buffer* buffer, bool discard, u8** bytes)
{
  D3D11_MAPPED_SUBRESOURCE mapped{};
  // NO_OVERWRITE is a promise to leave alone the bytes that earlier draws may still read, which is
  // why callers write behind their cursor.
  const HRESULT hr = context->Map(
      buffer, 0, discard ? D3D11_MAP_WRITE_DISCARD : D3D11_MAP_WRITE_NO_OVERWRITE, 0, &mapped);
  *bytes = static_cast<u8*>(mapped.Data);
  return hr;
}

void CopyBytes(u8* to, const void* from, u32 size)
{
  std::copy_n(static_cast<const u8*>(from), size, to);
}
}  // namespace

D3DVertexManager::~D3DVertexManager()
{
  // The state manager is handed plain pointers, so the buffers and views are taken out of it
  // before the members release them.
  StateManager& state = *state_manager;
  state.SetVertexBuffer(nullptr, 0, 0);
  state.SetIndexBuffer(nullptr);
  state.SetPixelConstants(nullptr, nullptr);
  state.SetVertexConstants(nullptr);
  state.SetCustomConstants(nullptr);
  state.SetGeometryConstants(nullptr);
  for (const auto& view : m_texel_views)
    state.UnsetTexture(view.Get());
}

bool D3DVertexManager::Initialize()
{
  // Stops at the first failure. m_custom_constants stays empty here, and gets its buffer when a
  // custom block with data is first uploaded.
  return VertexManagerBase::Initialize() && CreateStreamBuffers() &&
         Reserve(m_vertex_constants, sizeof(VSBlock)) &&
         Reserve(m_geometry_constants, sizeof(GSBlock)) &&
         Reserve(m_pixel_constants, sizeof(PSBlock)) && CreateTexelBuffer();
}

bool D3DVertexManager::CreateStreamBuffers()
{
  for (ComPtr<ID3D11Buffer>& buffer : m_stream_buffers)
  {
    const HRESULT hr = CreateDynamicBuffer(
        STREAM_BUFFER_SIZE, D3D11_BIND_VERTEX_BUFFER | D3D11_BIND_INDEX_BUFFER, &buffer);
    if (!VERIFY_SUCCEEDED(hr, "Failed to create buffer: {}", DeviceResultFormatter::format(hr)))
      return false;
    D3DCommon::SetDebugObjectName(buffer.Get(), "Buffer of VertexManager");
  }
  return true;
}

bool D3DVertexManager::CreateTexelBuffer()
{
  const HRESULT hr =
      CreateDynamicBuffer(TEXEL_BUFFER_SIZE, D3D11_BIND_SHADER_RESOURCE, &m_texel_buffer);
  if (!VERIFY_SUCCEEDED(hr, "Creating texel buffer failed: {}", DeviceResultFormatter::format(hr)))
    return false;
  for (u32 format = 0; format < NUM_TEXEL_BUFFER_FORMATS; ++format)
  {
    if (!CreateTexelBufferView(TexelBufferFormat(format)))
      return false;
  }
  return true;
}

bool D3DVertexManager::CreateTexelBufferView(TexelBufferFormat format)
{
  // The view spans the whole buffer, so one for each format serves any upload, and the shader is
  // given an offset. With elements of 8 bytes it has 16,777,216 / 8 = 2,097,152 of them.
  const D3D11_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = D3DCommon::GetDXGIFormatForTexelBufferFormat(format),
      .ViewDimension = D3D_SRV_DIMENSION_BUFFER,
      .NumElements = TEXEL_BUFFER_SIZE / GetTexelBufferElementSize(format),
  };
  const HRESULT hr =
      device->CreateShaderResourceView(m_texel_buffer.Get(), &desc, m_texel_views[format].Out());
  return VERIFY_SUCCEEDED(hr, "Failed to create SRV for texel buffer: {}",
                          DeviceResultFormatter::format(hr));
}

void D3DVertexManager::CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                                    u32& base_index)
{
  // With the cursor at 100, 3 vertices of 9 bytes and 3 indices, the start is rounded up to 108,
  // the vertices end at 135 and the indices start at 136. That makes base_vertex 108 / 9 = 12 and
  // base_index 136 / 2 = 68, and the cursor ends at 142.
  const u32 vertex_bytes = vertex_count * stride;
  const u32 index_bytes = index_count * sizeof(u16);
  const auto index_start = [=](u32 vertex_start)
  { return Common::AlignUp(vertex_start + vertex_bytes, sizeof(u16)); };

  // Draws tell their place in whole vertices.
  u32 start = Common::AlignUp(m_cursor, std::max(stride, 1u));
  u32 buffer_index = m_current_buffer;
  // A batch that would end right at the buffer's end counts as too long as well. The other buffer
  // is then mapped with discard and filled from 0, while draws already made keep their bytes.
  const bool is_full = index_start(start) + index_bytes >= STREAM_BUFFER_SIZE;
  if (is_full)
  {
    start = 0;
    buffer_index ^= 1;
  }
  // The stride can be 0: the max above then avoids rounding to a multiple of 0, and this a
  // division by it.
  base_vertex = stride == 0 ? 0 : start / stride;
  base_index = index_start(start) / sizeof(u16);

  ID3D11Buffer* const buffer = m_stream_buffers[buffer_index].Get();
  if (u8 * mapped; SUCCEEDED(MapForWriting(buffer, is_full, &mapped)))
  {
    CopyBytes(mapped + start, m_batch_base_pointer, vertex_bytes);
    CopyBytes(mapped + index_start(start), m_index_generator.GetIndices(), index_bytes);
    context->Unmap(buffer, 0);

    // Recorded after the copy, so a failed map leaves the place where it was.
    m_current_buffer = buffer_index;
    m_cursor = index_start(start) + index_bytes;
    g_video_statistics.vertex_bytes_streamed += index_start(start) - start;
    g_video_statistics.index_bytes_streamed += index_bytes;
  }
  state_manager->SetVertexBuffer(buffer, stride, 0);
  state_manager->SetIndexBuffer(buffer);
}

ComPtr<ID3D11Buffer> D3DVertexManager::AllocateConstantBuffer(u32 size)
{
  ComPtr<ID3D11Buffer> buffer;
  // Direct3D 11 wants the width of a constant buffer in multiples of 16 bytes, so 100 becomes 112.
  const HRESULT hr =
      CreateDynamicBuffer(Common::AlignUp(size, 16), D3D11_BIND_CONSTANT_BUFFER, &buffer);
  if (VERIFY_SUCCEEDED(hr, "Failed to create shader constant buffer (size={}): {}", size,
                       DeviceResultFormatter::format(hr)))
    D3DCommon::SetDebugObjectName(buffer.Get(), "constant buffer");
  return buffer;
}

bool D3DVertexManager::Reserve(ConstantBuffer& constants, u32 size)
{
  if (size <= constants.size)
    return true;
  // When the larger buffer can't be made, the old one and its size stay as they are. The size kept
  // is the one asked for, not the rounded one.
  ComPtr<ID3D11Buffer> larger = AllocateConstantBuffer(size);
  if (!larger)
    return false;
  constants = {std::move(larger), size};
  return true;
}

void D3DVertexManager::UpdateConstantBuffer(ConstantBuffer& constants, const void* data, u32 size)
{
  u8* mapped;
  // With size 0 nothing is reserved or mapped, so a block without data may leave its buffer null.
  // Discard makes the bytes past size undefined when the buffer is larger than the data.
  if (size == 0 || !Reserve(constants, size) ||
      FAILED(MapForWriting(constants.buffer.Get(), true, &mapped)))
    return;
  CopyBytes(mapped, data, size);
  context->Unmap(constants.buffer.Get(), 0);
  g_video_statistics.uniform_bytes_streamed += size;
}

void D3DVertexManager::UploadUniforms()
{
  const auto upload = [](const VideoCommon::ConstantBlock& block, ConstantBuffer& constants)
  {
    // Tests and clears the flag in one go, so an unchanged block isn't copied again and its buffer
    // keeps the last bytes.
    if (std::exchange(block.dirty, false))
      UpdateConstantBuffer(constants, block.data, block.size);
  };
  const VideoCommon::ConstantBlocks blocks = VideoCommon::GetConstantBlocks();
  upload(blocks.vertex, m_vertex_constants);
  upload(blocks.geometry, m_geometry_constants);
  upload(blocks.pixel, m_pixel_constants);
  upload(blocks.custom_pixel, m_custom_constants);

  // Pixel shaders read the vertex block for their lighting, and whenever they have custom code.
  StateManager& state = *state_manager;
  state.SetPixelConstants(m_pixel_constants.buffer.Get(), m_vertex_constants.buffer.Get());
  state.SetVertexConstants(m_vertex_constants.buffer.Get());
  state.SetCustomConstants(m_custom_constants.buffer.Get());
  state.SetGeometryConstants(m_geometry_constants.buffer.Get());
}

void D3DVertexManager::UploadUtilityUniforms(const void* data, u32 size)
{
  // The data overwrites the vertex block's buffer. Marking the blocks dirty makes the next
  // UploadUniforms write the real constants back.
  MarkAllConstantsDirty();
  UpdateConstantBuffer(m_vertex_constants, data, size);

  ID3D11Buffer* const buffer = m_vertex_constants.buffer.Get();
  state_manager->SetPixelConstants(buffer, nullptr);
  state_manager->SetVertexConstants(buffer);
  state_manager->SetGeometryConstants(buffer);
}

u8* D3DVertexManager::MapTexelBuffer(u32 required_size, u32 alignment)
{
  const bool is_full =
      Common::AlignUp(m_texel_offset, alignment) + required_size > TEXEL_BUFFER_SIZE;
  u8* mapped;
  const HRESULT hr = MapForWriting(m_texel_buffer.Get(), is_full, &mapped);
  if (!VERIFY_SUCCEEDED(hr, "Failed to map texel buffer: {}", DeviceResultFormatter::format(hr)))
    return nullptr;
  if (is_full)
    m_texel_offset = 0;
  return mapped;
}

u32 D3DVertexManager::AppendTexels(u8* mapped, const void* data, u32 size, TexelBufferFormat format)
{
  const u32 element_size = GetTexelBufferElementSize(format);
  // From offset 10 with elements of 4 bytes, 6 bytes go to 12, the offset becomes 18, and the
  // result is 12 / 4 = 3.
  const u32 start = Common::AlignUp(m_texel_offset, element_size);
  CopyBytes(mapped + start, data, size);
  m_texel_offset = start + size;
  g_video_statistics.uniform_bytes_streamed += size;
  return start / element_size;
}

bool D3DVertexManager::UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                                         u32& offset)
{
  if (size > TEXEL_BUFFER_SIZE)
    return false;
  u8* const mapped = MapTexelBuffer(size, GetTexelBufferElementSize(format));
  if (!mapped)
    return false;
  offset = AppendTexels(mapped, data, size, format);
  context->Unmap(m_texel_buffer.Get(), 0);

  state_manager->SetTexture(0, m_texel_views[format].Get());
  return true;
}

bool D3DVertexManager::UploadTexelBufferWithPalette(const void* data, u32 size,
                                                    TexelBufferFormat format, u32& offset,
                                                    const void* palette, u32 palette_size,
                                                    TexelBufferFormat palette_format,
                                                    u32& palette_offset)
{
  // With room for the gap ahead of the palette's first entry.
  const u64 required_size = u64(size) + palette_size + GetTexelBufferElementSize(palette_format);
  // The sum is made in 64 bits, so two huge sizes can't wrap around and pass. After this test it
  // fits the u32 that MapTexelBuffer takes.
  if (required_size > TEXEL_BUFFER_SIZE)
    return false;
  // Both parts go in under one map: with a second one, a full buffer could be discarded between
  // them and the texels lost.
  u8* const mapped = MapTexelBuffer(u32(required_size), GetTexelBufferElementSize(format));
  if (!mapped)
    return false;
  offset = AppendTexels(mapped, data, size, format);
  palette_offset = AppendTexels(mapped, palette, palette_size, palette_format);
  context->Unmap(m_texel_buffer.Get(), 0);

  state_manager->SetTexture(0, m_texel_views[format].Get());
  state_manager->SetTexture(1, m_texel_views[palette_format].Get());
  return true;
}
}  // namespace D3D
