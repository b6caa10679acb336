/*
 * Builds the list of video backends once and picks a default from it. Building also fills
 * g_video_backend if that is still null, so the first call to GetAvailableBackends has this side
 * effect. The stored pointer doesn't own its backend; the list does.
 */
#include "VideoBackends/D3D/D3DMain.h"
#include "VideoBackends/D3D12/VideoBackend.h"
#include "VideoBackends/Null/VideoBackend.h"
#include "VideoBackends/OGL/VideoBackend.h"
#include "VideoBackends/Software/VideoBackend.h"
#include "VideoBackends/Vulkan/VKMain.h"
#include "VideoCommon/VideoBackendBase.h"

namespace
{
using BackendList = std::vector<std::unique_ptr<VideoBackendBase>>;

/// The first that can draw on this system.
VideoBackendBase* FindDefault(const BackendList& list)
{
  for (const auto& backend : list)
  {
    // Passes over names with this prefix, so the order of the remaining entries decides.
    if (!backend->GetName().starts_with("D3D"))
      return backend.get();
  }
  return nullptr;
}

BackendList BuildVideoBackendList()
{
  BackendList list;
  list.push_back(std::make_unique<D3D::VideoBackend>());
  list.push_back(std::make_unique<D3D12::VideoBackend>());
  list.push_back(std::make_unique<OGL::VideoBackend>());
  list.push_back(std::make_unique<Vulkan::VideoBackend>());
  list.push_back(std::make_unique<SW::VideoBackend>());
  list.push_back(std::make_unique<Null::VideoBackend>());

  if (!g_video_backend)
    g_video_backend = FindDefault(list);
  return list;
}
}  // namespace

const BackendList& VideoBackendBase::GetAvailableBackends()
{
  // Never destroyed, so pointers to the backends stay valid until the process ends.
  static const auto& list = *new BackendList(BuildVideoBackendList());
  return list;
}

std::string VideoBackendBase::GetDefaultBackendName()
{
  const VideoBackendBase* const backend = FindDefault(GetAvailableBackends());
  return backend ? backend->GetName() : "";
}
