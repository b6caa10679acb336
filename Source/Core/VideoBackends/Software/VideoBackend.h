#pragma once

#include "VideoCommon/VideoBackendBase.h"

namespace SW
{
/// Draws every pixel on the CPU, as the emulated GPU would: slow, and the measure of the others.
class VideoBackend final : public VideoBackendBase
{
public:
  static constexpr const char* NAME = "Software Renderer";

  std::string GetName() const override { return NAME; }
  std::optional<std::string> GetWarningMessage() const override;

  void InitBackendInfo(const WindowSystemInfo& window) override;
  bool Initialize(const WindowSystemInfo& window) override;
  void Shutdown() override { ShutdownSharedVideo(); }
};
}  // namespace SW
