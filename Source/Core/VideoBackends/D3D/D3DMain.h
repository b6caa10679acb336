#pragma once

#include "VideoCommon/VideoBackendBase.h"

namespace D3D
{
class VideoBackend final : public VideoBackendBase
{
public:
  std::string GetName() const override { return "D3D"; }
  std::string GetDisplayName() const override { return "Direct3D 11"; }

  // These two unload the libraries when they are done, so they must not run while a device exists.
  std::optional<std::string> GetWarningMessage() const override;
  void InitBackendInfo(const WindowSystemInfo& window) override;

  bool Initialize(const WindowSystemInfo& window) override;
  void Shutdown() override;
};
}  // namespace D3D
