/*
 * Draws a small progress window into the open frame of the on-screen UI and presents that frame at
 * once.
 */
#include "VideoCommon/Overlay/CompileProgress.h"

#include <algorithm>

#include <imgui.h>

#include "Common/Alert.h"
#include "VideoCommon/Overlay/OnScreenUI.h"
#include "VideoCommon/Overlay/WindowFlags.h"
#include "VideoCommon/Present/Presenter.h"

namespace
{
void DrawWindow(std::size_t completed, std::size_t total)
{
  const ImGuiIO& io = ImGui::GetIO();
  const float scale = io.DisplayFramebufferScale.x;
  ImGui::SetNextWindowSize({400 * scale, 50 * scale}, ImGuiCond_Always);
  // The pivot of one half puts the centre of the window, not its corner, at the centre of the
  // display.
  ImGui::SetNextWindowPos({io.DisplaySize.x / 2, io.DisplaySize.y / 2}, ImGuiCond_Always,
                          {0.5f, 0.5f});
  if (ImGui::Begin(Common::TranslateString("Compiling Shaders").c_str(), nullptr,
                   NOTICE_WINDOW_FLAGS))
  {
    ImGui::Text("Compiling shaders: %zu/%zu", completed, total);
    // 3 of 12 fills a quarter of the bar. The lower bound of 1 avoids a division by zero when
    // there is nothing to compile.
    ImGui::ProgressBar(float(completed) / float(std::max<std::size_t>(total, 1)), {-1, 0}, "");
  }
  ImGui::End();
}
}  // namespace

void DrawCompileProgress(std::size_t completed, std::size_t total)
{
  const OnScreenUI* const overlay = g_presenter->GetOverlay();
  if (!overlay)
    return;

  {
    // The block ends before `Present`, so the caller's imgui context is current again by then.
    const OnScreenUI::ContextScope scope(*overlay);
    DrawWindow(completed, total);
  }
  g_presenter->Present();
}
