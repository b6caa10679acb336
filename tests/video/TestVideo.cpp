/*
 * Gives a test a clean process to run one video backend in, and fails it if something went wrong.
 * The constructor resets the global settings, the statistics and the Direct3D layer, then listens
 * to the log. The Start functions stop what ran before and start a backend, in a window if one was
 * opened for it. The listener gathers text under a lock, because lines may come from the backend's
 * threads, and TakeLog and TakeComplaints empty it.
 */
#include "video/TestVideo.h"

#include <utility>

#include "Common/Files/UserPaths.h"
#include "Common/Log.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/VideoSettings.h"
#include "video/direct3d/Layer.h"

using Common::Log::LogDispatcher;
using Common::Log::LogLevel;

TestVideo::TestVideo(const Core::MachineOptions& options) : TestMachine(options)
{
  EXPECT_TRUE(FileUtil::SetUserDirectory(user_directory.Path().string()));
  g_video_settings = {};
  g_video_statistics = {};
  Direct3DLayer::Reset();
  Set(GraphicsSettings::EnableValidationLayer, true);
  Set(MainSettings::OnScreenDisplayMessages, false);  // they would cover the picture

  LogDispatcher::Create();
  LogDispatcher::AddListener(
      [this](LogLevel level, std::string_view line)
      {
        const std::lock_guard lock(m_log_lock);
        m_log += line;
        if (level == LogLevel::Error && line.find("[HostGPU]") != line.npos)
          m_complaints += line;
      });
}

TestVideo::~TestVideo()
{
  // The backend stops while the listener is still there, so that an error it logs on its way out
  // counts in the check below.
  Stop();
  EXPECT_EQ(TakeComplaints(), "");
  LogDispatcher::Destroy();
  Config::ClearLayers();
  FileUtil::SetUserDirectory("");
}

bool TestVideo::Start(const Renderer& renderer)
{
  if (renderer.needs_window)
    return StartInWindow(renderer, 320, 240);
  Stop();
  return StartRow(renderer);
}

bool TestVideo::StartInWindow(const Renderer& renderer, int width, int height)
{
  Stop();
  window = renderer.open_window(width, height);
  return StartRow(renderer);
}

bool TestVideo::Start(VideoBackendBase& backend)
{
  Stop();
  return StartVideo(backend);
}

void TestVideo::Stop()
{
  // Objects are counted after the backend has let go of its own. The backend object and the window
  // go last, since the running backend uses both.
  StopVideo();
  EXPECT_THAT(Direct3DLayer::GetLiveObjects(), testing::IsEmpty());
  m_own_backend.reset();
  window.reset();
}

std::string TestVideo::TakeComplaints()
{
  const std::lock_guard lock(m_log_lock);
  return std::exchange(m_complaints, {}) + Direct3DLayer::TakeComplaints();
}

std::string TestVideo::TakeLog()
{
  const std::lock_guard lock(m_log_lock);
  return std::exchange(m_log, {});
}

bool TestVideo::StartRow(const Renderer& renderer)
{
  if (renderer.prepare)
    renderer.prepare();
  // Without a window the backend gets the default info, which makes it headless.
  const WindowSystemInfo info = window ? window->GetInfo() : WindowSystemInfo{};
  if (renderer.make_backend)
  {
    m_own_backend = renderer.make_backend();
    return StartVideo(*m_own_backend, info);
  }
  // An unknown name would start the default backend.
  return StartVideo(renderer.backend_name, info) &&
         g_video_backend->GetName() == renderer.backend_name;
}
