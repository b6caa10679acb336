#pragma once

#include <array>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "Common/Math/Rectangle.h"
#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace Common
{
class HookBase;
}
class AbstractFramebuffer;
class AbstractPipeline;
class AbstractShader;
class AbstractStagingTexture;
class AbstractTexture;
class AsyncShaderCompiler;
class NativeVertexFormat;
class ShaderIncludeHandler;
struct AbstractPipelineConfig;
struct SamplerState;
struct VertexDeclaration;
enum class ShaderStage : u32;
enum class StagingTextureType : u32;

using ClearColor = std::array<float, 4>;  // red, green, blue, alpha

struct SurfaceInfo
{
  u32 width = 0;
  u32 height = 0;
  float scale = 1.0f;
  AbstractTextureFormat format = AbstractTextureFormat::Undefined;
};

/// The renderer: what a backend implements, and through which all video code draws.
///
/// It belongs to the video thread. Shaders and pipelines may also be made and released by the
/// workers of a compiler that it has created. Whatever can't be made is null.
class AbstractGfx
{
public:
  /// As the host's API takes it.
  struct HostViewport
  {
    float x = 0, y = 0, width = 0, height = 0, near_depth = 0, far_depth = 0;

    bool operator==(const HostViewport&) const = default;
  };

  AbstractGfx();
  virtual ~AbstractGfx();
  AbstractGfx(const AbstractGfx&) = delete;
  AbstractGfx& operator=(const AbstractGfx&) = delete;

  virtual bool IsHeadless() const = 0;
  virtual SurfaceInfo GetSurfaceInfo() const = 0;
  /// False for a renderer that runs no shaders.
  virtual bool SupportsUtilityDrawing() const { return true; }

  virtual std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                         std::string_view name = {}) = 0;
  virtual std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(
      StagingTextureType type, const TextureConfig& config) = 0;
  virtual std::unique_ptr<AbstractFramebuffer> CreateFramebuffer(
      AbstractTexture* color, AbstractTexture* depth,
      std::vector<AbstractTexture*> extra_colors = {}) = 0;
  /// Only texts that were read from files need an include handler.
  virtual std::unique_ptr<AbstractShader> CreateShaderFromSource(
      ShaderStage stage, std::string_view source, ShaderIncludeHandler* include_handler = nullptr,
      std::string_view name = {}) = 0;
  virtual std::unique_ptr<AbstractShader> CreateShaderFromBinary(ShaderStage stage,
                                                                 std::span<const u8> binary,
                                                                 std::string_view name = {}) = 0;
  virtual std::unique_ptr<NativeVertexFormat> CreateNativeVertexFormat(
      const VertexDeclaration& declaration) = 0;
  virtual std::unique_ptr<AbstractPipeline> CreatePipeline(const AbstractPipelineConfig& config,
                                                           std::span<const u8> cache_data = {}) = 0;
  virtual std::unique_ptr<AsyncShaderCompiler> CreateAsyncShaderCompiler();

  virtual void SetPipeline(const AbstractPipeline*) {}
  virtual void SetScissorRect(const Common::Rectangle<int>&) {}
  virtual void SetViewport(float /*x*/, float /*y*/, float /*width*/, float /*height*/,
                           float /*near_depth*/, float /*far_depth*/)
  {
  }
  virtual void SetTexture(u32 /*index*/, const AbstractTexture*) {}
  virtual void SetSamplerState(u32 /*index*/, const SamplerState&) {}
  virtual void SetComputeImageTexture(u32 /*index*/, AbstractTexture*, bool /*read*/,
                                      bool /*write*/)
  {
  }
  /// From wherever it is bound.
  virtual void UnbindTexture(const AbstractTexture*) {}
  virtual void SetFramebuffer(AbstractFramebuffer* framebuffer);
  /// For one of which every pixel will be drawn.
  virtual void SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer);
  virtual void SetAndClearFramebuffer(AbstractFramebuffer* framebuffer,
                                      const ClearColor& color = {}, float depth = 0.0f);

  /// Round all that is not a draw of the emulated GPU. The first draws the pending batch; the
  /// second brings back the EFB and the emulated viewport and scissor.
  virtual void BeginUtilityDrawing();
  virtual void EndUtilityDrawing();

  virtual void Draw(u32 /*base_vertex*/, u32 /*vertex_count*/) {}
  virtual void DrawIndexed(u32 /*base_index*/, u32 /*index_count*/, u32 /*base_vertex*/) {}
  virtual void DispatchComputeShader(const AbstractShader*, u32 /*group_size_x*/,
                                     u32 /*group_size_y*/, u32 /*group_size_z*/, u32 /*groups_x*/,
                                     u32 /*groups_y*/, u32 /*groups_z*/)
  {
  }
  /// Of the EFB. The colour is 0xAARRGGBB, and the depth has 24 bits.
  virtual void ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable,
                           bool alpha_enable, bool depth_enable, u32 color, u32 depth);
  /// Both rectangles go through `ConvertFramebufferRectangle`. The destination is `RGBA8`.
  virtual void ScaleTexture(AbstractFramebuffer* dst_framebuffer,
                            const Common::Rectangle<int>& dst_rect,
                            const AbstractTexture* src_texture,
                            const Common::Rectangle<int>& src_rect);

  /// Hands the recorded work to the GPU without waiting for it.
  virtual void Flush() {}
  virtual void WaitForGPUIdle() {}

  /// False when there is nothing to draw into.
  virtual bool BindBackbuffer(const ClearColor& = {}) { return true; }
  virtual void PresentBackbuffer() {}
  virtual void SelectLeftBuffer() {}
  virtual void SelectRightBuffer() {}
  virtual void SelectMainBuffer() {}
  /// How a renderer without utility drawing presents.
  virtual void ShowImage(const AbstractTexture*, const Common::Rectangle<int>&) {}
  virtual void SetFullscreen(bool) {}
  virtual bool IsFullscreen() const { return false; }

  /// Takes `ConfigChange` bits.
  virtual void OnConfigChanged(u32 changed_bits);

  void SetViewportAndScissor(const Common::Rectangle<int>& rect, float near_depth = 0.0f,
                             float far_depth = 1.0f);
  /// Covers `rect` of the bound framebuffer with a pipeline that needs no vertices and reads
  /// `source`. Within utility drawing.
  void DrawTexturePass(const Common::Rectangle<int>& rect, const AbstractPipeline* pipeline,
                       const AbstractTexture* source, const SamplerState& sampler, u32 unit = 0);
  /// The emulated ones, for `EndUtilityDrawing`.
  void RememberViewportAndScissor(const Common::Rectangle<int>& scissor,
                                  const HostViewport& viewport);
  /// From rows that count from the top to the API's own.
  Common::Rectangle<int> ConvertFramebufferRectangle(const Common::Rectangle<int>& rect,
                                                     const AbstractFramebuffer* framebuffer) const;
  /// Whether the overlay must draw itself into both layers of the window.
  bool UIRequiresGeometryShader() const;

  AbstractFramebuffer* GetCurrentFramebuffer() const { return m_current_framebuffer; }

  static ClearColor ToClearColor(u32 argb);
  /// What the host's depth buffer holds for an emulated depth of 24 bits.
  static float ToHostDepth(u32 depth);

protected:
  AbstractFramebuffer* m_current_framebuffer = nullptr;
  const AbstractPipeline* m_current_pipeline = nullptr;

private:
  std::unique_ptr<Common::HookBase> m_config_changed_hook;
  struct
  {
    Common::Rectangle<int> scissor;
    HostViewport viewport;
  } m_viewport_and_scissor;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<AbstractGfx> g_gfx;
