#pragma once

#include "VideoCommon/VideoBackendBase.h"

namespace Vulkan
{
class VideoBackend final : public VideoBackendBase
{
public:
  std::string GetName() const override { return "Vulkan"; }

  /// Asks an instance of its own, and makes no device.
  void InitBackendInfo(const WindowSystemInfo& window) override;
  bool Initialize(const WindowSystemInfo& window) override;
  /// Takes down whatever exists.
  void Shutdown() override;
};
}  // namespace Vulkan
