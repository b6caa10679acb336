/*
 * Supplies the vertex manager base class with Vulkan stream buffers and binds ranges of them for
 * drawing and compute. Initialize creates the rings for vertices, indices, uniforms and texels,
 * hands them to the base through UseStreams, and makes the first bindings. The Bind methods only
 * record buffers, offsets and views in the state tracker.
 */
#include "VideoBackends/Vulkan/VKVertexManager.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/Resources/VKStreamBuffer.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

namespace Vulkan
{
namespace
{
// The order has to follow TexelBufferFormat, which indexes both this table and the views.
constexpr Common::EnumMap<VkFormat, TexelBufferFormat::R32G32> TEXEL_FORMATS{
    VK_FORMAT_R8_UINT, VK_FORMAT_R16_UINT, VK_FORMAT_R8G8B8A8_UINT, VK_FORMAT_R32G32_UINT};
}  // namespace

VKVertexManager::VKVertexManager() = default;
VKVertexManager::~VKVertexManager() = default;

bool VKVertexManager::Initialize()
{
  if (!VertexManagerBase::Initialize())
    return false;

  // The storage usage lets shaders read the vertices as a buffer too.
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

  // The view of single bytes spans the whole ring.
  const GPUInfo& gpu = g_vk_context->GPU();
  // A format of one byte has as many elements as the buffer has bytes, so the device's element
  // limit also caps the size: with a limit of 65536, the ring gets at most 65536 bytes.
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

  // These are plain pointers; the buffers stay owned by this object. Vulkan requires uniform
  // offsets to be multiples of the device's alignment, so that is passed along.
  UseStreams({
      .vertices = m_vertex_stream_buffer.get(),
      .indices = m_index_stream_buffer.get(),
      .uniforms = m_uniform_stream_buffer.get(),
      .texels = m_texel_stream_buffer.get(),
      .fences = g_vk_cmd_manager.get(),
      .uniform_alignment = u32(gpu.minUniformBufferOffsetAlignment),
      .uniforms_full_warning = "Executing command buffer while waiting for space in uniform buffer",
  });

  // Descriptor sets are written whole, also for shaders that read none of this.
  BindConstants(Block::Pixel, 0, sizeof(PSBlock));
  BindConstants(Block::Vertex, 0, sizeof(VSBlock));
  BindConstants(Block::Geometry, 0, sizeof(GSBlock));
  BindUtilityUniforms(0, sizeof(VSBlock));
  for (u32 index = 0; index < NUM_COMPUTE_TEXEL_BUFFERS; ++index)
    BindTexelBuffer(index, TexelBufferFormat::R8);
  return true;
}

bool VKVertexManager::CreateTexelBufferView(TexelBufferFormat format)
{
  // Each format gets its own view of the same whole buffer. In 65536 bytes, the R8 view has 65536
  // elements and the R32G32 view 8192.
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

void VKVertexManager::BindBatchBuffers(u32)
{
  StateTracker& tracker = *StateTracker::GetInstance();
  // Both rings are bound from their start, so a batch's position in them has to come with the draw
  // call.
  tracker.SetVertexBuffer(m_vertex_stream_buffer->GetBuffer(), 0, VERTEX_STREAM_SIZE);
  tracker.SetIndexBuffer(m_index_stream_buffer->GetBuffer(), 0, VK_INDEX_TYPE_UINT16);
}

void VKVertexManager::BindConstants(Block block, u32 offset, u32 size)
{
  using enum DrawUniformBlock;
  // Indexed by Block, so the entries must keep the order of that enum.
  constexpr Common::EnumMap<DrawUniformBlock, Block::CustomPixel> BINDINGS{Pixel, Vertex, Geometry,
                                                                           CustomPixel};
  // Vulkan has no empty range.
  if (size != 0)
  {
    StateTracker::GetInstance()->SetDrawUniformBuffer(
        BINDINGS[block], m_uniform_stream_buffer->GetBuffer(), offset, size);
  }
}

void VKVertexManager::BindUtilityUniforms(u32 offset, u32 size)
{
  StateTracker::GetInstance()->SetUtilityUniformBuffer(m_uniform_stream_buffer->GetBuffer(), offset,
                                                       size);
}

void VKVertexManager::BindTexelBuffer(u32 index, TexelBufferFormat format)
{
  // The view covers the whole ring, so the shader must be told separately where its data begins.
  StateTracker::GetInstance()->SetTexelBuffer(index, m_texel_buffer_views[format]);
}
}  // namespace Vulkan
