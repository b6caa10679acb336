#pragma once

#include <string>
#include <string_view>

#include "Common/Config/Setting.h"
#include "VideoCommon/VideoBackendBase.h"

/// The one way to bring the video core up, on a machine that is up. The calling thread is the video
/// thread from then on. A backend that runs is stopped first. After a failure nothing is left.
///
/// An empty name stands for the setting `GFXBackend`, an unknown one for the default backend.
bool StartVideo(std::string_view backend_name, const WindowSystemInfo& window = {});
/// With a backend that is not in the list. It must live until `StopVideo`.
bool StartVideo(VideoBackendBase& backend, const WindowSystemInfo& window = {});
/// Before the machine stops. Does nothing when no backend runs.
void StopVideo();

namespace MainSettings
{
extern constinit const Config::Setting<std::string> GFXBackend;
}
