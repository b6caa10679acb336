#pragma once

#include <array>
#include <memory>
#include <span>

#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/Vulkan/Commands/DescriptorLayouts.h"
#include "VideoBackends/Vulkan/Resources/ImageAccess.h"

namespace Vulkan
{
class VKFramebuffer;
class VKPipeline;
class VKShader;
class VKTexture;

/// Holds all that a draw or a dispatch needs, and sends the draw command buffer only what has
/// changed. It owns none of it: what is destroyed takes itself out. Video thread only.
class StateTracker
{
public:
  static bool CreateInstance();
  static void DestroyInstance() { s_state_tracker.reset(); }
  static StateTracker* GetInstance() { return s_state_tracker.get(); }

  StateTracker();
  ~StateTracker();

  /// Outside a render pass.
  void SetFramebuffer(const VKFramebuffer* framebuffer);
  void SetPipeline(const VKPipeline* pipeline);
  void SetComputeShader(const VKShader* shader);
  /// Shaders also see it as a storage buffer.
  void SetVertexBuffer(VkBuffer buffer, VkDeviceSize offset, u32 size);
  void SetIndexBuffer(VkBuffer buffer, VkDeviceSize offset, VkIndexType type);
  void SetDrawUniformBuffer(DrawUniformBlock block, VkBuffer buffer, u32 offset, u32 size);
  void SetUtilityUniformBuffer(VkBuffer buffer, u32 offset, u32 size);
  /// A texture has one layout at a time, so each of these takes it out of the other's bindings.
  void SetTexture(u32 index, const VKTexture* texture);
  void SetImageTexture(u32 index, const VKTexture* texture, ComputeImageLayout use);
  void SetSampler(u32 index, VkSampler sampler);
  void SetTexelBuffer(u32 index, VkBufferView view);
  void SetSSBO(VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size);
  void SetViewport(const VkViewport& viewport);
  void SetScissor(const VkRect2D& scissor);

  void UnbindTexture(const VKTexture* texture);
  void UnbindPipeline(const VKPipeline* pipeline);
  void UnbindComputeShader(const VKShader* shader);
  /// Where it is bound, the next draw or dispatch has to bring it back for sampling.
  void OnLayoutChanged(const VKTexture* texture);

  bool InRenderPass() const { return m_render_pass != VK_NULL_HANDLE; }
  /// These two do nothing while a render pass is open.
  void BeginRenderPass();
  void BeginDiscardRenderPass();
  void BeginClearRenderPass(const VkRect2D& area, std::span<const VkClearValue> values);
  void EndRenderPass();
  /// Leaves the other kinds open.
  void EndClearRenderPass();
  /// The draw command buffer, for commands that can't stand in a render pass.
  VkCommandBuffer LeaveRenderPass();
  bool IsWithinRenderArea(s64 x, s64 y, s64 width, s64 height) const;

  /// Prepare a draw and a dispatch. After false the caller records neither.
  bool Bind();
  bool BindCompute();
  /// After each submission, for a new command buffer has no state.
  void InvalidateCachedState();

private:
  enum DirtyFlag : u32
  {
    DrawUniforms = 0x1,
    DrawUniformOffsets = 0x2,
    UtilityUniforms = 0x4,
    UtilityUniformOffset = 0x8,
    DrawSamplers = 0x10,
    DrawStorage = 0x20,
    UtilitySamplers = 0x40,
    ComputeSet = 0x80,
    VertexBuffer = 0x100,
    IndexBuffer = 0x200,
    Viewport = 0x400,
    Scissor = 0x800,
    Pipeline = 0x1000,
    ComputeShader = 0x2000,
    GraphicsSetsBinding = 0x4000,
    ComputeSetBinding = 0x8000,

    Textures = DrawSamplers | UtilitySamplers | ComputeSet,
    Everything = 0xFFFF,
  };

  struct IndexBinding
  {
    VkBuffer buffer = VK_NULL_HANDLE;
    VkDeviceSize offset = 0;
    VkIndexType type = VK_INDEX_TYPE_UINT16;
  };
  struct ImageBinding
  {
    const VKTexture* texture = nullptr;
    ComputeImageLayout use = ComputeImageLayout::Undefined;
  };

  bool Initialize();
  template <typename T>
  void Update(T& state, const T& value, u32 flags);
  /// Whether one of them was set.
  bool TakeDirty(u32 flags);
  void UnbindFromSamplers(const VKTexture* texture);
  void UnbindFromImages(const VKTexture* texture);
  void OpenRenderPass(VkRenderPass pass, const VkRect2D& area,
                      std::span<const VkClearValue> clear_values);
  bool InClearRenderPass() const;
  bool IsViewportWithinRenderArea() const;
  void SendGraphicsState();

  // StateTracker_Descriptors.cpp
  bool ReplaceSet(SetLayout layout);
  std::span<const VkDescriptorImageInfo> PrepareSampledTextures(u32 count,
                                                                const VKFramebuffer* target);
  bool WriteDrawDescriptorSets(u32 set_count);
  bool WriteUtilityDescriptorSets();
  bool WriteComputeDescriptorSet();
  bool UpdateDrawDescriptorSets();
  bool UpdateUtilityDescriptorSets();
  bool UpdateComputeDescriptorSet();
  void BindGraphicsSets(SetLayout first, u32 set_count, u32 offsets_flag,
                        std::span<const u32> offsets);

  static Common::GlobalOwner<StateTracker> s_state_tracker;

  u32 m_dirty_flags = 0;

  const VKFramebuffer* m_framebuffer = nullptr;
  VkRenderPass m_render_pass = VK_NULL_HANDLE;  // the open one
  VkRect2D m_render_area{};
  const VKPipeline* m_pipeline = nullptr;
  const VKShader* m_compute_shader = nullptr;
  VkViewport m_viewport{0, 0, 1, 1, 0, 1};
  VkRect2D m_scissor{{0, 0}, {1, 1}};

  VkDescriptorBufferInfo m_vertex_buffer{};
  IndexBinding m_index_buffer;
  // Uniforms move through one buffer by dynamic offsets, which cost no new descriptor set.
  std::array<VkDescriptorBufferInfo, 4> m_draw_uniform_buffers{};
  std::array<u32, 4> m_draw_uniform_offsets{};
  VkDescriptorBufferInfo m_utility_uniform_buffer{};
  u32 m_utility_uniform_offset = 0;
  std::array<const VKTexture*, NUM_DRAW_SAMPLERS> m_textures{};
  std::array<VkDescriptorImageInfo, NUM_DRAW_SAMPLERS> m_samplers{};  // views as last written
  std::array<VkBufferView, NUM_COMPUTE_TEXEL_BUFFERS> m_texel_buffers{};
  VkDescriptorBufferInfo m_bounding_box_buffer{};
  std::array<ImageBinding, NUM_COMPUTE_IMAGES> m_images{};

  /// One whose flag is dirty is stale or missing.
  Common::EnumMap<VkDescriptorSet, SetLayout::Compute> m_sets;

  // For the bindings that have no texture.
  std::unique_ptr<VKTexture> m_dummy_texture;
  std::unique_ptr<VKTexture> m_dummy_storage_texture;
};
}  // namespace Vulkan
