#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "Common/Math/Rectangle.h"
#include "Common/Memory/GlobalOwner.h"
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

  // What it is wanted for. That is settled when the frame is captured: a worker that looked later
  // would find what was asked of another one.
  bool in_sequence = false;
  std::optional<std::string> screenshot_path{};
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
  /// Until the attempt to write the last one that was asked for is over; false when the time was up
  /// first. For one thread.
  bool WaitForScreenshot(std::chrono::milliseconds time) { return m_screenshot_done.WaitFor(time); }

  bool WantsFrames() const;
  /// Scales a part of an XFB to this size. The image is written after the frame's end.
  void Capture(const AbstractTexture* source, const Common::Rectangle<int>& source_rect, u32 width,
               u32 height, const FrameDumpState& state);
  /// Waits for the images that are on their way, and gives the worker and the textures back.
  void StopDumping();

private:
  bool PrepareCaptureTextures(u32 width, u32 height);
  std::optional<std::string> TakeScreenshotRequest();
  void FlushPendingFrame();
  void WaitForWorker();

  // On the worker.
  void WorkerLoop();
  bool BeginImageSequence();
  std::string GetImageFileName() const;
  static bool WriteFramePNG(const FrameDumpImage& frame, const std::string& file_name);

  /// Any thread. Does nothing for a frame of which no screenshot was asked for.
  void FinishScreenshot(const FrameDumpImage& frame);

  std::thread m_worker;
  std::atomic<bool> m_worker_running = false;
  Common::AutoResetEvent m_frame_ready;
  Common::AutoResetEvent m_frame_done;

  FrameDumpImage m_captured;  // without its texels, which are still on their way
  FrameDumpImage m_frame;     // the worker's from `m_frame_ready` to `m_frame_done`
  std::unique_ptr<AbstractTexture> m_render_texture;
  std::unique_ptr<AbstractFramebuffer> m_render_framebuffer;
  std::unique_ptr<AbstractStagingTexture> m_fill_readback;
  std::unique_ptr<AbstractStagingTexture> m_saving_readback;
  bool m_capture_pending = false;  // `m_fill_readback` holds a frame
  bool m_worker_busy = false;      // `m_saving_readback` is mapped for the worker
  int m_image_index = 0;           // the worker's

  Common::AutoResetEvent m_screenshot_done;
  mutable std::mutex m_screenshot_lock;  // guards the next two, and is held to set the event
  std::optional<std::string> m_screenshot_path;  // of the next frame
  int m_unfinished_screenshots = 0;

  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<FrameDumper> g_frame_dumper;
