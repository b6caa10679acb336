#pragma once

#include "VideoCommon/VideoBackendBase.h"

namespace D3D12
{
class VideoBackend final : public VideoBackendBase
{
public:
  std::string GetName() const override { return "D3D12"; }
  std::string GetDisplayName() const override { return "Direct3D 12"; }

  /// Not while the backend runs: it ends by unloading the libraries.
  void InitBackendInfo(const WindowSystemInfo& window) override;
  bool Initialize(const WindowSystemInfo& window) override;
  void Shutdown() override;

private:
  /// Without a context it knows of no compressed formats.
  static void FillBackendInfo();
};
}  // namespace D3D12
