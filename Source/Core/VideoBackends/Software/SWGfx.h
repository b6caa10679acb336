#pragma once

#include "VideoCommon/Gfx/AbstractGfx.h"

namespace SW
{
/// Runs no shaders: those that it makes, and its pipelines, are empty.
class SWGfx final : public AbstractGfx
{
public:
  bool IsHeadless() const override { return true; }
  SurfaceInfo GetSurfaceInfo() const override;
  bool SupportsUtilityDrawing() const override { return false; }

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

  /// These two ignore their arguments, which are scaled for a host's EFB, and read the registers.
  void SetScissorRect(const Common::Rectangle<int>&) override;
  void ClearRegion(const Common::Rectangle<int>&, bool, bool, bool, u32, u32) override;

  void ScaleTexture(AbstractFramebuffer* dst_framebuffer, const Common::Rectangle<int>& dst_rect,
                    const AbstractTexture* src_texture,
                    const Common::Rectangle<int>& src_rect) override;
};
}  // namespace SW
