/*
 * Gathers textures into one list of attachments and builds a framebuffer that serves three render
 * passes, which load, discard or clear the old contents. The order of that list is shared by the
 * image views and the clear values, which Vulkan matches by index. Before a pass opens,
 * PrepareForRenderPass brings the textures into attachment layouts and orders the pass after
 * earlier writes. Clear begins the clearing pass through the state tracker.
 */
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"

#include <algorithm>

#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKGfx.h"

namespace Vulkan
{
std::unique_ptr<VKFramebuffer> VKFramebuffer::Create(AbstractTexture* color, AbstractTexture* depth,
                                                     std::vector<AbstractTexture*> extra_colors)
{
  if (!ValidateConfig(color, depth, extra_colors))
    return nullptr;
  auto framebuffer = std::make_unique<VKFramebuffer>(color, depth, std::move(extra_colors));
  return framebuffer->CreateHandles() ? std::move(framebuffer) : nullptr;
}

VKFramebuffer::VKFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                             std::vector<AbstractTexture*> extra_colors)
    : AbstractFramebuffer(color, depth, std::move(extra_colors))
{
  // A missing texture takes no slot: without a colour texture, depth has index 0 and the first
  // extra colour index 1.
  for (const AbstractTexture* texture : {color, depth})
  {
    if (texture)
      m_attachments.push_back(static_cast<const VKTexture*>(texture));
  }
  for (const AbstractTexture* texture : m_extra_color_textures)
    m_attachments.push_back(static_cast<const VKTexture*>(texture));
}

VKFramebuffer::~VKFramebuffer()
{
  // The gfx object must not keep a pointer to a framebuffer that is gone. It may be null here.
  if (VKGfx* const gfx = VKGfx::GetInstance())
    gfx->ForgetFramebuffer(this);
  g_vk_cmd_manager->DeferFramebufferDestruction(m_framebuffer);
}

bool VKFramebuffer::CreateHandles()
{
  const auto render_pass = [&](VkAttachmentLoadOp load_op)
  {
    return g_vk_object_cache->GetRenderPass({GetVkFormatForHostTextureFormat(m_color_format),
                                             GetVkFormatForHostTextureFormat(m_depth_format),
                                             m_samples, load_op, m_extra_color_textures.size()});
  };
  m_load_render_pass = render_pass(VK_ATTACHMENT_LOAD_OP_LOAD);
  m_discard_render_pass = render_pass(VK_ATTACHMENT_LOAD_OP_DONT_CARE);
  m_clear_render_pass = render_pass(VK_ATTACHMENT_LOAD_OP_CLEAR);
  if (!m_load_render_pass || !m_discard_render_pass || !m_clear_render_pass)
    return false;

  std::vector<VkImageView> views;
  for (const VKTexture* texture : m_attachments)
    views.push_back(texture->GetView());
  // Vulkan ignores load operations when it compares render passes, so a framebuffer made for the
  // load pass also fits the other two.
  const VkFramebufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_FRAMEBUFFER_CREATE_INFO,
      .renderPass = m_load_render_pass,
      .attachmentCount = u32(views.size()),
      .pAttachments = views.data(),
      .width = m_width,
      .height = m_height,
      .layers = m_layers,
  };
  return Succeeded(vkCreateFramebuffer(g_vk_context->Device(), &info, nullptr, &m_framebuffer),
                   "vkCreateFramebuffer failed: ");
}

bool VKFramebuffer::HasAttachment(const VKTexture* texture) const
{
  return std::ranges::find(m_attachments, texture) != m_attachments.end();
}

// A texture left bound while it is an attachment could be read and written in the same pass.
void VKFramebuffer::Unbind() const
{
  for (const VKTexture* texture : m_attachments)
    StateTracker::GetInstance()->UnbindTexture(texture);
}

void VKFramebuffer::TransitionForRender() const
{
  for (const VKTexture* texture : m_attachments)
  {
    texture->TransitionToLayout(g_vk_cmd_manager->GetDrawCommandBuffer(),
                                texture == m_depth_texture
                                    ? VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL
                                    : VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL);
  }
}

void VKFramebuffer::PrepareForRenderPass() const
{
  // The layouts come first, since VKTexture::PrepareForRenderPass asserts them. A texture that has
  // just changed layout gets no second barrier.
  TransitionForRender();
  for (const VKTexture* texture : m_attachments)
    texture->PrepareForRenderPass(g_vk_cmd_manager->GetDrawCommandBuffer());
}

void VKFramebuffer::Clear(const VkRect2D& rect, const VkClearValue& color,
                          const VkClearValue& depth) const
{
  // Colour, depth and one extra colour give the values {color, depth, color}.
  std::vector<VkClearValue> values;
  for (const VKTexture* texture : m_attachments)
    values.push_back(texture == m_depth_texture ? depth : color);
  StateTracker::GetInstance()->BeginClearRenderPass(rect, values);
}
}  // namespace Vulkan
