/*
 * Records the wanted graphics and compute state and turns it into Vulkan commands just before a
 * draw or dispatch. The setters store a value and raise dirty flags if it differs from the old
 * one. Bind and BindCompute then bring the descriptor sets up to date, open or leave the render
 * pass, and record what is still flagged, lowering the flags on the way. Textures and utility
 * uniforms are shared between draws and dispatches, so one setter can raise flags for both.
 */
#include "VideoBackends/Vulkan/Commands/StateTracker.h"

#include <algorithm>
#include <cstring>

#include "Common/Alert.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKPipeline.h"
#include "VideoBackends/Vulkan/VKShader.h"

namespace Vulkan
{
Common::GlobalOwner<StateTracker> StateTracker::s_state_tracker;

bool StateTracker::CreateInstance()
{
  ASSERT(LogType::Video, !s_state_tracker);
  // The tracker is published only once it is initialized. On failure it is destroyed here and
  // GetInstance keeps returning null.
  auto tracker = std::make_unique<StateTracker>();
  if (!tracker->Initialize())
    return false;
  s_state_tracker = std::move(tracker);
  return true;
}

StateTracker::StateTracker() = default;
StateTracker::~StateTracker() = default;

bool StateTracker::Initialize()
{
  m_dummy_texture = VKTexture::Create({.width = 1, .height = 1}, "");
  m_dummy_storage_texture =
      VKTexture::Create({.width = 1, .height = 1, .flags = AbstractTextureFlag_ComputeImage}, "");
  if (!m_dummy_texture || !m_dummy_storage_texture)
    return false;

  // Done ahead of the first draw, so that an empty sampler binding doesn't force a render pass to
  // end. BindCompute skips empty image bindings, so the storage texture has to get its general
  // layout here.
  const VkCommandBuffer cmd = g_vk_cmd_manager->TakeUploadCommandBuffer();
  m_dummy_texture->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
  m_dummy_storage_texture->TransitionToLayout(cmd, VK_IMAGE_LAYOUT_GENERAL);
  // Each entry has a valid sampler and its layout from the start. Later only the sampler and the
  // view change.
  m_samplers.fill({.sampler = g_vk_object_cache->GetPointSampler(),
                   .imageLayout = VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL});
  InvalidateCachedState();
  return true;
}

void StateTracker::InvalidateCachedState()
{
  // This includes the descriptor sets, so the next draw or dispatch takes new ones. A vertex or
  // index buffer that was never set stays unflagged, because there is no handle to bind; its
  // setter raises the flag when one arrives.
  m_dirty_flags = Everything;
  if (!m_vertex_buffer.buffer)
    m_dirty_flags &= ~VertexBuffer;
  if (!m_index_buffer.buffer)
    m_dirty_flags &= ~IndexBuffer;
}

/// Vulkan's records have no comparison; those that come here have no padding either.
template <typename T>
void StateTracker::Update(T& state, const T& value, u32 flags)
{
  // Compares bytes, not values: a viewport x of -0.0 after 0.0 counts as a change, which costs no
  // more than a repeated command.
  if (std::memcmp(&state, &value, sizeof(T)) == 0)
    return;
  state = value;
  m_dirty_flags |= flags;
}

// Lowers all the given flags even if only one was up, so a caller that gets true must record
// everything they cover.
bool StateTracker::TakeDirty(u32 flags)
{
  const bool dirty = m_dirty_flags & flags;
  m_dirty_flags &= ~flags;
  return dirty;
}

void StateTracker::SetFramebuffer(const VKFramebuffer* framebuffer)
{
  // InClearRenderPass compares the open pass with the current framebuffer, so the two must not get
  // out of step.
  ASSERT(LogType::Video, !InRenderPass());
  // The attachments of the old one can be sampled again.
  Update(m_framebuffer, framebuffer, DrawSamplers | UtilitySamplers);
}

void StateTracker::SetPipeline(const VKPipeline* pipeline)
{
  if (pipeline == m_pipeline)
    return;
  // Sets stay bound across pipelines of the same layout. After a null pipeline there is no layout
  // to compare with, so the next pipeline binds them again.
  if (pipeline && (!m_pipeline || m_pipeline->GetLayout() != pipeline->GetLayout()))
    m_dirty_flags |= GraphicsSetsBinding;
  if (pipeline)
    pipeline->MarkAsSet();
  m_pipeline = pipeline;
  m_dirty_flags |= Pipeline;
}

void StateTracker::SetComputeShader(const VKShader* shader)
{
  if (shader)
    shader->MarkAsSet();
  // The compute set is bound with the same pipeline layout whatever the shader, so a new shader
  // leaves that binding alone.
  Update(m_compute_shader, shader, ComputeShader);
}

void StateTracker::SetVertexBuffer(VkBuffer buffer, VkDeviceSize offset, u32 size)
{
  // The storage descriptor contains the offset itself, so moving within the same buffer makes the
  // storage set stale too.
  Update(m_vertex_buffer, {buffer, offset, size}, VertexBuffer | DrawStorage);
}

void StateTracker::SetIndexBuffer(VkBuffer buffer, VkDeviceSize offset, VkIndexType type)
{
  // Compared field by field, because the record has padding behind the type.
  Update(m_index_buffer.buffer, buffer, IndexBuffer);
  Update(m_index_buffer.offset, offset, IndexBuffer);
  Update(m_index_buffer.type, type, IndexBuffer);
}

void StateTracker::SetDrawUniformBuffer(DrawUniformBlock block, VkBuffer buffer, u32 offset,
                                        u32 size)
{
  // The descriptor keeps offset 0 and the real offset is passed at binding. Moving from 256 to 512
  // in the same buffer therefore raises only DrawUniformOffsets, while another buffer or size
  // needs a new set.
  Update(m_draw_uniform_buffers[u32(block)], {buffer, 0, size}, DrawUniforms);
  Update(m_draw_uniform_offsets[u32(block)], offset, DrawUniformOffsets);
}

void StateTracker::SetUtilityUniformBuffer(VkBuffer buffer, u32 offset, u32 size)
{
  // Dispatches read the same uniforms. They have no flag for the offset alone, so a move binds the
  // compute set again without rewriting it.
  Update(m_utility_uniform_buffer, {buffer, 0, size}, UtilityUniforms | ComputeSet);
  Update(m_utility_uniform_offset, offset, UtilityUniformOffset | ComputeSetBinding);
}

void StateTracker::SetTexture(u32 index, const VKTexture* texture)
{
  // Only textures that can be compute images are searched for among the image bindings.
  if (texture && texture->GetConfig().IsComputeImage())
    UnbindFromImages(texture);
  Update(m_textures[index], texture, Textures);
}

void StateTracker::SetImageTexture(u32 index, const VKTexture* texture, ComputeImageLayout use)
{
  if (texture)
    UnbindFromSamplers(texture);
  // A different use alone raises no flag: the descriptor names the general layout in either case,
  // and BindCompute reads the use at each dispatch.
  Update(m_images[index].texture, texture, ComputeSet);
  m_images[index].use = use;
}

void StateTracker::SetSampler(u32 index, VkSampler sampler)
{
  Update(m_samplers[index].sampler, sampler, Textures);
}

void StateTracker::SetTexelBuffer(u32 index, VkBufferView view)
{
  Update(m_texel_buffers[index], view, UtilitySamplers | ComputeSet);
}

void StateTracker::SetSSBO(VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size)
{
  Update(m_bounding_box_buffer, {buffer, offset, size}, DrawStorage);
}

void StateTracker::SetViewport(const VkViewport& viewport)
{
  Update(m_viewport, viewport, Viewport);
}

void StateTracker::SetScissor(const VkRect2D& scissor)
{
  Update(m_scissor, scissor, Scissor);
}

void StateTracker::UnbindTexture(const VKTexture* texture)
{
  UnbindFromSamplers(texture);
  UnbindFromImages(texture);
}

void StateTracker::UnbindFromSamplers(const VKTexture* texture)
{
  // One texture can be in several bindings, so the search goes on after a match.
  for (const VKTexture*& bound : m_textures)
  {
    if (bound == texture)
      Update(bound, {}, Textures);
  }
}

void StateTracker::UnbindFromImages(const VKTexture* texture)
{
  for (ImageBinding& image : m_images)
  {
    if (image.texture == texture)
      Update(image.texture, {}, ComputeSet);
  }
}

void StateTracker::UnbindPipeline(const VKPipeline* pipeline)
{
  if (m_pipeline == pipeline)
    SetPipeline(nullptr);
}

void StateTracker::UnbindComputeShader(const VKShader* shader)
{
  if (m_compute_shader == shader)
    SetComputeShader(nullptr);
}

void StateTracker::OnLayoutChanged(const VKTexture* texture)
{
  // Image bindings need no flag here, as BindCompute passes each bound image through
  // TransitionToLayout every time.
  if (std::ranges::find(m_textures, texture) != m_textures.end())
    m_dirty_flags |= Textures;
}

void StateTracker::BeginRenderPass()
{
  if (!InRenderPass())
    OpenRenderPass(m_framebuffer->GetLoadRenderPass(), m_framebuffer->GetArea(), {});
}

void StateTracker::BeginDiscardRenderPass()
{
  if (!InRenderPass())
    OpenRenderPass(m_framebuffer->GetDiscardRenderPass(), m_framebuffer->GetArea(), {});
}

void StateTracker::BeginClearRenderPass(const VkRect2D& area, std::span<const VkClearValue> values)
{
  // The clear happens when the pass begins, so a pass that is already open can't serve.
  ASSERT(LogType::Video, !InRenderPass());
  OpenRenderPass(m_framebuffer->GetClearRenderPass(), area, values);
}

void StateTracker::OpenRenderPass(VkRenderPass pass, const VkRect2D& area,
                                  std::span<const VkClearValue> clear_values)
{
  m_framebuffer->PrepareForRenderPass();
  // The handle marks the pass as open and tells a clear pass from the others. The area is kept for
  // the later checks on what fits inside.
  m_render_pass = pass;
  m_render_area = area;
  const VkRenderPassBeginInfo info{
      .sType = VK_STRUCTURE_TYPE_RENDER_PASS_BEGIN_INFO,
      .renderPass = pass,
      .framebuffer = m_framebuffer->GetHandle(),
      .renderArea = area,
      .clearValueCount = u32(clear_values.size()),
      .pClearValues = clear_values.data(),
  };
  vkCmdBeginRenderPass(g_vk_cmd_manager->GetDrawCommandBuffer(), &info, VK_SUBPASS_CONTENTS_INLINE);
}

void StateTracker::EndRenderPass()
{
  if (!InRenderPass())
    return;
  vkCmdEndRenderPass(g_vk_cmd_manager->GetDrawCommandBuffer());
  m_render_pass = VK_NULL_HANDLE;
}

void StateTracker::EndClearRenderPass()
{
  if (InClearRenderPass())
    EndRenderPass();
}

VkCommandBuffer StateTracker::LeaveRenderPass()
{
  EndRenderPass();
  return g_vk_cmd_manager->GetDrawCommandBuffer();
}

bool StateTracker::InClearRenderPass() const
{
  // The framebuffer is looked at only while a pass is open, since it may be null otherwise.
  return InRenderPass() && m_render_pass == m_framebuffer->GetClearRenderPass();
}

// The sums are made in 64 bits, so large 32-bit values can't wrap. Touching the edge is allowed:
// in an area 640 wide from 0, x 320 with width 320 fits and x 321 doesn't.
bool StateTracker::IsWithinRenderArea(s64 x, s64 y, s64 width, s64 height) const
{
  const s64 left = m_render_area.offset.x, top = m_render_area.offset.y;
  return x >= left && x + width <= left + m_render_area.extent.width &&  //
         y >= top && y + height <= top + m_render_area.extent.height;
}

bool StateTracker::IsViewportWithinRenderArea() const
{
  const auto whole = [](float value) { return Common::SaturatingCast<s32>(value); };
  return IsWithinRenderArea(whole(m_viewport.x), whole(m_viewport.y), whole(m_viewport.width),
                            whole(m_viewport.height));
}

bool StateTracker::Bind()
{
  // Vulkan has no viewport without a width.
  if (!m_pipeline || !m_framebuffer || !(m_viewport.width > 0))
    return false;

  // A clear pass covers only what it clears.
  if (InClearRenderPass() && !IsViewportWithinRenderArea())
    EndRenderPass();

  // Descriptors come before the render pass, because preparing textures may have to end an open
  // one. If a set can't be had, its flag stays up and the next call tries again.
  const bool is_utility = m_pipeline->GetLayout() == PipelineLayout::Utility;
  if (!(is_utility ? UpdateUtilityDescriptorSets() : UpdateDrawDescriptorSets()))
    return false;
  BeginRenderPass();
  SendGraphicsState();
  return true;
}

// Records the flagged state into the open render pass. Whether the pipeline has vertex input is
// asked before the flag is taken, so a changed vertex buffer stays due until a pipeline comes that
// reads it.
void StateTracker::SendGraphicsState()
{
  const VkCommandBuffer cmd = g_vk_cmd_manager->GetDrawCommandBuffer();
  // An uber shader that fetches the vertices itself has no vertex input.
  if (m_pipeline->HasVertexInput() && TakeDirty(VertexBuffer))
    vkCmdBindVertexBuffers(cmd, 0, 1, &m_vertex_buffer.buffer, &m_vertex_buffer.offset);
  if (TakeDirty(IndexBuffer))
    vkCmdBindIndexBuffer(cmd, m_index_buffer.buffer, m_index_buffer.offset, m_index_buffer.type);
  if (TakeDirty(Pipeline))
    vkCmdBindPipeline(cmd, VK_PIPELINE_BIND_POINT_GRAPHICS, m_pipeline->GetHandle());
  if (TakeDirty(Viewport))
    vkCmdSetViewport(cmd, 0, 1, &m_viewport);
  if (TakeDirty(Scissor))
    vkCmdSetScissor(cmd, 0, 1, &m_scissor);
}

bool StateTracker::BindCompute()
{
  if (!m_compute_shader)
    return false;

  const VkCommandBuffer cmd = LeaveRenderPass();
  if (TakeDirty(ComputeShader))
    vkCmdBindPipeline(cmd, VK_PIPELINE_BIND_POINT_COMPUTE, m_compute_shader->GetComputePipeline());
  // Runs even if the compute set is clean, because the use may have changed without a flag.
  for (const auto& [texture, use] : m_images)
  {
    if (texture)
      texture->TransitionToLayout(cmd, use);
  }
  return UpdateComputeDescriptorSet();
}
}  // namespace Vulkan
