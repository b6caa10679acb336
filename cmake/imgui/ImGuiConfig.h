#pragma once

// What Dear ImGui asks us for. Every file that draws reads this, so it includes nothing.

namespace Common
{
bool AlertAssertionFailure(const char* condition, const char* file, int line, const char* function);
void BreakIntoDebugger();
}  // namespace Common

#define IM_ASSERT(condition)                                                                \
  ((condition) || ::Common::AlertAssertionFailure(#condition, __FILE__, __LINE__, __func__) \
       ? void()                                                                             \
       : ::Common::BreakIntoDebugger())

// Each thread has a current context of its own. The overlay sets its own on the video thread, while
// another thread may draw a window of the program's.
struct ImGuiContext;
struct ImPlotContext;
inline thread_local ImGuiContext* g_current_imgui_context = nullptr;
inline thread_local ImPlotContext* g_current_implot_context = nullptr;
#define GImGui g_current_imgui_context
#define GImPlot g_current_implot_context
