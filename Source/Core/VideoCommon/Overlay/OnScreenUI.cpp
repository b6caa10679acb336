/*
 * Holds the imgui and implot contexts of the on-screen UI and runs their frames. `Initialize`
 * creates the contexts, style, font and pipeline and opens the first frame. That frame stays open
 * for drawing until `PrepareDrawData` adds the overlays and closes it; `StartFrame` must then open
 * the next. The contexts are made current only for the length of a `ContextScope`, and `m_ui_lock`
 * is held while frames are opened, closed or torn down.
 */
#include "VideoCommon/Overlay/OnScreenUI.h"

#include <imgui.h>
#include <implot.h>

#include "Common/Alert.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Profiler.h"
#include "Common/Time.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Core/System.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Overlay/MovieWindow.h"
#include "VideoCommon/Overlay/NetplayChatWindow.h"
#include "VideoCommon/Overlay/NetplayGolfWindow.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The user's before the system's. With neither, imgui takes its own.
void LoadFont()
{
  for (const std::string& folder : {FileUtil::LookUpUserPath(FileUtil::UserPathIndex::OnScreenFont),
                                    FileUtil::GetSysFolder() + "Resources/"})
  {
    const std::string path = folder + "OSD_Font.ttf";
    if (!FileUtil::Exists(path))
      continue;
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    // Drops whatever the atlas holds, so that the font loaded next is the first and thus the
    // default.
    fonts.Clear();
    fonts.AddFontFromFileTTF(path.c_str());
    return;
  }
}
}  // namespace

// Remembers whatever was current, so scopes may be nested, as when `Initialize` calls
// `ApplyScale`: the inner one hands back the contexts of the outer one.
OnScreenUI::ContextScope::ContextScope(const OnScreenUI& ui)
    : m_earlier_imgui(ImGui::GetCurrentContext()), m_earlier_implot(ImPlot::GetCurrentContext())
{
  ImGui::SetCurrentContext(ui.m_imgui_context);
  ImPlot::SetCurrentContext(ui.m_implot_context);
}

OnScreenUI::ContextScope::~ContextScope()
{
  ImGui::SetCurrentContext(m_earlier_imgui);
  ImPlot::SetCurrentContext(m_earlier_implot);
}

OnScreenUI::OnScreenUI() = default;

OnScreenUI::~OnScreenUI()
{
  const std::lock_guard lock(m_ui_lock);
  if (m_frame_open)
  {
    // This scope ends with the block, before the contexts are destroyed, so it can't make a
    // destroyed one current again.
    const ContextScope scope(*this);
    ImGui::EndFrame();
  }
  if (m_implot_context)
    ImPlot::DestroyContext(m_implot_context);
  if (m_imgui_context)
    ImGui::DestroyContext(m_imgui_context);
  m_textures.clear();
}

bool OnScreenUI::Initialize(u32 width, u32 height, float scale)
{
  const std::lock_guard lock(m_ui_lock);
  const ContextScope scope(*this);  // without a context yet, so that the new ones become current
  if (!CreateContexts())
    return false;

  ImGuiIO& io = ImGui::GetIO();
  // Without a file, imgui saves no window positions, so those set for the first use apply anew in
  // each run.
  io.IniFilename = nullptr;
  ApplyScale(scale);
  if (!CreateVertexFormat())
    return false;

  m_textures.clear();
  LoadFont();
  // The first flag lets one mesh exceed the reach of 16-bit indices. With the second, imgui hands
  // over its textures as requests, which `PrepareDrawData` fulfils. Both have to be set before the
  // first frame.
  io.BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset | ImGuiBackendFlags_RendererHasTextures;
  if (!BuildImGuiPipeline())
    return false;

  // Without this, the first time step would not be measured from now.
  m_last_frame_time = Common::NowMicroseconds();
  StartFrameLocked(width, height);
  return true;
}

bool OnScreenUI::CreateContexts()
{
  if (!IMGUI_CHECKVERSION())
    Common::ShowWarning(LogType::Video, "ImGui version check failed");
  else if (!(m_imgui_context = ImGui::CreateContext()))
    Common::ShowWarning(LogType::Video, "Creating ImGui context failed");
  else if (!(m_implot_context = ImPlot::CreateContext()))
    Common::ShowWarning(LogType::Video, "Creating ImPlot context failed");
  // implot comes last in the chain, so its context exists only if every step before it went well.
  // After a failure, the destructor frees what was made.
  return m_implot_context != nullptr;
}

void OnScreenUI::ApplyScale(float scale)
{
  const ContextScope scope(*this);
  ImGui::GetIO().DisplayFramebufferScale = {scale, scale};

  // From the defaults, since scaling multiplies what is there.
  ImGuiStyle& style = ImGui::GetStyle();
  style = {};
  // `ScaleAllSizes` leaves the font alone, so the font gets its own factor. With a scale of 2, the
  // rounding of 7 becomes 14. The reset above also clears `FontSizeBase`, which `PrepareDrawData`
  // sets again.
  style.FontScaleMain = scale;
  style.WindowRounding = 7.0f;
  style.ScaleAllSizes(scale);
  m_scale = scale;
}

void OnScreenUI::StartFrame(u32 width, u32 height)
{
  const std::lock_guard lock(m_ui_lock);
  const ContextScope scope(*this);
  StartFrameLocked(width, height);
}

// For callers that already hold the lock and have the contexts current, as `Initialize` does when
// it opens the first frame.
void OnScreenUI::StartFrameLocked(u32 width, u32 height)
{
  m_width = width;
  m_height = height;

  const u64 now = Common::NowMicroseconds();
  ImGuiIO& io = ImGui::GetIO();
  io.DisplaySize = {float(width), float(height)};
  // Microseconds to seconds: 16,667 gives about 0.0167.
  io.DeltaTime = float(now - m_last_frame_time) / 1e6f;
  m_last_frame_time = now;

  ImGui::NewFrame();
  m_frame_open = true;
}

// Needs an open frame, and leaves none open. All overlays have to be drawn before `Render`, which
// ends the frame and builds the draw data.
void OnScreenUI::PrepareDrawData()
{
  const std::lock_guard lock(m_ui_lock);
  const ContextScope scope(*this);
  Core::System::GetInstance().GetPerformanceMetrics().DrawOverlay(m_scale);
  DrawDebugOverlays();
  OnScreenMessages::DrawMessages();
  ImGui::Render();
  m_frame_open = false;

  // Between frames: inside one, imgui writes the size of its current font back over it.
  ImGui::GetStyle().FontSizeBase = float(MainSettings::OSDFontSize.Get());

  // The frame may have asked for new glyphs, so the textures are brought up to date before the
  // draw data is used.
  for (ImTextureData* const texture : *ImGui::GetDrawData()->Textures)
    UpdateImguiTexture(texture);
}

void OnScreenUI::DrawDebugOverlays()
{
  const VideoSettings& settings = g_active_video_settings;
  if (MainSettings::ShowMovieWindow.Get())
    DrawMovieWindow(Core::System::GetInstance().GetMovie(), m_scale);
  if (settings.overlay_stats)
    g_video_statistics.DrawCountersWindow();
  // The setting alone isn't enough: the window exists only during an online game. The same goes
  // for golf mode below.
  if (GraphicsSettings::ShowNetPlayMessages.Get() && g_netplay_chat_window)
    g_netplay_chat_window->Draw();
  if (MainSettings::GolfModeOverlay.Get() && g_netplay_golf_window)
    g_netplay_golf_window->Draw();
  if (settings.overlay_proj_stats)
    g_video_statistics.DrawProjectionWindow();
  if (settings.overlay_scissor_stats)
    g_video_statistics.DrawScissorWindow();

  // Drawn outside any `Begin`, so imgui puts it into its default debug window. Unformatted, since
  // a percent sign in the text must not be read as a format.
  if (const std::string profile = Common::Profiler::FormatAllStats(); !profile.empty())
    ImGui::TextUnformatted(profile.c_str());
}
