#pragma once

#include "VideoBackends/Null/NullGfx.h"

class SWOGLWindow;

namespace SW
{
/// Runs no shaders: those that it makes, and its pipelines, are empty.
class SWGfx final : public Null::NullGfx
{
public:
  /// Without a window it is headless.
  explicit SWGfx(std::unique_ptr<SWOGLWindow> window);
  ~SWGfx() override;

  bool IsHeadless() const override;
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

  bool BindBackbuffer(const ClearColor&) override;
  /// Shows the whole texture over the whole window.
  void ShowImage(const AbstractTexture* texture, const Common::Rectangle<int>&) override;

private:
  std::unique_ptr<SWOGLWindow> m_window;
};
}  // namespace SW
