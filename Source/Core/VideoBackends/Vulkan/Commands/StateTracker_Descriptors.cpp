/*
 * Brings the descriptor sets of the tracker in line with its state and binds them. Each update
 * method first replaces and fills the sets whose flags are dirty, which raises a binding flag, and
 * then binds if that flag is up or a dynamic offset has moved. Filling must come first, since it
 * decides which sets are bound and may end the render pass to change a texture's layout.
 */
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/DescriptorWriter.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/VKFramebuffer.h"
#include "VideoBackends/Vulkan/Resources/VKTexture.h"
#include "VideoBackends/Vulkan/VKPipeline.h"

namespace Vulkan
{
namespace
{
constexpr VkDescriptorType UNIFORMS = VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC;
constexpr VkDescriptorType SAMPLERS = VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
constexpr VkDescriptorType STORAGE = VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;

const DescriptorLayouts& Layouts()
{
  return g_vk_object_cache->GetLayouts();
}
}  // namespace

/// Recorded draws still refer to the old set, so a change takes a new one.
bool StateTracker::ReplaceSet(SetLayout layout)
{
  // A new set has no contents, so the caller has to write all its bindings, not just the changed
  // one. On failure the caller returns before lowering its own flag, so the set is requested again
  // next time.
  m_sets[layout] = g_vk_cmd_manager->NewDescriptorSet(Layouts().Get(layout));
  m_dirty_flags |= layout == SetLayout::Compute ? ComputeSetBinding : GraphicsSetsBinding;
  return m_sets[layout] != VK_NULL_HANDLE;
}

/// Makes the first `count` textures ready for sampling. What is being drawn into can't be sampled.
std::span<const VkDescriptorImageInfo> StateTracker::PrepareSampledTextures(
    u32 count, const VKFramebuffer* target)
{
  for (u32 i = 0; i < count; ++i)
  {
    const VKTexture* texture = m_textures[i];
    // Compute passes no target, as the render pass has ended by then and nothing is being drawn
    // into.
    if (!texture || (target && target->HasAttachment(texture)))
      texture = m_dummy_texture.get();
    // Such a layout change can't be recorded within the render pass. Bind opens one again
    // afterwards, and textures that are already in the right layout leave it open.
    if (texture->GetLayout() != VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL)
      texture->TransitionToLayout(LeaveRenderPass(), VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    texture->MarkUsedByDraws();
    // The sampler beside it was stored by SetSampler. The result points into this member array, so
    // it stays valid until the writer sends it.
    m_samplers[i].imageView = texture->GetView();
  }
  return std::span(m_samplers).first(count);
}

bool StateTracker::WriteDrawDescriptorSets(u32 set_count)
{
  // Goes out of scope when this method returns, so the sets are filled before the caller binds
  // them.
  DescriptorWriter write;
  if (m_dirty_flags & DrawUniforms)
  {
    if (!ReplaceSet(SetLayout::DrawUniforms))
      return false;
    // The block index is also the binding number. Where the geometry block is left out, the loop
    // ends at 3, because the layout has no such binding to write.
    for (u32 block = 0; block < Layouts().GetDrawUniformBlockCount(); ++block)
      write.Buffer(m_sets[SetLayout::DrawUniforms], block, UNIFORMS, m_draw_uniform_buffers[block]);
    m_dirty_flags &= ~DrawUniforms;
  }
  if (m_dirty_flags & DrawSamplers)
  {
    if (!ReplaceSet(SetLayout::DrawSamplers))
      return false;
    // One write of sixteen descriptors: the first eight fill the array at binding 0, the unused
    // numbers 1 to 7 are passed over, and the rest go to bindings 8 to 15.
    write.Images(m_sets[SetLayout::DrawSamplers], 0, SAMPLERS,
                 PrepareSampledTextures(NUM_DRAW_SAMPLERS, m_framebuffer));
    m_dirty_flags &= ~DrawSamplers;
  }
  // With only two sets the flag stays up, and the storage set is made once a pipeline comes that
  // has it.
  if (set_count > 2 && (m_dirty_flags & DrawStorage))
  {
    if (!ReplaceSet(SetLayout::DrawStorage))
      return false;
    write.Buffer(m_sets[SetLayout::DrawStorage], 0, STORAGE, m_bounding_box_buffer);
    if (Layouts().HasVertexStorageBinding())
      write.Buffer(m_sets[SetLayout::DrawStorage], 1, STORAGE, m_vertex_buffer);
    m_dirty_flags &= ~DrawStorage;
  }
  return true;
}

bool StateTracker::WriteUtilityDescriptorSets()
{
  DescriptorWriter write;
  if (m_dirty_flags & UtilityUniforms)
  {
    if (!ReplaceSet(SetLayout::UtilityUniforms))
      return false;
    write.Buffer(m_sets[SetLayout::UtilityUniforms], 0, UNIFORMS, m_utility_uniform_buffer);
    m_dirty_flags &= ~UtilityUniforms;
  }
  if (m_dirty_flags & UtilitySamplers)
  {
    if (!ReplaceSet(SetLayout::UtilitySamplers))
      return false;
    const VkDescriptorSet set = m_sets[SetLayout::UtilitySamplers];
    write.Images(set, 0, SAMPLERS, PrepareSampledTextures(NUM_UTILITY_SAMPLERS, m_framebuffer));
    // The utility layout has a single texel buffer, right behind the samplers at binding 8. The
    // second one is for compute only.
    write.TexelBuffers(set, NUM_UTILITY_SAMPLERS, std::span(m_texel_buffers).first(1));
    m_dirty_flags &= ~UtilitySamplers;
  }
  return true;
}

bool StateTracker::WriteComputeDescriptorSet()
{
  if (!ReplaceSet(SetLayout::Compute))
    return false;

  // Must be declared before the writer. Locals are destroyed in reverse order, and the writer's
  // destructor still reads these records.
  std::array<VkDescriptorImageInfo, NUM_COMPUTE_IMAGES> images;
  for (u32 i = 0; i < images.size(); ++i)
  {
    const VKTexture& texture =
        m_images[i].texture ? *m_images[i].texture : *m_dummy_storage_texture;
    // BindCompute has already moved the bound images to the layout for their use, and the dummy
    // has been in the general one since Initialize.
    images[i] = {.imageView = texture.GetView(), .imageLayout = VK_IMAGE_LAYOUT_GENERAL};
  }

  const VkDescriptorSet set = m_sets[SetLayout::Compute];
  DescriptorWriter write;
  write.Buffer(set, ComputeBinding::Uniforms, UNIFORMS, m_utility_uniform_buffer);
  // The samplers are the first eight of the same textures that draws use.
  write.Images(set, ComputeBinding::Samplers, SAMPLERS,
               PrepareSampledTextures(NUM_UTILITY_SAMPLERS, nullptr));
  write.TexelBuffers(set, ComputeBinding::TexelBuffers, m_texel_buffers);
  write.Images(set, ComputeBinding::Images, VK_DESCRIPTOR_TYPE_STORAGE_IMAGE, images);
  m_dirty_flags &= ~ComputeSet;
  return true;
}

bool StateTracker::UpdateDrawDescriptorSets()
{
  const u32 set_count = Layouts().GetSetCount(m_pipeline->GetLayout());
  if (!WriteDrawDescriptorSets(set_count))
    return false;
  // Vulkan wants exactly one offset for each dynamic uniform buffer in the bound sets, so three or
  // four here. All of them are in the first set, so the number is right even if that set is bound
  // alone.
  BindGraphicsSets(SetLayout::DrawUniforms, set_count, DrawUniformOffsets,
                   std::span(m_draw_uniform_offsets).first(Layouts().GetDrawUniformBlockCount()));
  return true;
}

bool StateTracker::UpdateUtilityDescriptorSets()
{
  if (!WriteUtilityDescriptorSets())
    return false;
  BindGraphicsSets(SetLayout::UtilityUniforms, Layouts().GetSetCount(PipelineLayout::Utility),
                   UtilityUniformOffset, {&m_utility_uniform_offset, 1});
  return true;
}

/// The first set holds the uniforms, and is bound alone when only their offsets have moved.
void StateTracker::BindGraphicsSets(SetLayout first, u32 set_count, u32 offsets_flag,
                                    std::span<const u32> offsets)
{
  // Has to be read before TakeDirty lowers the flag. If a draw with three sets has only moved its
  // uniforms, the count is 1 and the other two sets stay bound. The sets are read from m_sets in a
  // row, in the order of SetLayout.
  const u32 count = m_dirty_flags & GraphicsSetsBinding ? set_count : 1;
  if (!TakeDirty(GraphicsSetsBinding | offsets_flag))
    return;
  vkCmdBindDescriptorSets(g_vk_cmd_manager->GetDrawCommandBuffer(), VK_PIPELINE_BIND_POINT_GRAPHICS,
                          Layouts().Get(m_pipeline->GetLayout()), 0, count, &m_sets[first],
                          u32(offsets.size()), offsets.data());
}

bool StateTracker::UpdateComputeDescriptorSet()
{
  if ((m_dirty_flags & ComputeSet) && !WriteComputeDescriptorSet())
    return false;
  // Up after a new set as well as after a mere move of the uniforms. Compute has its own bind
  // point, so this leaves the sets of draws in place.
  if (TakeDirty(ComputeSetBinding))
  {
    vkCmdBindDescriptorSets(g_vk_cmd_manager->GetDrawCommandBuffer(),
                            VK_PIPELINE_BIND_POINT_COMPUTE, Layouts().Get(PipelineLayout::Compute),
                            0, 1, &m_sets[SetLayout::Compute], 1, &m_utility_uniform_offset);
  }
  return true;
}
}  // namespace Vulkan
