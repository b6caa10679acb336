#pragma once

#include <memory>
#include <string_view>

#include "VideoBackends/Vulkan/Resources/ImageAccess.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace Vulkan
{
/// An image with one view, which knows the layout that the recorded commands leave it in. A change
/// of layout keeps the texels, and so counts as `const`. Video thread only.
class VKTexture final : public AbstractTexture
{
public:
  static std::unique_ptr<VKTexture> Create(const TextureConfig& config, std::string_view name);
  /// For an image that belongs to a swap chain.
  static std::unique_ptr<VKTexture> CreateAdopted(const TextureConfig& config, VkImage image,
                                                  VkImageViewType view_type, VkImageLayout layout);
  VKTexture(const TextureConfig& config, VmaAllocation allocation, VkImage image,
            VkImageLayout layout);
  ~VKTexture() override;

  void CopyRectangleFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                                u32 src_layer, u32 src_level,
                                const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                u32 dst_level) override;
  void ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect, u32 layer,
                          u32 level) override;
  void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data, std::size_t data_size,
            u32 layer) override;
  void FinishRendering() override;

  VkImage GetImage() const { return m_image; }
  VkImageView GetView() const { return m_view; }
  VkImageLayout GetLayout() const { return m_layout; }
  VkImageSubresourceLayers GetSubresource(u32 level, u32 layer) const;

  // These four record barriers, so no render pass may be open in `cmd`.
  void TransitionToLayout(VkCommandBuffer cmd, VkImageLayout new_layout) const;
  /// Before each dispatch.
  void TransitionToLayout(VkCommandBuffer cmd, ComputeImageLayout new_layout) const;
  /// After a copy, back to what `GetLayout` gave before it.
  void ReturnToLayout(VkCommandBuffer cmd, VkImageLayout old_layout) const;
  /// Before each render pass, in an attachment's layout.
  void PrepareForRenderPass(VkCommandBuffer cmd) const;

  /// For an image whose layout has changed behind our back.
  void OverrideImageLayout(VkImageLayout layout);
  /// The draw command buffer depends on the texels as they are now.
  void MarkUsedByDraws() const;

private:
  bool CreateView(VkImageViewType type);
  void RecordBarrier(VkCommandBuffer cmd, VkImageLayout new_layout, Access after) const;
  VkCommandBuffer ChooseCommandBufferForLoad() const;

  const VmaAllocation m_allocation;  // null when the image is adopted
  const VkImage m_image;
  VkImageView m_view = VK_NULL_HANDLE;
  mutable VkImageLayout m_layout;
  mutable ComputeImageLayout m_compute_layout = ComputeImageLayout::Undefined;
  mutable bool m_rendered_since_transition = false;
  mutable u64 m_draw_fence_counter = 0;  // of the last draw command buffer that used it
};
}  // namespace Vulkan
