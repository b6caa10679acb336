#include "VideoBackends/Vulkan/VKVertexManager.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoBackends/Vulkan/CommandBufferManager.h"
#include "VideoBackends/Vulkan/StateTracker.h"
#include "VideoBackends/Vulkan/VKStreamBuffer.h"
#include "VideoBackends/Vulkan/VulkanContext.h"
#include "VideoCommon/Draw/ConstantBlocks.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

namespace Vulkan
{
namespace
{
constexpr u32 VERTEX_STREAM_SIZE = 48 << 20;
constexpr u32 INDEX_STREAM_SIZE = 8 << 20;
constexpr u32 UNIFORM_STREAM_SIZE = 64 << 20;
constexpr u32 TEXEL_STREAM_SIZE = 16 << 20;

constexpr Common::EnumMap<VkFormat, TexelBufferFormat::R32G32> TEXEL_FORMATS{
    VK_FORMAT_R8_UINT, VK_FORMAT_R16_UINT, VK_FORMAT_R8G8B8A8_UINT, VK_FORMAT_R32G32_UINT};
}  // namespace

VKVertexManager::VKVertexManager() = default;
VKVertexManager::~VKVertexManager() = default;

bool VKVertexManager::Initialize()
{
  if (!VertexManagerBase::Initialize())
    return false;

  m_vertex_stream_buffer = VKStreamBuffer::Create(
      VK_BUFFER_USAGE_VERTEX_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_BUFFER_BIT, VERTEX_STREAM_SIZE);
  m_index_stream_buffer =
      VKStreamBuffer::Create(VK_BUFFER_USAGE_INDEX_BUFFER_BIT, INDEX_STREAM_SIZE);
  m_uniform_stream_buffer =
      VKStreamBuffer::Create(VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT, UNIFORM_STREAM_SIZE);
  if (!m_vertex_stream_buffer || !m_index_stream_buffer || !m_uniform_stream_buffer)
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate streaming buffers");
    return false;
  }

  const GPUInfo& gpu = g_vk_context->GPU();
  m_uniform_alignment = u32(gpu.minUniformBufferOffsetAlignment);
  m_uniform_buffer_reserve_size = AlignUniforms(sizeof(PSBlock)) + AlignUniforms(sizeof(VSBlock)) +
                                  AlignUniforms(sizeof(GSBlock));

  // The view of single bytes spans the whole ring.
  m_texel_stream_buffer =
      VKStreamBuffer::Create(VK_BUFFER_USAGE_UNIFORM_TEXEL_BUFFER_BIT,
                             std::min(TEXEL_STREAM_SIZE, gpu.maxTexelBufferElements));
  if (!m_texel_stream_buffer)
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate streaming texel buffer");
    return false;
  }
  for (u32 format = 0; format < NUM_TEXEL_BUFFER_FORMATS; ++format)
  {
    if (!CreateTexelBufferView(TexelBufferFormat(format)))
    {
      Common::ShowWarning(LogType::Video, "Failed to create texel buffer view");
      return false;
    }
  }

  // Descriptor sets are written whole, also for shaders that read none of this.
  StateTracker& tracker = *StateTracker::GetInstance();
  const VkBuffer uniforms = m_uniform_stream_buffer->GetBuffer();
  tracker.SetDrawUniformBuffer(DrawUniformBlock::Pixel, uniforms, 0, sizeof(PSBlock));
  tracker.SetDrawUniformBuffer(DrawUniformBlock::Vertex, uniforms, 0, sizeof(VSBlock));
  tracker.SetDrawUniformBuffer(DrawUniformBlock::Geometry, uniforms, 0, sizeof(GSBlock));
  tracker.SetUtilityUniformBuffer(uniforms, 0, sizeof(VSBlock));
  for (u32 index = 0; index < NUM_COMPUTE_TEXEL_BUFFERS; ++index)
    tracker.SetTexelBuffer(index, m_texel_buffer_views[TexelBufferFormat::R8]);
  return true;
}

bool VKVertexManager::CreateTexelBufferView(TexelBufferFormat format)
{
  const VkBufferViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_VIEW_CREATE_INFO,
      .buffer = m_texel_stream_buffer->GetBuffer(),
      .format = TEXEL_FORMATS[format],
      .range = VK_WHOLE_SIZE,
  };
  return Succeeded(
      m_texel_buffer_views[format].Create(vkCreateBufferView, g_vk_context->Device(), &info),
      "vkCreateBufferView failed: ");
}

void VKVertexManager::ResetBuffer(u32 stride)
{
  constexpr std::string_view warning =
      "Executing command list while waiting for space in vertex/index buffer";
  m_batch_dropped =
      !m_vertex_stream_buffer->ReserveOrSubmit(MAXVBUFFERSIZE, stride, warning) ||
      !m_index_stream_buffer->ReserveOrSubmit(MAXIBUFFERSIZE * sizeof(u16), sizeof(u16), warning);
  if (m_batch_dropped)
  {
    Common::ShowWarning(LogType::Video,
                        "Failed to allocate space in streaming buffers for pending draw");
    VertexManagerBase::ResetBuffer(stride);
    return;
  }

  m_batch_base_pointer = m_cur_buffer_pointer = m_vertex_stream_buffer->GetCurrentHostPointer();
  m_end_buffer_pointer = m_cur_buffer_pointer + MAXVBUFFERSIZE;
  m_index_generator.Start(reinterpret_cast<u16*>(m_index_stream_buffer->GetCurrentHostPointer()));
}

void VKVertexManager::CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                                   u32& base_index)
{
  base_vertex = stride == 0 ? 0 : m_vertex_stream_buffer->GetCurrentOffset() / stride;
  base_index = m_index_stream_buffer->GetCurrentOffset() / sizeof(u16);
  if (m_batch_dropped)
    return;

  const u32 vertex_bytes = vertex_count * stride;
  const u32 index_bytes = index_count * sizeof(u16);
  m_vertex_stream_buffer->CommitMemory(vertex_bytes);
  m_index_stream_buffer->CommitMemory(index_bytes);
  g_video_statistics.vertex_bytes_streamed += vertex_bytes;
  g_video_statistics.index_bytes_streamed += index_bytes;

  StateTracker& tracker = *StateTracker::GetInstance();
  tracker.SetVertexBuffer(m_vertex_stream_buffer->GetBuffer(), 0, VERTEX_STREAM_SIZE);
  tracker.SetIndexBuffer(m_index_stream_buffer->GetBuffer(), 0, VK_INDEX_TYPE_UINT16);
}

void VKVertexManager::DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (m_batch_dropped)
    return;
  // Beginning a query may have submitted the command buffer that the constants belong to.
  if (m_constants_fence_counter != g_vk_cmd_manager->GetCurrentFenceCounter())
    UploadUniforms();
  VertexManagerBase::DrawCurrentBatch(base_index, index_count, base_vertex);
}

u32 VKVertexManager::AlignUniforms(u32 size) const
{
  return Common::AlignUp(size, m_uniform_alignment);
}

bool VKVertexManager::ReserveConstantStorage(u32 custom_size)
{
  if (m_uniform_stream_buffer->ReserveOrSubmit(
          m_uniform_buffer_reserve_size + AlignUniforms(custom_size), m_uniform_alignment,
          "Executing command buffer while waiting for space in uniform buffer"))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to allocate space for constants in streaming buffer");
  return false;
}

void VKVertexManager::UploadUniforms()
{
  // The ring keeps a block only for the command buffer that it was written for, so each of these
  // gets all blocks anew.
  const auto all_are_stale = [this]
  { return m_constants_fence_counter != g_vk_cmd_manager->GetCurrentFenceCounter(); };

  const VideoCommon::ConstantBlocks blocks = VideoCommon::GetConstantBlocks();
  if (!all_are_stale() && !blocks.IsAnyDirty())
    return;
  if (!ReserveConstantStorage(blocks.custom_pixel.size))
    return;

  VKStreamBuffer& ring = *m_uniform_stream_buffer;
  const bool upload_all = all_are_stale();
  const auto upload = [&](DrawUniformBlock binding, const VideoCommon::ConstantBlock& block)
  {
    const auto& [data, size, dirty] = block;
    if (size != 0 && (dirty || upload_all))
    {
      const u32 offset = ring.Append(data, size, AlignUniforms(size));
      StateTracker::GetInstance()->SetDrawUniformBuffer(binding, ring.GetBuffer(), offset, size);
      g_video_statistics.uniform_bytes_streamed += size;
    }
    dirty = false;
  };
  upload(DrawUniformBlock::Pixel, blocks.pixel);
  upload(DrawUniformBlock::Vertex, blocks.vertex);
  upload(DrawUniformBlock::Geometry, blocks.geometry);
  upload(DrawUniformBlock::CustomPixel, blocks.custom_pixel);
  m_constants_fence_counter = g_vk_cmd_manager->GetCurrentFenceCounter();
}

void VKVertexManager::UploadUtilityUniforms(const void* data, u32 size)
{
  MarkAllConstantsDirty();
  VKStreamBuffer& ring = *m_uniform_stream_buffer;
  if (!ring.ReserveOrSubmit(
          size, m_uniform_alignment,
          "Executing command buffer while waiting for ext space in uniform buffer"))
    return;

  const u32 offset = ring.Append(data, size, size);
  StateTracker::GetInstance()->SetUtilityUniformBuffer(ring.GetBuffer(), offset, size);
  g_video_statistics.uniform_bytes_streamed += size;
}

bool VKVertexManager::ReserveTexelStorage(u32 size, u32 alignment)
{
  if (u64(size) + alignment > m_texel_stream_buffer->GetSize())
    return false;
  if (m_texel_stream_buffer->ReserveOrSubmit(
          size, alignment, "Submitting command buffer while waiting for space in texel buffer"))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to allocate {} bytes from texel buffer", size);
  return false;
}

bool VKVertexManager::UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                                        u32& offset)
{
  const u32 element_size = GetTexelBufferElementSize(format);
  if (!ReserveTexelStorage(size, element_size))
    return false;

  offset = m_texel_stream_buffer->Append(data, size, size) / element_size;
  g_video_statistics.uniform_bytes_streamed += size;
  StateTracker::GetInstance()->SetTexelBuffer(0, m_texel_buffer_views[format]);
  return true;
}

bool VKVertexManager::UploadTexelBufferWithPalette(const void* data, u32 size,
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
  offset = m_texel_stream_buffer->Append(data, size, padded_size) / element_size;
  palette_offset = m_texel_stream_buffer->Append(palette, palette_size, palette_size) / entry_size;
  g_video_statistics.uniform_bytes_streamed += padded_size + palette_size;
  StateTracker::GetInstance()->SetTexelBuffer(0, m_texel_buffer_views[format]);
  StateTracker::GetInstance()->SetTexelBuffer(1, m_texel_buffer_views[palette_format]);
  return true;
}
}  // namespace Vulkan
