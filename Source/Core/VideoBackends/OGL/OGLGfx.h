/*
 * Declares the OpenGL renderer, which creates the backend's textures, shaders, pipelines and
 * framebuffers and carries out its state changes, draws and presentation on one context. It keeps
 * a record of what is bound on the texture and image units and of the fixed-function state. Code
 * that binds behind its back has to say so through ForgetTexture, and an object about to go has to
 * be taken out through UnbindTexture or UnbindPipeline. Copies borrow two framebuffers of its own,
 * after which RestoreFramebufferBinding has to run.
 */
#pragma once

#include <array>
#include <memory>

#include "VideoBackends/OGL/FixedFunctionState.h"
#include "VideoBackends/OGL/SamplerObjectCache.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

class GLInterfaceContext;

namespace OGL
{
class OGLFramebuffer;
class OGLPipeline;

/// The renderer. Video thread only, with the main context current; that context outlives it.
class OGLGfx final : public AbstractGfx
{
public:
  OGLGfx(GLInterfaceContext& context, float surface_scale);
  // OGLFramebuffer is merely declared here, and unique_ptr needs the complete type where this
  // destructor is defined. The definition therefore has to stay in a source file that includes the
  // framebuffer's header.
  ~OGLGfx() override;

  /// The state that never changes, for the current context. A worker's gets it too, or the driver
  /// compiles each of its programs again at the first draw.
  static void SetUpContext(const GLInterfaceContext& context);

  bool IsHeadless() const override;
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
  std::unique_ptr<AsyncShaderCompiler> CreateAsyncShaderCompiler() override;

  void SetPipeline(const AbstractPipeline* pipeline) override;
  void SetScissorRect(const Common::Rectangle<int>& rect) override;
  void SetViewport(float x, float y, float width, float height, float near_depth,
                   float far_depth) override;
  void SetTexture(u32 index, const AbstractTexture* texture) override;
  void SetSamplerState(u32 index, const SamplerState& state) override;
  void SetComputeImageTexture(u32 index, AbstractTexture* texture, bool read, bool write) override;
  // OGLTexture's destructor calls this. The records below hold plain pointers, which would
  // otherwise dangle and could match a new texture at the same address.
  void UnbindTexture(const AbstractTexture* texture) override;

  void SetFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                              float depth) override;
  void ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable, bool alpha_enable,
                   bool depth_enable, u32 color, u32 depth) override;

  void BeginUtilityDrawing() override;
  void EndUtilityDrawing() override;
  void Draw(u32 base_vertex, u32 vertex_count) override;
  void DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex) override;
  void DispatchComputeShader(const AbstractShader* shader, u32 group_size_x, u32 group_size_y,
                             u32 group_size_z, u32 groups_x, u32 groups_y, u32 groups_z) override;
  void Flush() override;
  void WaitForGPUIdle() override;

  bool BindBackbuffer(const ClearColor& color) override;
  void PresentBackbuffer() override;
  void SelectLeftBuffer() override;
  void SelectRightBuffer() override;
  void SelectMainBuffer() override;
  void OnConfigChanged(u32 changed_bits) override;

  bool IsGLES() const;
  /// For one that is about to go: a new one at its address must not pass for set.
  void UnbindPipeline(const AbstractPipeline* pipeline);
  /// Something else has been bound on that unit behind the renderer's back.
  void ForgetTexture(u32 index) { m_unit_textures[index] = nullptr; }

  // Two framebuffers serve the copies between textures.
  void BindCopyReadFramebuffer() const;
  // Reading and drawing have a framebuffer each, so one blit can have its source and its
  // destination attached at the same time.
  void BindCopyDrawFramebuffer() const;
  // ScopedCopyAttachment calls this as it is destroyed, because the two calls above replace the
  // binding that drawing relies on.
  void RestoreFramebufferBinding() const;

private:
  struct ImageBinding
  {
    const AbstractTexture* texture = nullptr;
    GLenum access = GL_READ_ONLY;
    // The access takes part in the comparison: a texture bound for reading and then wanted for
    // writing does not count as already bound.
    bool operator==(const ImageBinding&) const = default;
  };

  const OGLPipeline* GetPipeline() const;
  void ApplySwapInterval();
  bool FollowWindow();
  /// Within the scissor, if its test is on.
  void Clear(bool color_enable, bool alpha_enable, bool depth_enable, const ClearColor& color,
             float depth);

  // Not owned. VideoBackend holds the context and releases it as the last step of its Shutdown.
  GLInterfaceContext& m_gl_context;
  const float m_surface_scale;
  std::unique_ptr<OGLFramebuffer> m_window_framebuffer;  // null when headless
  // Both names are generated while the members are constructed, so the GL entry points have to be
  // loaded before an OGLGfx is created.
  const GLFramebuffer m_copy_read_fbo = GLFramebuffer::Generate();
  const GLFramebuffer m_copy_draw_fbo = GLFramebuffer::Generate();

  // What is bound.
  std::array<const AbstractTexture*, TEXTURE_UNIT_COUNT> m_unit_textures{};
  // Eight units are tracked, so an image index has to stay below 8.
  std::array<ImageBinding, 8> m_image_units{};
  FixedFunctionState m_state;
};

// The cast is unchecked and holds only while this backend's renderer is the one in g_gfx. With
// g_gfx empty the result is null, so code that may run during shutdown has to test first, as
// OGLTexture's destructor does.
inline OGLGfx* GetOGLGfx()
{
  return static_cast<OGLGfx*>(g_gfx.get());
}
}  // namespace OGL
