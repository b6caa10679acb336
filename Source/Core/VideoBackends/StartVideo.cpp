/*
 * Chooses a video backend by name and switches the global one. Both forms of `StartVideo` end in
 * the one that takes a backend: it stops the old one, clears what was known about it, loads the
 * settings and initializes the new one. `g_video_backend` goes back to the default backend after a
 * stop or a failed start.
 */
#include "VideoBackends/StartVideo.h"

#include "Common/Log.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

constinit const Config::Setting<std::string> MainSettings::GFXBackend{
    {Config::SettingSystem::Main, "Core", "GFXBackend"}, &VideoBackendBase::GetDefaultBackendName};

namespace
{
VideoBackendBase* FindBackend(std::string_view name)
{
  for (const auto& backend : VideoBackendBase::GetAvailableBackends())
  {
    if (backend->GetName() == name)
      return backend.get();
  }
  return nullptr;
}

VideoBackendBase* FindDefaultBackend()
{
  return FindBackend(VideoBackendBase::GetDefaultBackendName());
}
}  // namespace

bool StartVideo(std::string_view backend_name, const WindowSystemInfo& window)
{
  const std::string name =
      backend_name.empty() ? MainSettings::GFXBackend.Get() : std::string(backend_name);
  VideoBackendBase* backend = FindBackend(name);
  // The default backend has to be in the list, as its name is read without a test.
  if (!backend)
  {
    backend = FindDefaultBackend();
    LogWarning(LogType::Video, "There is no video backend \"{}\"; using \"{}\".", name,
               backend->GetName());
  }
  return StartVideo(*backend, window);
}

bool StartVideo(VideoBackendBase& backend, const WindowSystemInfo& window)
{
  // Has to come before the assignment, since it shuts down what `g_video_backend` points to and
  // then changes that pointer.
  StopVideo();
  g_video_backend = &backend;
  g_backend_info = {};
  DriverBugTable::Reset();

  // What a backend can do depends on the chosen adapter and on stereo.
  VideoSettings::LoadFromConfig();
  VideoSettings::UpdateActive();
  backend.InitBackendInfo(window);
  if (backend.Initialize(window))
    return true;
  // Shuts down a backend that got as far as being initialized, and drops the pointer to it.
  StopVideo();
  return false;
}

void StopVideo()
{
  if (g_video_backend && g_video_backend->IsInitialized())
    g_video_backend->Shutdown();
  // The caller's own backend may be gone after this.
  g_video_backend = FindDefaultBackend();
}
