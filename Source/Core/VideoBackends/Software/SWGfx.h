#pragma once

#include "VideoBackends/Null/NullGfx.h"

namespace SW
{
/// Runs no shaders: those that it makes, and its pipelines, are empty.
class SWGfx final : public Null::NullGfx
{
public:
  bool IsHeadless() const override { return true; }
  SurfaceInfo GetSurfaceInfo() const override;

  std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                 std::string_view name) override;
  std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(
      StagingTextureType type, const TextureConfig& config) override;

  /// These two ignore their arguments, which are scaled for a host's EFB, and read the registers.
  void SetScissorRect(const Common::Rectangle<int>&) override;
  void ClearRegion(const Common::Rectangle<int>&, bool, bool, bool, u32, u32) override;

  void ScaleTexture(AbstractFramebuffer* dst_framebuffer, const Common::Rectangle<int>& dst_rect,
                    const AbstractTexture* src_texture,
                    const Common::Rectangle<int>& src_rect) override;
};
}  // namespace SW
