#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <type_traits>

#include "Common/Config/Layers.h"
#include "Source/Core/Core/TestMachine.h"
#include "TemporaryFolder.h"
#include "video/Renderers.h"

class VideoBackendBase;

/// A machine for a video backend to run on, with an empty user directory and default settings. The
/// backend is stopped with it. An alert or a complaint of the driver's judge that the test doesn't
/// take fails it.
///
/// A start reads the settings that have a key anew, so those are given by `Set`; the others are
/// written into `g_video_settings`.
class TestVideo : public TestMachine
{
public:
  explicit TestVideo(const Core::MachineOptions& options = {});
  ~TestVideo();

  template <typename T>
  static void Set(const Config::Setting<T>& setting, const std::type_identity_t<T>& value)
  {
    Config::SetOnLayer(Config::LayerKind::CurrentRun, setting, value);
  }

  /// Headless where the renderer can be.
  [[nodiscard]] bool Start(const Renderer& renderer);
  [[nodiscard]] bool StartInWindow(const Renderer& renderer, int width, int height);
  /// Headless. The backend must live until the stop.
  [[nodiscard]] bool Start(VideoBackendBase& backend);
  void Stop();

  /// The error lines of the log type `HostGPU`, and what the stand-in for Direct3D has refused,
  /// since the last call.
  std::string TakeComplaints();
  /// All lines since the last call.
  std::string TakeLog();

  const TemporaryFolder user_directory;
  std::unique_ptr<TestWindow> window;

private:
  bool StartRow(const Renderer& renderer);

  std::unique_ptr<VideoBackendBase> m_own_backend;
  std::mutex m_log_lock;  // guards the two texts
  std::string m_log;
  std::string m_complaints;
};
