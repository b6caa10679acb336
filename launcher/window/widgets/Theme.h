#pragma once

#include <cmath>

#include <imgui.h>

namespace Launcher
{
/// The colours of the window. There is one accent, the orange of the logo.
namespace Color
{
constexpr ImU32 ACCENT = IM_COL32(255, 146, 43, 255);
constexpr ImU32 ACCENT_BRIGHT = IM_COL32(255, 170, 84, 255);
constexpr ImU32 ON_ACCENT = IM_COL32(28, 14, 2, 255);
constexpr ImU32 TEXT = IM_COL32(238, 240, 246, 255);
constexpr ImU32 MUTED = IM_COL32(164, 170, 189, 255);
constexpr ImU32 FAINT = IM_COL32(108, 114, 134, 255);
constexpr ImU32 ERROR_TEXT = IM_COL32(255, 158, 138, 255);
constexpr ImU32 PANEL = IM_COL32(12, 14, 22, 236);
constexpr ImU32 LIST = IM_COL32(22, 25, 37, 255);  // of popups
constexpr ImU32 ROW = IM_COL32(255, 255, 255, 10);
constexpr ImU32 ROW_HOVERED = IM_COL32(255, 255, 255, 22);
constexpr ImU32 LINE = IM_COL32(255, 255, 255, 26);
}  // namespace Color

/// The type scale, in units of `Px`.
namespace TextSize
{
constexpr float SMALL = 16.5f;
constexpr float BODY = 20;
constexpr float LARGE = 25;
constexpr float TITLE = 34;
}  // namespace TextSize

/// A length of the design in pixels. The design is drawn for a window of 1100 by 700.
inline float Px(float length)
{
  return std::round(length * ImGui::GetStyle().FontScaleDpi);
}

/// Loads the fonts of a fresh context, from `assets` or the system.
void LoadFonts(const char* assets);
ImFont* GetBoldFont();

/// Sets colours and sizes. `zoom` is what a length of 1 comes to.
void SetTheme(float zoom);
}  // namespace Launcher
