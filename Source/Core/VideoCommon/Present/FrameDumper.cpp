/*
 * Scales frames to the size of the dump, reads them back from the GPU and lets a worker encode
 * them. `Capture` draws and starts the copy; at the frame's end `FlushPendingFrame` waits for the
 * worker's last image, swaps the two staging textures, maps the filled one and wakes the worker.
 * The two events hand `m_frame` and the mapped memory back and forth, so neither thread may touch
 * them out of turn. A screenshot request travels with the frame that took it, and a counter tells
 * when the last one is done.
 */
#include "VideoCommon/Present/FrameDumper.h"

#include <utility>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/PNG.h"
#include "Common/Log.h"
#include "Common/Threads/Thread.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Core/System.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/VideoEvents.h"

// The hook is the last member, so it is made after everything that its callback uses and destroyed
// before it.
FrameDumper::FrameDumper()
    : m_frame_end_hook(Core::System::GetInstance().GetVideoEvents().frame_end.AddHook(
          [this] { FlushPendingFrame(); }))
{
}

// A thread that is still joinable when it is destroyed would end the program.
FrameDumper::~FrameDumper()
{
  StopDumping();
}

void FrameDumper::RequestScreenshot(std::string path)
{
  const std::lock_guard lock(m_screenshot_lock);
  // A wait of no length takes back a signal that was left over, which would otherwise end the next
  // wait at once.
  m_screenshot_done.WaitFor({});  // of an earlier one, for which nobody has waited
  // A request that replaces an open one shares its count: two before one capture count as one,
  // since only one frame will finish them.
  if (!m_screenshot_path)
    ++m_unfinished_screenshots;
  m_screenshot_path = std::move(path);
}

std::optional<std::string> FrameDumper::TakeScreenshotRequest()
{
  const std::lock_guard lock(m_screenshot_lock);
  return std::exchange(m_screenshot_path, {});
}

void FrameDumper::FinishScreenshot(const FrameDumpImage& frame)
{
  const std::lock_guard lock(m_screenshot_lock);
  // With A being written and B just requested the count is 2. A's end makes it 1 and stays silent;
  // B's makes it 0 and wakes the waiting thread.
  if (frame.screenshot_path && --m_unfinished_screenshots == 0)
    m_screenshot_done.Set();
}

bool FrameDumper::WantsFrames() const
{
  const std::lock_guard lock(m_screenshot_lock);
  return m_screenshot_path || MainSettings::DumpFrames.Get();
}

void FrameDumper::Capture(const AbstractTexture* source, const Common::Rectangle<int>& source_rect,
                          u32 width, u32 height, const FrameDumpState& state)
{
  // A failure leaves a screenshot request open, so a later capture can still serve it.
  if (!PrepareCaptureTextures(width, height))
  {
    LogError(LogType::Video, "Failed to create the textures to dump a frame of {}x{}.", width,
             height);
    return;
  }
  // `ScaleTexture` takes its source to lie as the EFB does, but an XFB's first row is its top one
  // on every API.
  Common::Rectangle<int> rect = source_rect;
  if (g_backend_info.uses_lower_left_origin)
  {
    // In a texture 528 high, rows 0 to 480 become rows 48 to 528.
    rect.top = int(source->GetHeight()) - source_rect.bottom;
    rect.bottom = int(source->GetHeight()) - source_rect.top;
  }
  g_gfx->ScaleTexture(m_render_framebuffer.get(), m_render_texture->GetRect(), source, rect);
  m_fill_readback->CopyFromTexture(m_render_texture.get());
  // The request is taken only now that the frame is sure to be handed on.
  m_captured = {.state = state,
                .in_sequence = MainSettings::DumpFrames.Get(),
                .screenshot_path = TakeScreenshotRequest()};
  m_capture_pending = true;
}

bool FrameDumper::PrepareCaptureTextures(u32 width, u32 height)
{
  const TextureConfig target{
      .width = width, .height = height, .flags = AbstractTextureFlag_RenderTarget};
  // The framebuffer is made only when its texture exists, so testing it covers both.
  if (!m_render_framebuffer || m_render_texture->GetConfig() != target)
  {
    m_render_framebuffer.reset();
    m_render_texture = g_gfx->CreateTexture(target, "Frame dump render texture");
    if (m_render_texture)
      m_render_framebuffer = g_gfx->CreateFramebuffer(m_render_texture.get(), nullptr);
  }

  const TextureConfig readback{.width = width, .height = height};
  // The swap at the frame's end can bring up a texture of an older size, or none, so this one is
  // checked apart from the render texture.
  if (!m_fill_readback || m_fill_readback->GetConfig() != readback)
    m_fill_readback = g_gfx->CreateStagingTexture(StagingTextureType::Readback, readback);
  return m_render_framebuffer && m_fill_readback;
}

void FrameDumper::FlushPendingFrame()
{
  if (!std::exchange(m_capture_pending, false))
    return;

  // The worker may still be reading `m_frame` and the mapped texture, and both are replaced below.
  WaitForWorker();
  std::swap(m_fill_readback, m_saving_readback);
  m_saving_readback->Flush();
  m_frame = std::move(m_captured);
  if (!m_saving_readback->Map())
  {
    LogError(LogType::Video, "Failed to map texture for dumping.");
    // Whoever waits for the screenshot must be released on failure too. The worker is not marked
    // busy, so the next flush will not wait for it.
    FinishScreenshot(m_frame);
    return;
  }

  const TextureConfig& config = m_saving_readback->GetConfig();
  m_frame.texels = m_saving_readback->GetMappedPointer();
  m_frame.width = int(config.width);
  m_frame.height = int(config.height);
  m_frame.stride = int(m_saving_readback->GetMappedStride());
  // The worker starts with the first frame. The flag is raised before the thread exists, since its
  // loop ends when it wakes and finds the flag down.
  if (!m_worker_running.exchange(true))
    m_worker = std::thread(&FrameDumper::WorkerLoop, this);
  m_frame_ready.Set();
  m_worker_busy = true;
}

void FrameDumper::WaitForWorker()
{
  // One wait answers one handover; a second would block, as the event resets itself.
  if (!std::exchange(m_worker_busy, false))
    return;
  m_frame_done.Wait();
  m_saving_readback->Unmap();
}

void FrameDumper::StopDumping()
{
  // A frame that was captured but not yet handed over is still written, and this may even start
  // the worker.
  FlushPendingFrame();
  if (!m_worker_running)
    return;

  WaitForWorker();
  // The flag must fall before the signal: the worker wakes, sees it and leaves without encoding
  // `m_frame` again.
  m_worker_running = false;
  m_frame_ready.Set();
  m_worker.join();

  m_render_framebuffer.reset();
  m_render_texture.reset();
  m_fill_readback.reset();
  m_saving_readback.reset();
}

void FrameDumper::WorkerLoop()
{
  Common::StartThreadBody("FrameDumping");
  if (!GraphicsSettings::DumpFramesAsImages.Get())
  {
    LogWarning(LogType::Video,
               "FrameDump: Pelorin was not compiled with FFmpeg, using fallback "
               "option. Frames will be saved as PNG images instead.");
  }

  bool has_begun_sequence = false, is_refused = false;
  for (m_frame_ready.Wait(); m_worker_running; m_frame_ready.Wait())
  {
    if (const auto& path = m_frame.screenshot_path; path && WriteFramePNG(m_frame, *path))
      OnScreenMessages::AddMessage("Screenshot saved to " + *path, 2000, OnScreenMessages::YELLOW);
    // This follows a failed write too, and comes before the question about overwriting, which may
    // hold the worker up.
    FinishScreenshot(m_frame);

    if (m_frame.in_sequence && !has_begun_sequence)
    {
      // The question is asked once per sequence. An accepted sequence stays begun until the worker
      // ends, so frames after a pause go on with the numbering.
      has_begun_sequence = true;
      is_refused = !BeginImageSequence();
      if (is_refused)
        Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::DumpFrames, false);
    }
    if (m_frame.in_sequence && !is_refused)
    {
      WriteFramePNG(m_frame, GetImageFileName());
      ++m_image_index;
    }
    // A refusal holds for the frames that were captured before it, not for the next sequence.
    if (!m_frame.in_sequence && is_refused)
      has_begun_sequence = is_refused = false;
    m_frame_done.Set();
  }
}

bool FrameDumper::BeginImageSequence()
{
  // The index must be set first, because the name of the file to look for is made from it.
  m_image_index = 1;
  const std::string first_image = GetImageFileName();
  if (MainSettings::DumpFramesSilent.Get() || !FileUtil::Exists(first_image))
    return true;
  return Common::ShowFormattedAlert(
      true, Common::AlertStyle::Question, LogType::Video, __FILE__, __LINE__,
      "Frame dump image(s) '{0}' already exists. Overwrite?", fmt::make_format_args(first_image));
}

std::string FrameDumper::GetImageFileName() const
{
  return fmt::format("{}framedump_{}.png",
                     FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FrameDumps), m_image_index);
}

bool FrameDumper::WriteFramePNG(const FrameDumpImage& frame, const std::string& file_name)
{
  return Common::SaveRGBA8AsRGBPNG(file_name, frame.texels, frame.width, frame.height, frame.stride,
                                   GraphicsSettings::PNGCompressionLevel.Get());
}
