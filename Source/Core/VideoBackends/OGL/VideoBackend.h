#pragma once

#include <memory>

#include "Common/GL/GLInterfaceContext.h"
#include "VideoCommon/VideoBackendBase.h"

namespace OGL
{
class VideoBackend : public VideoBackendBase
{
public:
  std::string GetName() const override { return "OGL"; }
  std::string GetDisplayName() const override;
  void InitBackendInfo(const WindowSystemInfo& window) override;
  bool Initialize(const WindowSystemInfo& window) override;
  void Shutdown() override;

protected:
  /// Current on this thread, or null.
  virtual std::unique_ptr<GLInterfaceContext> CreateContext(const WindowSystemInfo& window);

private:
  // Each shows an alert before it answers false.
  static bool CheckGLVersion(GLInterfaceContext* context);
  static bool PrepareBackendInfo(GLInterfaceContext* context);

  /// Every object of the backend needs it to be deleted, so it comes first and goes last.
  std::unique_ptr<GLInterfaceContext> m_context;
};
}  // namespace OGL
