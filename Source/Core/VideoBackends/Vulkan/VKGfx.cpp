/*
 * Carries out the abstract graphics interface on Vulkan. Setters mostly pass their values to the
 * state tracker, whose Bind has to succeed before a draw or dispatch is recorded in the draw
 * command buffer. Work that cannot be recorded inside a render pass, such as a change of layout,
 * ends the pass first. The current framebuffer and the last sampler states are kept here too, so
 * that repeated calls can be skipped. ExecuteCommandBuffer submits what has been recorded and
 * makes the tracker start afresh.
 */
#include "VideoBackends/Vulkan/VKGfx.h"

#include <algorithm>

#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"
#include "VideoBackends/Vulkan/Resources/VKStagingTexture.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKPipeline.h"
#include "VideoBackends/Vulkan/VKShader.h"
#include "VideoBackends/Vulkan/VKSwapChain.h"
#include "VideoBackends/Vulkan/VKVertexFormat.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/VideoSettings.h"

namespace Vulkan
{
namespace
{
using DriverBugTable::Bug;
using DriverBugTable::HasBug;

StateTracker& Tracker()
{
  return *StateTracker::GetInstance();
}

/// What lies of the rectangle between 0 and the two limits.
VkRect2D ToArea(const Common::Rectangle<int>& rect, s64 max_right, s64 max_bottom)
{
  // In 64 bits an edge such as 2147483000 + 1000 does not overflow. The clipping then turns a left
  // of -10 with a width of 50 into an offset of 0 and a width of 40, and a rectangle wholly
  // outside ends up without area.
  const Common::Rectangle<s64> whole{rect.left, rect.top, s64(rect.left) + rect.GetWidth(),
                                     s64(rect.top) + rect.GetHeight()};
  const Common::Rectangle<s64> cut = whole.ClampedTo({0, 0, max_right, max_bottom});
  return {{s32(cut.left), s32(cut.top)}, {u32(cut.GetWidth()), u32(cut.GetHeight())}};
}

VkClearValue ColorValue(const ClearColor& color)
{
  return {.color = {.float32 = {color[0], color[1], color[2], color[3]}}};
}

VkClearValue DepthValue(float depth)
{
  return {.depthStencil = {depth, 0}};
}
}  // namespace

VKGfx::VKGfx(std::unique_ptr<VKSwapChain> swap_chain, float backbuffer_scale)
    : m_swap_chain(std::move(swap_chain)), m_backbuffer_scale(backbuffer_scale)
{
  VideoSettings::UpdateActive();
  // What the start has recorded runs before the first frame.
  Flush();
}

VKGfx::~VKGfx() = default;

void VKGfx::ExecuteCommandBuffer(bool submit_on_worker_thread, bool wait_for_completion)
{
  // An open pass must end before its command buffer does. The next command buffer starts with
  // nothing bound, so the tracker then has to forget what it believes to be set.
  Tracker().EndRenderPass();
  g_vk_cmd_manager->SubmitCommandBuffer(submit_on_worker_thread, wait_for_completion);
  Tracker().InvalidateCachedState();
}

std::unique_ptr<AbstractTexture> VKGfx::CreateTexture(const TextureConfig& config,
                                                      std::string_view name)
{
  return VKTexture::Create(config, name);
}

std::unique_ptr<AbstractStagingTexture> VKGfx::CreateStagingTexture(StagingTextureType type,
                                                                    const TextureConfig& config)
{
  return VKStagingTexture::Create(type, config);
}

std::unique_ptr<AbstractFramebuffer> VKGfx::CreateFramebuffer(
    AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra_colors)
{
  return VKFramebuffer::Create(color, depth, std::move(extra_colors));
}

std::unique_ptr<AbstractShader> VKGfx::CreateShaderFromSource(ShaderStage stage,
                                                              std::string_view source,
                                                              ShaderIncludeHandler* include_handler,
                                                              std::string_view name)
{
  return VKShader::CreateFromSource(stage, source, include_handler, name);
}

std::unique_ptr<AbstractShader> VKGfx::CreateShaderFromBinary(ShaderStage stage,
                                                              std::span<const u8> binary,
                                                              std::string_view name)
{
  return VKShader::CreateFromBinary(stage, binary, name);
}

std::unique_ptr<NativeVertexFormat> VKGfx::CreateNativeVertexFormat(
    const VertexDeclaration& declaration)
{
  return std::make_unique<VKVertexFormat>(declaration);
}

std::unique_ptr<AbstractPipeline> VKGfx::CreatePipeline(const AbstractPipelineConfig& config,
                                                        std::span<const u8>)
{
  return VKPipeline::Create(config);
}

void VKGfx::SetPipeline(const AbstractPipeline* pipeline)
{
  Tracker().SetPipeline(static_cast<const VKPipeline*>(pipeline));
}

void VKGfx::SetScissorRect(const Common::Rectangle<int>& rect)
{
  // Vulkan refuses negative scissor offsets and a far edge beyond INT32_MAX, and the clipping
  // rules out both.
  Tracker().SetScissor(ToArea(rect, INT32_MAX, INT32_MAX));
}

void VKGfx::SetViewport(float x, float y, float width, float height, float near_depth,
                        float far_depth)
{
  Tracker().SetViewport({x, y, width, height, near_depth, far_depth});
}

void VKGfx::SetTexture(u32 index, const AbstractTexture* abstract_texture)
{
  const auto* const texture = static_cast<const VKTexture*>(abstract_texture);
  if (texture && texture->GetLayout() != VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL)
  {
    // The barrier cannot go into the open pass, so the pass is cut short and later draws need
    // another.
    if (Tracker().InRenderPass())
      LogWarning(LogType::Video, "Transitioning image in render pass in VKGfx::SetTexture()");
    texture->TransitionToLayout(Tracker().LeaveRenderPass(),
                                VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
  }
  Tracker().SetTexture(index, texture);
}

void VKGfx::SetSamplerState(u32 index, const SamplerState& state)
{
  // An entry that was reset is empty and equals no state, so the next call sets its sampler anew.
  if (m_sampler_states[index] == state)
    return;

  VkSampler sampler = g_vk_object_cache->GetSampler(state);
  if (!sampler)
  {
    LogError(LogType::Video, "Failed to create sampler");
    sampler = g_vk_object_cache->GetPointSampler();
  }
  // After a failure the state is stored along with the point sampler, so repeated calls with it do
  // not try again.
  Tracker().SetSampler(index, sampler);
  m_sampler_states[index].emplace(state);
}

void VKGfx::ResetSamplerStates()
{
  // The tracker gets other handles before the old samplers are dropped. The GPU must have finished
  // with those, which is why OnConfigChanged waits first.
  for (u32 index = 0; index < m_sampler_states.size(); ++index)
  {
    m_sampler_states[index].reset();
    Tracker().SetSampler(index, g_vk_object_cache->GetPointSampler());
  }
  g_vk_object_cache->DropSamplers();
}

void VKGfx::SetComputeImageTexture(u32 index, AbstractTexture* texture, bool read, bool write)
{
  using enum ComputeImageLayout;
  // Without read the layout is WriteOnly, whatever write says.
  Tracker().SetImageTexture(index, static_cast<const VKTexture*>(texture),
                            read ? (write ? ReadWrite : ReadOnly) : WriteOnly);
}

void VKGfx::UnbindTexture(const AbstractTexture* texture)
{
  Tracker().UnbindTexture(static_cast<const VKTexture*>(texture));
}

void VKGfx::BindFramebuffer(AbstractFramebuffer* abstract_framebuffer)
{
  const auto* const framebuffer = static_cast<const VKFramebuffer*>(abstract_framebuffer);
  // The open pass belongs to the old framebuffer, so it ends before the switch. Null is allowed
  // and leaves no framebuffer current.
  Tracker().EndRenderPass();
  if (framebuffer)
    framebuffer->Unbind();
  Tracker().SetFramebuffer(framebuffer);
  m_current_framebuffer = abstract_framebuffer;
}

void VKGfx::ForgetFramebuffer(const VKFramebuffer* framebuffer)
{
  if (m_current_framebuffer == framebuffer)
    BindFramebuffer(nullptr);
}

void VKGfx::SetFramebuffer(AbstractFramebuffer* framebuffer)
{
  // Binding the same one again would end its open pass for nothing.
  if (framebuffer != m_current_framebuffer)
    BindFramebuffer(framebuffer);
}

void VKGfx::SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer)
{
  // If it is current already, nothing is discarded and its pass goes on.
  if (framebuffer == m_current_framebuffer)
    return;
  BindFramebuffer(framebuffer);
  Tracker().BeginDiscardRenderPass();
}

void VKGfx::SetAndClearFramebuffer(AbstractFramebuffer* abstract_framebuffer,
                                   const ClearColor& color, float depth)
{
  // Binds even the framebuffer that is current, which ends an open pass, so that Clear starts
  // outside one as it does in ClearRegion.
  BindFramebuffer(abstract_framebuffer);
  const auto* const framebuffer = static_cast<const VKFramebuffer*>(abstract_framebuffer);
  framebuffer->Clear(framebuffer->GetArea(), ColorValue(color), DepthValue(depth));
}

void VKGfx::Draw(u32 base_vertex, u32 vertex_count)
{
  // If Bind fails, the draw is dropped and the caller is not told.
  if (Tracker().Bind())
    vkCmdDraw(g_vk_cmd_manager->GetDrawCommandBuffer(), vertex_count, 1, base_vertex, 0);
}

void VKGfx::DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex)
{
  if (Tracker().Bind())
  {
    vkCmdDrawIndexed(g_vk_cmd_manager->GetDrawCommandBuffer(), index_count, 1, base_index,
                     s32(base_vertex), 0);
  }
}

void VKGfx::DispatchComputeShader(const AbstractShader* shader, u32, u32, u32, u32 groups_x,
                                  u32 groups_y, u32 groups_z)
{
  Tracker().SetComputeShader(static_cast<const VKShader*>(shader));
  // The dispatch goes into the draw command buffer and so keeps its place among the draws. The
  // three unnamed numbers are not used.
  if (Tracker().BindCompute())
    vkCmdDispatch(g_vk_cmd_manager->GetDrawCommandBuffer(), groups_x, groups_y, groups_z);
}

// Clears in up to three ways: a clear of the framebuffer for colour and depth together, clear
// commands inside a pass, and the base class for what is left. For colour without alpha plus
// depth, the second clears the depth and the base class gets the colour. A framebuffer must be
// bound.
void VKGfx::ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable,
                        bool alpha_enable, bool depth_enable, u32 color, u32 depth)
{
  const auto* const framebuffer = static_cast<const VKFramebuffer*>(m_current_framebuffer);
  const VkRect2D area = ToArea(target_rect, framebuffer->GetWidth(), framebuffer->GetHeight());
  if (area.extent.width == 0 || area.extent.height == 0)
    return;

  // Vulkan's own clears take all four channels or none.
  const bool can_clear =
      g_active_video_settings.multisamples <= 1 || !HasBug(Bug::BrokenMultisampledClear);
  const bool clears_color = can_clear && color_enable && alpha_enable;
  const bool clears_depth = can_clear && depth_enable;
  const VkClearValue color_value = ColorValue(ToClearColor(color));
  const VkClearValue depth_value = DepthValue(ToHostDepth(depth));
  // This way takes colour and depth together and is kept for when no pass is open. Within one, the
  // clear commands below spare the pass from being ended.
  if (clears_color && clears_depth && !Tracker().InRenderPass() &&
      !HasBug(Bug::BrokenClearRenderPass))
  {
    framebuffer->Clear(area, color_value, depth_value);
    return;
  }
  // With two nulls this returns before it touches a pass.
  ClearAttachments(area, clears_color ? &color_value : nullptr,
                   clears_depth ? &depth_value : nullptr);

  color_enable &= !clears_color;
  alpha_enable &= !clears_color;
  depth_enable &= !clears_depth;
  // The base class gets the rectangle unclipped and the colour and depth as they came in, not the
  // converted values.
  if (color_enable || alpha_enable || depth_enable)
    AbstractGfx::ClearRegion(target_rect, color_enable, alpha_enable, depth_enable, color, depth);
}

void VKGfx::ClearAttachments(const VkRect2D& area, const VkClearValue* color,
                             const VkClearValue* depth)
{
  std::vector<VkClearAttachment> attachments;
  if (color && m_current_framebuffer->HasColorBuffer())
  {
    // Index 0 is the main colour buffer, so two extra ones give the indices 0, 1 and 2.
    for (u32 i = 0; i <= m_current_framebuffer->GetExtraColorTextures().size(); ++i)
      attachments.push_back({VK_IMAGE_ASPECT_COLOR_BIT, i, *color});
  }
  if (depth && m_current_framebuffer->HasDepthBuffer())
    attachments.push_back({VK_IMAGE_ASPECT_DEPTH_BIT, 0, *depth});
  if (attachments.empty())
    return;

  // Vulkan wants the cleared rectangle inside the render area of the pass. Where it reaches
  // beyond, the clear pass is ended first, and BeginRenderPass then sees to the pass that the
  // command needs.
  if (!Tracker().IsWithinRenderArea(area.offset.x, area.offset.y, area.extent.width,
                                    area.extent.height))
    Tracker().EndClearRenderPass();
  Tracker().BeginRenderPass();
  const VkClearRect rect{area, 0, m_current_framebuffer->GetLayers()};
  vkCmdClearAttachments(g_vk_cmd_manager->GetDrawCommandBuffer(), u32(attachments.size()),
                        attachments.data(), 1, &rect);
}

void VKGfx::OnConfigChanged(u32 changed_bits)
{
  AbstractGfx::OnConfigChanged(changed_bits);
  if (changed_bits & ConfigChange::HostFlags)
    g_vk_object_cache->GetPipelineCache().RefreshPipelineCache();
  if (m_swap_chain)
    FollowSwapChainSettings(changed_bits);
  if (changed_bits & (ConfigChange::Anisotropy | ConfigChange::TextureFiltering))
  {
    // Submitted draws may still use the samplers that the reset drops.
    WaitForGPUIdle();
    ResetSamplerStates();
  }
}
}  // namespace Vulkan
