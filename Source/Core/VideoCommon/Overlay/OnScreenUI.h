#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "Common/Types.h"

class AbstractPipeline;
class AbstractTexture;
class NativeVertexFormat;
struct ImDrawList;
struct ImGuiContext;
struct ImPlotContext;
struct ImTextureData;

/// All that is shown over the emulated picture. It owns the imgui context and keeps a frame of it
/// open from one present to the next, so any code on the video thread may add windows.
class OnScreenUI
{
public:
  /// While it lives the overlay's contexts are current on this thread, for whoever adds a window or
  /// hands over the mouse and keys. Then the program has its own back.
  class ContextScope
  {
  public:
    explicit ContextScope(const OnScreenUI& ui);
    ~ContextScope();
    ContextScope(const ContextScope&) = delete;
    ContextScope& operator=(const ContextScope&) = delete;

  private:
    ImGuiContext* const m_earlier_imgui;
    ImPlotContext* const m_earlier_implot;
  };

  OnScreenUI();
  ~OnScreenUI();

  bool Initialize(u32 width, u32 height, float scale);
  void ApplyScale(float scale);
  /// For the presenter's surface format and the active stereo mode.
  bool BuildImGuiPipeline();

  void StartFrame(u32 width, u32 height);
  /// Adds the overlay's own windows, ends the frame and readies its textures.
  void PrepareDrawData();
  /// Into the bound backbuffer.
  void RenderDrawData();

private:
  bool CreateContexts();
  void StartFrameLocked(u32 width, u32 height);
  void DrawDebugOverlays();

  // OnScreenUI_Rendering.cpp
  bool CreateVertexFormat();
  void UpdateImguiTexture(ImTextureData* tex);
  static void RenderDrawList(const ImDrawList& list);

  std::unique_ptr<NativeVertexFormat> m_vertex_format;
  std::vector<std::unique_ptr<AbstractTexture>> m_textures;  // those that imgui has asked for
  std::unique_ptr<AbstractPipeline> m_pipeline;

  /// Guards the contexts. The locks of the messages and of the netplay windows are taken inside it.
  std::mutex m_ui_lock;
  ImGuiContext* m_imgui_context = nullptr;
  ImPlotContext* m_implot_context = nullptr;
  bool m_frame_open = false;

  u64 m_last_frame_time = 0;  // microseconds
  u32 m_width = 1;
  u32 m_height = 1;
  float m_scale = 1.0f;
};
