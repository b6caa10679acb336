/*
 * Turns the abstract renderer's calls into Vulkan work, which is recorded into the current command
 * buffer and submitted later. A frame that is to be shown starts with `BindBackbuffer`, which
 * brings the swap chain up to date, acquires an image and clears it, and ends with
 * `PresentBackbuffer`, which submits the frame. The swap chain is the state that the backbuffer
 * methods share, and it may be null. Bindings live in the state tracker and submission in the
 * command manager, so both must exist before a renderer is used.
 */
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "VideoBackends/Vulkan/Commands/DescriptorLayouts.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace Vulkan
{
class VKFramebuffer;
class VKSwapChain;

/// The renderer. It hands state to the state tracker, records draws and drives the swap chain.
class VKGfx final : public AbstractGfx
{
public:
  /// Headless without a swap chain.
  VKGfx(std::unique_ptr<VKSwapChain> swap_chain, float backbuffer_scale);
  // Defined out of line, because deleting the swap chain needs the full `VKSwapChain`, which is
  // only declared here.
  ~VKGfx() override;

  // The cast is unchecked, so `g_gfx` must hold a `VKGfx`. Without a renderer the result is null.
  static VKGfx* GetInstance() { return static_cast<VKGfx*>(g_gfx.get()); }

  /// Submits what was recorded, and goes on in a new command buffer of the same frame.
  static void ExecuteCommandBuffer(bool submit_on_worker_thread, bool wait_for_completion);
  /// For one that is being destroyed.
  void ForgetFramebuffer(const VKFramebuffer* framebuffer);

  // Depends on the pointer alone: a swap chain that has no images at the moment still counts as a
  // window.
  bool IsHeadless() const override { return !m_swap_chain; }
  SurfaceInfo GetSurfaceInfo() const override;

  std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                 std::string_view name) override;
  std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(
      StagingTextureType type, const TextureConfig& config) override;
  std::unique_ptr<AbstractFramebuffer> CreateFramebuffer(
      AbstractTexture* color, AbstractTexture* depth,
      std::vector<AbstractTexture*> extra_colors) override;
  std::unique_ptr<AbstractShader> CreateShaderFromSource(ShaderStage stage, std::string_view source,
                                                         ShaderIncludeHandler* include_handler,
                                                         std::string_view name) override;
  std::unique_ptr<AbstractShader> CreateShaderFromBinary(ShaderStage stage,
                                                         std::span<const u8> binary,
                                                         std::string_view name) override;
  std::unique_ptr<NativeVertexFormat> CreateNativeVertexFormat(
      const VertexDeclaration& declaration) override;
  std::unique_ptr<AbstractPipeline> CreatePipeline(const AbstractPipelineConfig& config,
                                                   std::span<const u8> cache_data) override;

  void SetPipeline(const AbstractPipeline* pipeline) override;
  void SetScissorRect(const Common::Rectangle<int>& rect) override;
  void SetViewport(float x, float y, float width, float height, float near_depth,
                   float far_depth) override;
  void SetTexture(u32 index, const AbstractTexture* texture) override;
  void SetSamplerState(u32 index, const SamplerState& state) override;
  void SetComputeImageTexture(u32 index, AbstractTexture* texture, bool read, bool write) override;
  void UnbindTexture(const AbstractTexture* texture) override;
  void SetFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                              float depth) override;

  void Draw(u32 base_vertex, u32 vertex_count) override;
  void DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex) override;
  void DispatchComputeShader(const AbstractShader* shader, u32 group_size_x, u32 group_size_y,
                             u32 group_size_z, u32 groups_x, u32 groups_y, u32 groups_z) override;
  void ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable, bool alpha_enable,
                   bool depth_enable, u32 color, u32 depth) override;

  // Submits through the worker thread and returns without waiting for the GPU. The frame goes on.
  void Flush() override { ExecuteCommandBuffer(true, false); }
  // Submits on the calling thread and returns when the GPU is done, so that resources the recorded
  // work used can be replaced.
  void WaitForGPUIdle() override { ExecuteCommandBuffer(false, true); }

  /// Always clears to black.
  bool BindBackbuffer(const ClearColor&) override;
  // Also needed after `BindBackbuffer` returned false: the frame must still be submitted, only
  // without a present.
  void PresentBackbuffer() override;

  void OnConfigChanged(u32 changed_bits) override;

private:
  void BindFramebuffer(AbstractFramebuffer* framebuffer);
  /// Null leaves colour or depth as it is.
  void ClearAttachments(const VkRect2D& area, const VkClearValue* color, const VkClearValue* depth);
  void ResetSamplerStates();

  // VKGfx_Backbuffer.cpp
  void FollowWindow();
  // Makes at most two attempts, with a rebuild between them. Success shows in the swap chain's
  // current image, not in a return value.
  void AcquireImage();
  // Picks the lighter or the heavier rebuild by the kind of failure.
  void RebuildAfter(VkResult failure);
  // Calls `rebuild` with the swap chain while the GPU is idle. There must be a swap chain.
  template <typename Rebuild>
  void RebuildSwapChain(Rebuild rebuild);
  // Takes `ConfigChange` bits. It must not be called when headless, because a matching bit leads
  // straight to a rebuild.
  void FollowSwapChainSettings(u32 changed_bits);

  // Null when headless. Its images can vanish and come back while the object stays.
  std::unique_ptr<VKSwapChain> m_swap_chain;
  const float m_backbuffer_scale;
  /// As last set. Nothing for the static point sampler, which equals no state.
  std::array<std::optional<SamplerState>, NUM_DRAW_SAMPLERS> m_sampler_states;
};
}  // namespace Vulkan
