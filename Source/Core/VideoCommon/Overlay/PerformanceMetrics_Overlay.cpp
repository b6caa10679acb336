// The windows in the top right corner.

#include <algorithm>
#include <array>
#include <cmath>

#include <imgui.h>
#include <implot.h>

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"
#include "VideoCommon/Overlay/WindowFlags.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The frame times of rates that a player knows, in milliseconds.
constexpr std::array GRAPH_TICKS{
    0.0,          1000.0 / 360, 1000.0 / 240, 1000.0 / 180, 1000.0 / 120, 1000.0 / 90,
    1000 / 59.94, 1000.0 / 40,  1000 / 29.97, 1000.0 / 24,  1000.0 / 20,  1000.0 / 15,
    1000.0 / 10,  1000.0 / 5,   1000.0 / 2,   1000.0,       2000.0};

double ToMilliseconds(s64 nanoseconds)
{
  return double(nanoseconds) / 1e6;
}

/// Cyan at full speed, yellow at 80 %, and on to red.
ImVec4 GetSpeedColor(double speed)
{
  if (!g_active_video_settings.show_speed_colors)
    return {0, 1, 1, 1};
  // Speed 1 gives (0, 1.25, 1), 0.8 gives (1, 1, -1) and 0.4 gives (3, 0.5, -5). Imgui saturates
  // the channels when it packs a colour, so they show as cyan, yellow and orange.
  return {float(1 - (speed - 0.8) / 0.2), float(speed / 0.8), float((speed - 0.9) / 0.1), 1};
}

void DrawIntervals(const TimingSampleTracker& tracker, const ImVec4& color)
{
  ImGui::TextColored(color, "dt:%6.2lfms", ToMilliseconds(tracker.GetAverageInterval()));
  ImGui::TextColored(color, " ±:%6.2lfms", ToMilliseconds(tracker.GetDeviation()));
}
}  // namespace

/// Places the windows: one below the other, or in a row below the graph.
class PerformanceMetrics::Layout
{
public:
  Layout(float scale, bool display_changed) : m_scale(scale), m_display_changed(display_changed) {}

  template <typename Contents>
  void AddGraph(const char* name, Contents draw_contents)
  {
    // A quarter of the display, but with a floor that keeps the graph legible. At scale 1, a
    // display of 1920x1080 gives 480x270, and one of 640x480 gives the floor of 216x160.
    ImGui::SetNextWindowSize({std::max(m_display.x / 4, 2 * m_margin + 200 * m_scale),
                              std::max(m_display.y / 4, 2 * m_margin + 144 * m_scale)},
                             m_display_changed ? ImGuiCond_Always : ImGuiCond_FirstUseEver);
    ImGui::PushFont(nullptr, 13);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 4 * m_scale});
    ImGui::PushStyleColor(ImGuiCol_ResizeGrip, 0);
    // The plot fills whatever room the window has, so there is no content size for automatic
    // resizing to go by.
    Add(name, READOUT_WINDOW_FLAGS & ~ImGuiWindowFlags_AlwaysAutoResize, draw_contents);
    ImGui::PopStyleColor();
    ImGui::PopStyleVar();
    ImGui::PopFont();
    // Set after the graph is added, so the graph still moves the cursor down and the readouts
    // start beneath it, going left.
    m_in_a_row = true;
  }

  template <typename Contents>
  void AddReadout(const char* name, Contents draw_contents)
  {
    Add(name, READOUT_WINDOW_FLAGS, draw_contents);
  }

private:
  template <typename Contents>
  void Add(const char* name, ImGuiWindowFlags flags, Contents draw_contents)
  {
    // A window that the player may move keeps its place until the display changes size, when the
    // layout starts afresh. The first draw counts as such a change, because the remembered size
    // begins at -1.
    const bool stays_put = m_movable && !m_display_changed;
    // With the pivot {1, 0} the cursor is the window's top right corner, so its width needn't be
    // known yet.
    ImGui::SetNextWindowPos(m_cursor, stays_put ? ImGuiCond_FirstUseEver : ImGuiCond_Always,
                            {1, 0});
    ImGui::SetNextWindowBgAlpha(0.7f);
    if (ImGui::Begin(name, nullptr, m_movable ? flags : flags | ImGuiWindowFlags_NoMove))
    {
      // A window whose Begin returns false takes no room. At scale 1, a window 100 wide with its
      // right edge at 1912 puts the next one's at 1804.
      if (m_in_a_row)
        m_cursor.x -= ImGui::GetWindowWidth() + m_margin;
      else
        m_cursor.y += ImGui::GetWindowHeight() + m_margin;
      // Done before the contents are drawn, so that they are laid out at the corrected place.
      KeepInsideDisplay();
      draw_contents();
    }
    // Imgui wants End even when Begin has returned false.
    ImGui::End();
  }

  void KeepInsideDisplay() const
  {
    const ImVec2 position = ImGui::GetWindowPos();
    const ImVec2 limit{m_display.x - ImGui::GetWindowWidth() - m_margin,
                       m_display.y - ImGui::GetWindowHeight() - m_margin};
    // std::clamp needs a lower bound that isn't above the upper one. A window 190 wide on a
    // display of 200 with a margin of 8 has a limit of 2, so it is left where it is.
    if (limit.x < m_margin || limit.y < m_margin)
      return;
    const ImVec2 inside{std::clamp(position.x, m_margin, limit.x),
                        std::clamp(position.y, m_margin, limit.y)};
    if (inside.x != position.x || inside.y != position.y)
      ImGui::SetWindowPos(inside);
  }

  const float m_scale;
  const bool m_display_changed;
  const bool m_movable = GraphicsSettings::MovablePerformanceMetrics.Get();
  // Members are initialized in the order of declaration: this needs m_scale, and m_cursor needs
  // m_display and m_margin, so they can't be reordered freely.
  const float m_margin = 8 * m_scale;
  const ImVec2 m_display = ImGui::GetIO().DisplaySize;
  ImVec2 m_cursor{m_display.x - m_margin, m_margin};  // the next window's top right corner
  bool m_in_a_row = false;
};

void PerformanceMetrics::DrawOverlay(float scale)
{
  Refresh();

  const ImVec2 display = ImGui::GetIO().DisplaySize;
  // The comparison must come before the new size is stored, or no change would be seen.
  Layout layout(scale, display.x != m_display_width || display.y != m_display_height);
  m_display_width = display.x;
  m_display_height = display.y;

  ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 14 * scale);
  // Goes first because it switches the layout to a row for the readouts.
  if (g_active_video_settings.show_graphs)
    layout.AddGraph("PerformanceGraphs", [&] { DrawGraph(scale); });
  DrawReadouts(layout);
  ImGui::PopStyleVar(2);
}

void PerformanceMetrics::FollowGraphRange()
{
  const TimingSampleTracker &frames = m_frame_tracker, &vblanks = m_vblank_tracker;
  // Averages of 16 ms and deviations of 1 ms for both trackers give 32 + 4 = 36 ms.
  const double target = ToMilliseconds(frames.GetAverageInterval() + vblanks.GetAverageInterval() +
                                       2 * (frames.GetDeviation() + vblanks.GetDeviation()));
  // The step depends on time rather than on the number of frames. An interval of a fortieth of the
  // window gives 1 - exp(-0.1), about 0.095, and steps that add up to a whole window leave
  // exp(-4), about 2 %, of the gap.
  const double share =
      1 - std::exp(-4 * double(frames.GetLastInterval()) / double(frames.GetSampleWindow()));
  // NaN or infinity would survive the addition for good, so such a range is replaced outright.
  if (std::isfinite(m_graph_range))
    m_graph_range += std::max(share, 0.0) * (target - m_graph_range);
  else
    m_graph_range = target;
}

void PerformanceMetrics::DrawGraph(float scale)
{
  FollowGraphRange();
  // The longer window is used, so that neither curve is cut off.
  const s64 window =
      std::max(m_frame_tracker.GetSampleWindow(), m_vblank_tracker.GetSampleWindow());

  ImPlot::PushStyleColor(ImPlotCol_PlotBg, ImVec4{0, 0, 0, 0});
  ImPlot::PushStyleColor(ImPlotCol_LegendBg, ImVec4{0, 0, 0, 0.2f});
  ImPlot::PushStyleVar(ImPlotStyleVar_FitPadding, ImVec2{0, 0});
  ImPlot::PushStyleVar(ImPlotStyleVar_LineWeight, 1.5f * scale);
  // EndPlot belongs inside the branch, for it may be called only after a successful BeginPlot. The
  // pops below are needed either way.
  if (ImPlot::BeginPlot(
          "PerformanceGraphs", {-1, -1},
          ImPlotFlags_NoTitle | ImPlotFlags_NoInputs | ImPlotFlags_NoMenus | ImPlotFlags_NoFrame))
  {
    // Now is at the right, and faster is higher.
    constexpr ImPlotAxisFlags AXIS =
        ImPlotAxisFlags_Invert | ImPlotAxisFlags_Lock | ImPlotAxisFlags_NoHighlight;
    ImPlot::SetupAxes(nullptr, nullptr, AXIS | ImPlotAxisFlags_NoDecorations,
                      AXIS | ImPlotAxisFlags_NoLabel);
    ImPlot::SetupAxisFormat(ImAxis_Y1, "%.1f");
    ImPlot::SetupAxisTicks(ImAxis_Y1, GRAPH_TICKS.data(), GRAPH_TICKS.size());
    // Set again at each draw, since the range keeps moving. The axis starts at 0, which the
    // inversion puts at the right.
    ImPlot::SetupAxesLimits(0, ToMilliseconds(window), 0, m_graph_range, ImPlotCond_Always);
    ImPlot::SetupLegend(ImPlotLocation_SouthEast);
    // Plotted first, so the frame curve lies on top.
    m_vblank_tracker.PlotSamples("V-Blank (ms)");
    m_frame_tracker.PlotSamples("Frame (ms)");
    ImPlot::EndPlot();
  }
  ImPlot::PopStyleVar(2);
  ImPlot::PopStyleColor(2);
}

void PerformanceMetrics::DrawReadouts(Layout& layout) const
{
  const VideoSettings& settings = g_active_video_settings;
  // The machine's speed colours the other readouts as well. The lambdas below borrow this and the
  // settings by reference, which is fine as the layout runs them before it returns.
  const ImVec4 color = GetSpeedColor(m_speed);

  const auto speed = [&]
  {
    ImGui::TextColored(color, "Speed:%4.0lf%%", 100 * m_speed);
    ImGui::TextColored(color, "Max:%6.0lf%%", 100 * m_max_speed);
  };
  const auto frames = [&]
  {
    if (settings.show_fps)
      ImGui::TextColored(color, "FPS:%7.2lf", m_frame_tracker.GetRate());
    if (settings.show_frame_times)
    {
      DrawIntervals(m_frame_tracker, color);
      ImGui::TextColored(color, "ofs:%5.1lfms", ToMilliseconds(m_time_offset));
    }
  };
  const auto resolution = [&]
  {
    // There may be no framebuffer manager, and then the readout is 0x0.
    const FramebufferManager* const efb = g_framebuffer_manager.get();
    ImGui::TextColored(color, "Res: %ux%u", efb ? efb->GetEFBWidth() : 0,
                       efb ? efb->GetEFBHeight() : 0);
  };
  const auto vblanks = [&]
  {
    if (settings.show_vps)
      ImGui::TextColored(color, "VPS:%7.2lf", m_vblank_tracker.GetRate());
    if (settings.show_vblank_times)
      DrawIntervals(m_vblank_tracker, color);
  };

  if (settings.show_speed)
    layout.AddReadout("SpeedStats", speed);
  // The same settings choose the lines inside, so a window opens only if it has one to show. A
  // line added to `frames` needs its setting here too.
  if (settings.show_fps || settings.show_frame_times)
    layout.AddReadout("FPSStats", frames);
  if (settings.show_internal_resolution)
    layout.AddReadout("ResolutionStats", resolution);
  if (settings.show_vps || settings.show_vblank_times)
    layout.AddReadout("VPSStats", vblanks);
}
