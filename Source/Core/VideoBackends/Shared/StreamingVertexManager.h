#pragma once

#include <string_view>

#include "VideoCommon/Draw/VertexManagerBase.h"

class MappedStreamBuffer;

namespace VideoCommon
{
class FenceCounters;
}

/// Streams vertices, indices, uniforms and texels through a ring each, for the APIs whose commands
/// we submit ourselves. A backend makes the rings, and binds what was written into them.
class StreamingVertexManager : public VertexManagerBase
{
public:
  void UploadUniforms() final;
  void UploadUtilityUniforms(const void* data, u32 size) final;
  bool UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format, u32& offset) final;
  bool UploadTexelBufferWithPalette(const void* data, u32 size, TexelBufferFormat format,
                                    u32& offset, const void* palette, u32 palette_size,
                                    TexelBufferFormat palette_format, u32& palette_offset) final;

protected:
  static constexpr u32 VERTEX_STREAM_SIZE = 48 << 20;
  static constexpr u32 INDEX_STREAM_SIZE = 8 << 20;
  static constexpr u32 UNIFORM_STREAM_SIZE = 64 << 20;
  static constexpr u32 TEXEL_STREAM_SIZE = 16 << 20;

  struct Streams
  {
    MappedStreamBuffer* vertices;
    MappedStreamBuffer* indices;
    MappedStreamBuffer* uniforms;
    MappedStreamBuffer* texels;
    const VideoCommon::FenceCounters* fences;
    u32 uniform_alignment;
    std::string_view uniforms_full_warning;
  };

  enum class Block : u8
  {
    Pixel,
    Vertex,
    Geometry,
    CustomPixel,
  };

  /// At the start, once the rings are there.
  void UseStreams(const Streams& streams);

private:
  /// The whole rings of vertices and of indices.
  virtual void BindBatchBuffers(u32 stride) = 0;
  /// The custom block may be empty.
  virtual void BindConstants(Block block, u32 offset, u32 size) = 0;
  virtual void BindUtilityUniforms(u32 offset, u32 size) = 0;
  /// The whole ring of texels.
  virtual void BindTexelBuffer(u32 index, TexelBufferFormat format) = 0;
  /// Whatever may yet submit commands before a batch is drawn.
  virtual void PrepareBatchDraw() {}

  void ResetBuffer(u32 stride) final;
  void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                    u32& base_index) final;
  void DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex) final;

  /// The ring keeps a block only for the command buffer that it was written for.
  bool AreConstantsStale() const;
  u32 AlignUniforms(u32 size) const;
  bool ReserveConstantStorage(u32 custom_size);
  bool ReserveTexelStorage(u32 size, u32 alignment);

  Streams m_streams{};
  u32 m_uniform_buffer_reserve_size = 0;  // for the three blocks of a fixed size
  u64 m_constants_fence_counter = 0;      // of the command buffer that the bound blocks belong to
  bool m_batch_dropped = false;           // it found no room, and lies in the scratch buffers
};
