#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Common/WindowSystemInfo.h"

class AbstractGfx;
class BoundingBox;
class EFBInterfaceBase;
class PerfQueryBase;
class TextureCacheBase;
class VertexManagerBase;

/// One way to put the machine's picture on the host. `StartVideo` and `StopVideo` drive it; making
/// one does nothing.
class VideoBackendBase
{
public:
  VideoBackendBase() = default;
  virtual ~VideoBackendBase() = default;
  VideoBackendBase(const VideoBackendBase&) = delete;
  VideoBackendBase& operator=(const VideoBackendBase&) = delete;

  /// As the configuration calls it.
  virtual std::string GetName() const = 0;
  virtual std::string GetDisplayName() const { return GetName(); }
  /// A question for whoever chooses this backend.
  virtual std::optional<std::string> GetWarningMessage() const { return {}; }

  /// Fills `g_backend_info`.
  virtual void InitBackendInfo(const WindowSystemInfo& window) = 0;
  /// Makes the backend's objects and ends in `InitSharedVideo`. A failure leaves nothing behind.
  virtual bool Initialize(const WindowSystemInfo& window) = 0;
  /// Calls `ShutdownSharedVideo`.
  virtual void Shutdown() = 0;

  bool IsInitialized() const { return m_initialized; }

  // These two know all backends, so they are defined in the library `videobackends`.
  static const std::vector<std::unique_ptr<VideoBackendBase>>& GetAvailableBackends();
  static std::string GetDefaultBackendName();

protected:
  /// `InitSharedVideo` for a backend that draws on a GPU.
  bool InitializeSharedHardware(std::unique_ptr<AbstractGfx> gfx,
                                std::unique_ptr<VertexManagerBase> vertex_manager,
                                std::unique_ptr<PerfQueryBase> perf_query,
                                std::unique_ptr<BoundingBox> bounding_box);
  /// Takes the objects over and starts the video core round them. On a failure it has shown an
  /// alert and called `Shutdown`.
  bool InitSharedVideo(std::unique_ptr<AbstractGfx> gfx,
                       std::unique_ptr<VertexManagerBase> vertex_manager,
                       std::unique_ptr<PerfQueryBase> perf_query,
                       std::unique_ptr<BoundingBox> bounding_box,
                       std::unique_ptr<EFBInterfaceBase> efb_interface,
                       std::unique_ptr<TextureCacheBase> texture_cache);
  /// Takes down whatever of that exists.
  void ShutdownSharedVideo();

  bool m_initialized = false;
};

/// The backend that runs, or would by default.
inline VideoBackendBase* g_video_backend = nullptr;

/// Where the text of a shader that failed to compile is kept. Each caller counts for itself.
std::string MakeBadShaderFileName(std::string_view stage, int counter);
/// The lines of such a file that name the build and the backend.
std::string MakeBadShaderSignature();
