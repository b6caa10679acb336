/*
 * Declares the Direct3D 11 renderer behind the abstract graphics interface: it makes textures,
 * framebuffers, shaders, vertex formats and pipelines, takes the state to bind, then draws,
 * dispatches and presents. What it makes is handed over in unique pointers, while the setters take
 * plain pointers or values and return nothing. The swap chain is passed in at construction and
 * stays with the object until its end. Code in this backend reaches the object through
 * GetInstance, as a framebuffer does when it is destroyed and must be forgotten here.
 */
#pragma once

#include "VideoBackends/D3D/StateCache.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace D3D
{
class D3DSwapChain;

class D3DGfx final : public AbstractGfx
{
public:
  /// Headless without a swap chain.
  D3DGfx(std::unique_ptr<D3DSwapChain> swap_chain, float backbuffer_scale);
  ~D3DGfx() override;
  // The cast is unchecked, so this holds just while g_gfx points to a D3DGfx. A caller that may
  // run before the renderer exists, or while it is taken down, has to test g_gfx first, as the
  // destructor of DXFramebuffer does.
  static D3DGfx& GetInstance() { return static_cast<D3DGfx&>(*g_gfx); }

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
  /// For its destructor.
  void ForgetFramebuffer(const AbstractFramebuffer* framebuffer);

  void Draw(u32 base_vertex, u32 vertex_count) override;
  void DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex) override;
  void DispatchComputeShader(const AbstractShader* shader, u32 group_size_x, u32 group_size_y,
                             u32 group_size_z, u32 groups_x, u32 groups_y, u32 groups_z) override;

  void Flush() override;
  /// Doesn't wait: the driver keeps whatever its work still needs.
  void WaitForGPUIdle() override { Flush(); }

  bool BindBackbuffer(const ClearColor& color) override;
  void PresentBackbuffer() override;
  void SetFullscreen(bool fullscreen) override;
  bool IsFullscreen() const override;
  void OnConfigChanged(u32 changed_bits) override;

private:
  /// False when the draw is to be left out.
  bool PrepareDraw();
  void FollowWindow();

  StateCache m_state_cache;
  const float m_backbuffer_scale;
  // Fixed for the renderer's life, so IsHeadless can't change its answer. Members are destroyed in
  // reverse order, which makes the swap chain go before the state cache, and its framebuffer with
  // it.
  const std::unique_ptr<D3DSwapChain> m_swap_chain;
};
}  // namespace D3D
