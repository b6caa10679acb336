#pragma once

#include <memory>

#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

namespace Vulkan
{
class VKTexture;

/// Texels in a buffer that stays mapped.
class VKStagingTexture final : public AbstractStagingTexture
{
public:
  static std::unique_ptr<VKStagingTexture> Create(StagingTextureType type,
                                                  const TextureConfig& config);
  VKStagingTexture(StagingTextureType type, const TextureConfig& config,
                   std::unique_ptr<StagingBuffer> buffer);
  ~VKStagingTexture() override;

  void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                       u32 src_layer, u32 src_level,
                       const Common::Rectangle<int>& dst_rect) override;
  void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                     const Common::Rectangle<int>& dst_rect, u32 dst_layer, u32 dst_level) override;
  bool Map() override { return true; }
  void Unmap() override {}
  void Flush() override;

private:
  void CreateLinearImage();
  VkBufferImageCopy RegionOf(const Common::Rectangle<int>& own_rect, const VKTexture& texture,
                             const Common::Rectangle<int>& texture_rect, u32 layer,
                             u32 level) const;
  /// Returns the region as it then lies in the linear image.
  VkBufferImageCopy CopyFromTextureToLinearImage(VkCommandBuffer cmd, const VKTexture& src,
                                                 VkBufferImageCopy region) const;
  void NoteCopy();

  const std::unique_ptr<StagingBuffer> m_staging_buffer;
  // A stop on the way back, for drivers that copy slowly from a tiled image into a buffer.
  VkImage m_linear_image = VK_NULL_HANDLE;
  VmaAllocation m_linear_image_allocation = VK_NULL_HANDLE;
  u64 m_flush_fence_counter = 0;  // of the last copy
};
}  // namespace Vulkan
