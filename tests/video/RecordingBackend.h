#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoBackendBase.h"

/// A backend that draws nothing and notes what it is asked to do. Its textures hold no texels, and
/// what is read back from them is zero.
class RecordingBackend final : public VideoBackendBase
{
public:
  /// What was in force at a draw.
  struct Draw
  {
    std::vector<u8> vertices;  // those committed last
    u32 stride = 0;
    std::vector<u16> indices;  // empty for `AbstractGfx::Draw`
    const AbstractPipeline* pipeline = nullptr;
    const AbstractFramebuffer* framebuffer = nullptr;
    Common::Rectangle<int> scissor;
    AbstractGfx::HostViewport viewport;
    std::array<const AbstractTexture*, 16> textures{};
    std::array<SamplerState, 16> samplers{};
    std::vector<u8> utility_uniforms;
  };

  RecordingBackend();

  std::string GetName() const override { return "Recording"; }
  void InitBackendInfo(const WindowSystemInfo&) override { g_backend_info = capabilities; }
  bool Initialize(const WindowSystemInfo&) override;
  void Shutdown() override { ShutdownSharedVideo(); }

  /// Notes a call as "Operation detail"; false when it is to fail. Any thread.
  bool Note(std::string call);
  /// The calls that begin with `prefix`, since `Forget`.
  std::vector<std::string> Calls(std::string_view prefix = "");
  std::size_t Count(std::string_view prefix) { return Calls(prefix).size(); }
  void Forget();

  // For the test to set before the start.
  VideoBackendInfo capabilities;
  SurfaceInfo surface;  // without a width it is headless
  /// Calls that begin with this fail: "CreateTexture EFB depth", "Initialize vertex manager".
  std::string failing_call;
  /// Runs before a call is noted, on the thread that makes it.
  std::function<void(const std::string&)> on_call;

  std::vector<Draw> draws;
  Draw current;
  std::array<s32, 4> bounding_box{};

private:
  std::mutex m_calls_lock;
  std::vector<std::string> m_calls;
};
