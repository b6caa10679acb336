/*
 * Writes the data of draws into ring buffers and has the backend bind it. A batch begins with
 * `ResetBuffer`, which reserves the largest possible room; the vertices then go straight into the
 * ring, `CommitBuffer` keeps what was used, and `DrawCurrentBatch` records the draw. Uniforms and
 * texels are reserved, appended and bound in one go. A reservation may submit the command buffer,
 * which makes the bound constants stale, so the fence counter is compared after such steps and the
 * blocks are uploaded again where it has moved.
 */
#include "VideoBackends/Shared/StreamingVertexManager.h"

#include <algorithm>
#include <utility>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoBackends/Shared/MappedStreamBuffer.h"
#include "VideoCommon/Draw/ConstantBlocks.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

void StreamingVertexManager::UseStreams(const Streams& streams)
{
  // The copy must come first, because `AlignUniforms` reads the alignment from it.
  m_streams = streams;
  m_uniform_buffer_reserve_size = AlignUniforms(sizeof(PSBlock)) + AlignUniforms(sizeof(VSBlock)) +
                                  AlignUniforms(sizeof(GSBlock));
}

void StreamingVertexManager::ResetBuffer(u32 stride)
{
  constexpr std::string_view warning =
      "Executing command list while waiting for space in vertex/index buffer";
  // How much the batch will need isn't known yet, so both rings must have room for the most it can
  // hold. The index ring isn't asked once the vertex ring has failed.
  m_batch_dropped =
      !m_streams.vertices->ReserveOrSubmit(MAXVBUFFERSIZE, stride, warning) ||
      !m_streams.indices->ReserveOrSubmit(MAXIBUFFERSIZE * sizeof(u16), sizeof(u16), warning);
  if (m_batch_dropped)
  {
    Common::ShowWarning(LogType::Video,
                        "Failed to allocate space in streaming buffers for pending draw");
    // The base class supplies scratch memory, so that the batch can still be written and then
    // thrown away.
    VertexManagerBase::ResetBuffer(stride);
    return;
  }

  m_batch_base_pointer = m_cur_buffer_pointer = m_streams.vertices->GetCurrentHostPointer();
  m_end_buffer_pointer = m_cur_buffer_pointer + MAXVBUFFERSIZE;
  m_index_generator.Start(reinterpret_cast<u16*>(m_streams.indices->GetCurrentHostPointer()));
}

void StreamingVertexManager::CommitBuffer(u32 vertex_count, u32 stride, u32 index_count,
                                          u32& base_vertex, u32& base_index)
{
  // Read before the commits, which move the offsets on. The room was reserved at a multiple of the
  // stride given to `ResetBuffer`, so with the same stride the division is exact: offset 4800 with
  // a stride of 24 gives vertex 200.
  base_vertex = stride == 0 ? 0 : m_streams.vertices->GetCurrentOffset() / stride;
  base_index = m_streams.indices->GetCurrentOffset() / sizeof(u16);
  if (m_batch_dropped)
    return;

  const u32 vertex_bytes = vertex_count * stride;
  const u32 index_bytes = index_count * sizeof(u16);
  m_streams.vertices->CommitMemory(vertex_bytes);
  m_streams.indices->CommitMemory(index_bytes);
  g_video_statistics.vertex_bytes_streamed += vertex_bytes;
  g_video_statistics.index_bytes_streamed += index_bytes;

  BindBatchBuffers(stride);
}

void StreamingVertexManager::DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (m_batch_dropped)
    return;
  // This, a query or the bounding box may submit the command buffer that has the constants.
  PrepareBatchDraw();
  if (AreConstantsStale())
    UploadUniforms();
  VertexManagerBase::DrawCurrentBatch(base_index, index_count, base_vertex);
}

bool StreamingVertexManager::AreConstantsStale() const
{
  return m_constants_fence_counter != m_streams.fences->GetCurrentFenceCounter();
}

u32 StreamingVertexManager::AlignUniforms(u32 size) const
{
  return Common::AlignUp(size, m_streams.uniform_alignment);
}

bool StreamingVertexManager::ReserveConstantStorage(u32 custom_size)
{
  if (m_streams.uniforms->ReserveOrSubmit(
          m_uniform_buffer_reserve_size + AlignUniforms(custom_size), m_streams.uniform_alignment,
          m_streams.uniforms_full_warning))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to allocate space for constants in streaming buffer");
  return false;
}

void StreamingVertexManager::UploadUniforms()
{
  const VideoCommon::ConstantBlocks blocks = VideoCommon::GetConstantBlocks();
  // Clean blocks are needed again too once the command buffer that they were bound for has been
  // submitted.
  if (!AreConstantsStale() && !blocks.IsAnyDirty())
    return;
  // Room for all, since the reservation itself may make them stale.
  if (!ReserveConstantStorage(blocks.custom_pixel.size))
    return;

  // Asked anew after the reservation: if that submitted, the clean blocks must be written as well.
  const bool upload_all = AreConstantsStale();
  const auto upload = [&](Block name, const VideoCommon::ConstantBlock& block)
  {
    const auto& [data, size, dirty] = block;
    // The exchange stands first so that the flag is cleared even when everything is uploaded
    // anyway.
    if (!std::exchange(dirty, false) && !upload_all)
      return;
    // The padding makes the next block start aligned, as the single reservation aligned only the
    // first.
    BindConstants(name, m_streams.uniforms->Append(data, size, AlignUniforms(size)), size);
    g_video_statistics.uniform_bytes_streamed += size;
  };
  upload(Block::Pixel, blocks.pixel);
  upload(Block::Vertex, blocks.vertex);
  upload(Block::Geometry, blocks.geometry);
  upload(Block::CustomPixel, blocks.custom_pixel);
  m_constants_fence_counter = m_streams.fences->GetCurrentFenceCounter();
}

void StreamingVertexManager::UploadUtilityUniforms(const void* data, u32 size)
{
  // The utility bindings take the place of the shaders' constants, so the next draw has to upload
  // and bind all of those again.
  MarkAllConstantsDirty();
  MappedStreamBuffer& ring = *m_streams.uniforms;
  if (!ring.ReserveOrSubmit(
          size, m_streams.uniform_alignment,
          "Executing command buffer while waiting for ext space in uniform buffer"))
    return;

  BindUtilityUniforms(ring.Append(data, size, size), size);
  g_video_statistics.uniform_bytes_streamed += size;
}

bool StreamingVertexManager::ReserveTexelStorage(u32 size, u32 alignment)
{
  // A request that exceeds the whole ring fails at once, since submitting couldn't make it fit.
  // The sum is taken in 64 bits, so that a size near the top of the range doesn't wrap round and
  // pass.
  if (u64(size) + alignment > m_streams.texels->GetSize())
    return false;
  if (m_streams.texels->ReserveOrSubmit(
          size, alignment, "Submitting command buffer while waiting for space in texel buffer"))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to allocate {} bytes from texel buffer", size);
  return false;
}

bool StreamingVertexManager::UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                                               u32& offset)
{
  const u32 element_size = GetTexelBufferElementSize(format);
  if (!ReserveTexelStorage(size, element_size))
    return false;

  offset = m_streams.texels->Append(data, size, size) / element_size;
  g_video_statistics.uniform_bytes_streamed += size;
  BindTexelBuffer(0, format);
  return true;
}

bool StreamingVertexManager::UploadTexelBufferWithPalette(const void* data, u32 size,
                                                          TexelBufferFormat format, u32& offset,
                                                          const void* palette, u32 palette_size,
                                                          TexelBufferFormat palette_format,
                                                          u32& palette_offset)
{
  // Both offsets count whole elements, so the start must suit the larger kind.
  const u32 element_size = GetTexelBufferElementSize(format);
  const u32 entry_size = GetTexelBufferElementSize(palette_format);
  // The extra entry covers the padding between texels and palette, which is less than one entry.
  if (!ReserveTexelStorage(size + entry_size + palette_size, std::max(element_size, entry_size)))
    return false;

  // With 10 bytes of texels at ring offset 64 and entries of 4 bytes, the texels are padded to 12,
  // the palette lies at byte 76, and `palette_offset` is 19.
  const u32 padded_size = Common::AlignUp(size, entry_size);
  offset = m_streams.texels->Append(data, size, padded_size) / element_size;
  palette_offset = m_streams.texels->Append(palette, palette_size, palette_size) / entry_size;
  g_video_statistics.uniform_bytes_streamed += padded_size + palette_size;
  BindTexelBuffer(0, format);
  BindTexelBuffer(1, palette_format);
  return true;
}
