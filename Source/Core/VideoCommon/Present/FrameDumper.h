#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "Common/Math/Rectangle.h"
#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"

namespace Common
{
class HookBase;
}
class AbstractFramebuffer;
class AbstractStagingTexture;
class AbstractTexture;

/// Which frame an image shows.
struct FrameDumpState
{
  u64 frame_number = 0;
  u64 emulated_ticks = 0;
  std::chrono::steady_clock::time_point due_time{};
};

struct FrameDumpImage
{
  const u8* texels = nullptr;  // RGBA8
  int width = 0;
  int height = 0;
  int stride = 0;  // bytes
  FrameDumpState state;
};

/// Writes frames as numbered PNG files while `DumpFrames` is on, and single ones as screenshots.
///
/// The video thread captures a frame into one staging texture while a worker encodes the last one
/// from the other. Any thread may ask for a screenshot and wait for it; the rest is the video
/// thread's.
class FrameDumper
{
public:
  FrameDumper();
  ~FrameDumper();

  /// Of the next frame. It takes the place of a request that is still open.
  void RequestScreenshot(std::string path);
  /// Until the attempt to write it is over; false when the time was up first. For one thread.
  bool WaitForScreenshot(std::chrono::milliseconds time) { return m_screenshot_done.WaitFor(time); }

  bool WantsFrames() const;
  /// Scales a part of an XFB to this size. The image is written after the frame's end.
  void Capture(const AbstractTexture* source, const Common::Rectangle<int>& source_rect, u32 width,
               u32 height, const FrameDumpState& state);
  /// Waits for the images that are on their way, and gives the worker and the textures back.
  void StopDumping();

private:
  bool PrepareCaptureTextures(u32 width, u32 height);
  void FlushPendingFrame();
  void WaitForWorker();

  // On the worker.
  void WorkerLoop();
  void SaveWantedScreenshot(const FrameDumpImage& frame);
  bool BeginImageSequence();
  std::string GetImageFileName() const;
  static bool WriteFramePNG(const FrameDumpImage& frame, const std::string& file_name);

  std::thread m_worker;
  std::atomic<bool> m_worker_running = false;
  Common::AutoResetEvent m_frame_ready;
  Common::AutoResetEvent m_frame_done;

  FrameDumpState m_capture_state;
  FrameDumpImage m_frame;  // the worker's from `m_frame_ready` to `m_frame_done`
  std::unique_ptr<AbstractTexture> m_render_texture;
  std::unique_ptr<AbstractFramebuffer> m_render_framebuffer;
  std::unique_ptr<AbstractStagingTexture> m_fill_readback;
  std::unique_ptr<AbstractStagingTexture> m_saving_readback;
  bool m_capture_pending = false;  // `m_fill_readback` holds a frame
  bool m_worker_busy = false;      // `m_saving_readback` is mapped for the worker
  int m_image_index = 0;           // the worker's

  std::atomic<bool> m_screenshot_wanted = false;
  Common::AutoResetEvent m_screenshot_done;
  std::mutex m_screenshot_lock;  // guards the path, and each change of the flag
  std::string m_screenshot_path;

  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};

/// Null while no video backend runs.
inline std::unique_ptr<FrameDumper> g_frame_dumper;
