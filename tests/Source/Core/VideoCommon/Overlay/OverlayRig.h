#pragma once

#include <optional>
#include <string>

#include <gmock/gmock.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "VideoCommon/Overlay/OnScreenUI.h"
#include "VideoCommon/Present/Presenter.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

/// A new window takes a frame or two to find its size, and a setting takes one to become active.
constexpr int FRAMES_TO_SETTLE = 4;

/// What a test calls of imgui goes to the overlay.
class OverlayVideo : public TestVideo
{
public:
  template <typename Backend>
  bool Start(Backend& backend)
  {
    return EnterOverlay(TestVideo::Start(backend));
  }
  bool StartInWindow(const Renderer& renderer, int width, int height)
  {
    return EnterOverlay(TestVideo::StartInWindow(renderer, width, height));
  }

private:
  bool EnterOverlay(bool started)
  {
    m_scope.reset();
    if (started && g_presenter->GetOverlay())
      m_scope.emplace(*g_presenter->GetOverlay());
    return started;
  }

  std::optional<OnScreenUI::ContextScope> m_scope;
};

/// Null unless it was drawn in the last frame.
inline ImGuiWindow* FindShownWindow(const std::string& name)
{
  ImGuiWindow* const window = ImGui::FindWindowByName(name.c_str());
  return window && window->WasActive && !window->Hidden ? window : nullptr;
}

/// The recording backend with a window, and a reader for what the overlay writes there.
class RecordedOverlay : public testing::Test
{
protected:
  RecordedOverlay() { backend.surface = {800, 600, 1.0f, AbstractTextureFormat::RGBA8}; }

  static void Settle()
  {
    for (int frame = 0; frame < FRAMES_TO_SETTLE; ++frame)
      g_presenter->Present();
  }

  /// Of the next frame.
  static std::string ReadText()
  {
    ImGui::SetClipboardText("");
    ImGui::LogToClipboard(0);
    g_presenter->Present();
    return ImGui::GetClipboardText();
  }

  static void Press(const char* window, const char* item)
  {
    ImGui::ActivateItemByID(ImGui::FindWindowByName(window)->GetID(item));
    Settle();
  }

  RecordingBackend backend;
  OverlayVideo video;
};
