#pragma once

#include <string>

#include <gmock/gmock.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "VideoCommon/Present/Presenter.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

/// A new window takes a frame or two to find its size, and a setting takes one to become active.
constexpr int FRAMES_TO_SETTLE = 4;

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
  TestVideo video;
};
