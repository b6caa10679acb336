/*
 * Declares the graphics factory of a backend with no device behind it. Creation methods hand sole
 * ownership of the result to the caller through a unique_ptr, and the inline answers report a
 * headless backend that can't do utility drawing.
 */
#pragma once

#include "VideoCommon/Gfx/AbstractGfx.h"

namespace Null
{
/// Makes whatever it is asked for, all of it empty, and draws nothing.
class NullGfx : public AbstractGfx
{
public:
  bool IsHeadless() const override { return true; }
  SurfaceInfo GetSurfaceInfo() const override;
  bool SupportsUtilityDrawing() const override { return false; }

  std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                 std::string_view name) override;
  std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(
      StagingTextureType type, const TextureConfig& config) override;
  // Null when the attachments fail validation. The other creation methods have no path that
  // returns null.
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
  // The cached data is ignored, so stale data can't make this fail, and the pipeline is built from
  // the config alone.
  std::unique_ptr<AbstractPipeline> CreatePipeline(const AbstractPipelineConfig& config,
                                                   std::span<const u8> cache_data) override;
};
}  // namespace Null
