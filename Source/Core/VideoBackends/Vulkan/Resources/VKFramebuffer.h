#pragma once

#include <memory>
#include <vector>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"

namespace Vulkan
{
class VKTexture;

/// Attachments, and three render passes over them that differ in what they begin with.
class VKFramebuffer final : public AbstractFramebuffer
{
public:
  static std::unique_ptr<VKFramebuffer> Create(AbstractTexture* color, AbstractTexture* depth,
                                               std::vector<AbstractTexture*> extra_colors);
  VKFramebuffer(AbstractTexture* color, AbstractTexture* depth,
                std::vector<AbstractTexture*> extra_colors);
  ~VKFramebuffer() override;

  VkFramebuffer GetHandle() const { return m_framebuffer; }
  VkRect2D GetArea() const { return {{0, 0}, {m_width, m_height}}; }
  VkRenderPass GetLoadRenderPass() const { return m_load_render_pass; }
  VkRenderPass GetDiscardRenderPass() const { return m_discard_render_pass; }
  VkRenderPass GetClearRenderPass() const { return m_clear_render_pass; }
  bool HasAttachment(const VKTexture* texture) const;

  /// Takes the attachments out of the sampler and image bindings.
  void Unbind() const;
  /// Records barriers, so no render pass may be open.
  void PrepareForRenderPass() const;
  /// Opens the clear render pass of the current framebuffer, which this one must be.
  void Clear(const VkRect2D& rect, const VkClearValue& color, const VkClearValue& depth) const;

private:
  bool CreateHandles();
  void TransitionForRender() const;

  std::vector<const VKTexture*> m_attachments;  // colour, depth, the extra colours
  VkFramebuffer m_framebuffer = VK_NULL_HANDLE;
  VkRenderPass m_load_render_pass = VK_NULL_HANDLE;
  VkRenderPass m_discard_render_pass = VK_NULL_HANDLE;
  VkRenderPass m_clear_render_pass = VK_NULL_HANDLE;
};
}  // namespace Vulkan
