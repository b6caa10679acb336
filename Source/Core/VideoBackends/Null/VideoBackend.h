#pragma once

#include "VideoCommon/VideoBackendBase.h"

namespace Null
{
/// Lets the machine run without a graphics device or a window.
class VideoBackend final : public VideoBackendBase
{
public:
  std::string GetName() const override { return "Null"; }

  void InitBackendInfo(const WindowSystemInfo& window) override;
  bool Initialize(const WindowSystemInfo& window) override;
  void Shutdown() override { ShutdownSharedVideo(); }
};
}  // namespace Null
