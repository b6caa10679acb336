#pragma once

#include <string>
#include <string_view>

#include "Common/Config/Setting.h"
#include "VideoCommon/VideoBackendBase.h"

/// The one way to bring the video core up, on a machine that is up. The calling thread is the video
/// thread from then on. A backend that runs is stopped first. After a failure nothing is left.
///
/// The guest may run all the while, and start, stop, pause and step in any order with this. When it
/// reads a pixel of the EFB it waits for the video thread, which answers
/// - in `OutputFrame`, and in `g_gpu_request_queue.RunWaiting()` if that comes too seldom;
/// - while it waits itself for the CPU to stand, or for another thread that does.
/// So it must not wait for such a thread by other means. Before the start and after the stop a
/// pixel reads as 0 at once, and what the guest writes is dropped.
///
/// The backend "OGL" and, in a window, "Software Renderer" make an OpenGL context of their own
/// current on the video thread; yours isn't any more after `StartVideo` and `StopVideo`. Theirs
/// must be current whenever you call into `Feed/`, and for `StopVideo`. So whoever changes it in
/// between notes it before, and brings it back.
///
/// A program may end at any time without `StopVideo`: what runs then is left alone. That is also
/// how Xlib ends it when the connection breaks, as when a window manager closes its window. A
/// program that sets handlers which let Xlib go on, and does so before `StartVideo`, gets an alert
/// and can stop the video core. Only a driver that is just compiling a shader may crash at the
/// program's end, as Mesa's software driver for OpenGL does.
///
/// An empty name stands for the setting `GFXBackend`, an unknown one for the default backend.
bool StartVideo(std::string_view backend_name, const WindowSystemInfo& window = {});
/// With a backend that is not in the list. It must live until `StopVideo`.
bool StartVideo(VideoBackendBase& backend, const WindowSystemInfo& window = {});
/// On the video thread, and before the machine stops. Does nothing when no backend runs.
void StopVideo();

namespace MainSettings
{
extern constinit const Config::Setting<std::string> GFXBackend;
}
