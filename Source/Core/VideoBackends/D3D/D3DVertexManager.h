#pragma once

#include <array>

#include "Common/EnumMap.h"
#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Draw/VertexManagerBase.h"

namespace D3D
{
/// Appends to buffers that the driver replaces when they are full, so it never waits for the GPU.
/// A batch is gathered in the base's memory and copied when it ends.
class D3DVertexManager final : public VertexManagerBase
{
public:
  ~D3DVertexManager() override;

  bool Initialize() override;
  void UploadUniforms() override;
  void UploadUtilityUniforms(const void* data, u32 size) override;
  bool UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                         u32& offset) override;
  bool UploadTexelBufferWithPalette(const void* data, u32 size, TexelBufferFormat format,
                                    u32& offset, const void* palette, u32 palette_size,
                                    TexelBufferFormat palette_format, u32& palette_offset) override;

private:
  struct ConstantBuffer
  {
    ComPtr<ID3D11Buffer> buffer;
    u32 size = 0;
  };

  void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                    u32& base_index) override;

  bool CreateStreamBuffers();
  bool CreateTexelBuffer();
  bool CreateTexelBufferView(TexelBufferFormat format);

  static ComPtr<ID3D11Buffer> AllocateConstantBuffer(u32 size);
  /// Replaces a buffer that is too small, which must then be bound anew.
  static bool Reserve(ConstantBuffer& constants, u32 size);
  static void UpdateConstantBuffer(ConstantBuffer& constants, const void* data, u32 size);

  /// Moves the offset to where there is room, and returns the buffer's first byte, or null.
  u8* MapTexelBuffer(u32 required_size, u32 alignment);
  /// Into the mapped buffer. Returns the place in elements.
  u32 AppendTexels(u8* mapped, const void* data, u32 size, TexelBufferFormat format);

  // Each holds the vertices of a batch, then its indices.
  std::array<ComPtr<ID3D11Buffer>, 2> m_stream_buffers;
  u32 m_current_buffer = 0;
  u32 m_cursor = 0;

  ConstantBuffer m_vertex_constants;  // also those of utility draws
  ConstantBuffer m_geometry_constants;
  ConstantBuffer m_pixel_constants;
  ConstantBuffer m_custom_constants;

  ComPtr<ID3D11Buffer> m_texel_buffer;
  Common::EnumMap<ComPtr<ID3D11ShaderResourceView>, TexelBufferFormat::R32G32> m_texel_views;
  u32 m_texel_offset = 0;
};
}  // namespace D3D
