/*
 * Draws the two screens that replace the sections: one while a session starts, one after it has
 * failed. Both take their layout from the current size of the viewport in every frame, so they
 * follow a resized window. Neither keeps state of its own; the caller passes the text, and the
 * failure screen returns whether its button was pressed.
 */
#include "launcher/window/SessionScreens.h"

#include <algorithm>
#include <cmath>

#include <imgui.h>

#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
void DrawLoadingScreen(const Window& window, const std::string& text, bool with_gamepad)
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  const ImVec2 middle{size.x / 2, size.y / 2};
  Widgets::BeginScreen();
  ImDrawList* const list = ImGui::GetWindowDrawList();
  // Drawn first, so that it dims the background but not the logo and text, which the list paints
  // over it.
  list->AddRectFilled({0, 0}, size, IM_COL32(8, 9, 15, 120));
  if (SDL_Texture* const logo = window.GetLogo())
  {
    const float width = Px(300);
    const float height = window.GetLogoHeight(width);
    // The lower edge stays 30 units above the middle, whatever the height of the logo.
    list->AddImage(ImTextureID(std::intptr_t(logo)),
                   {middle.x - width / 2, middle.y - height - Px(30)},
                   {middle.x + width / 2, middle.y - Px(30)});
  }

  const auto draw_centered = [&](const char* line, float y, ImU32 color, float size, ImFont* font)
  {
    // Measured with the font and size that it is drawn in, else it would sit off center. Callers
    // pass unscaled values, which are scaled here.
    const float width = font->CalcTextSizeA(Px(size), FLT_MAX, 0, line).x;
    list->AddText(font, Px(size), {std::floor(middle.x - width / 2), middle.y + Px(y)}, color,
                  line);
  };
  draw_centered(text.c_str(), 6, Color::TEXT, TextSize::LARGE, GetBoldFont());
  draw_centered(with_gamepad ? "B closes the launcher" : "Esc closes the launcher", 70,
                Color::MUTED, TextSize::SMALL, ImGui::GetFont());

  // A light that runs along a line.
  const float half = Px(110);
  const float y = middle.y + Px(52);
  list->AddRectFilled({middle.x - half, y}, {middle.x + half, y + Px(3)}, Color::LINE, Px(2));
  // Goes from 0 to 1 in 1.25 seconds, then starts again.
  const float part = float(std::fmod(ImGui::GetTime() * 0.8, 1.0));
  // The tail runs 0.4 behind the head, and both are held within the line. At 0.2 the light covers
  // 0 to 0.28 of it, at 0.5 it covers 0.3 to 0.7, and at 0.9 it covers 0.86 to 1, so it grows in
  // on the left and shrinks away on the right.
  const float from = middle.x - half + 2 * half * std::max(part * 1.4f - 0.4f, 0.0f);
  const float to = middle.x - half + 2 * half * std::min(part * 1.4f, 1.0f);
  list->AddRectFilled({from, y}, {to, y + Px(3)}, Color::ACCENT, Px(2));
  ImGui::End();
}

bool DrawSessionFailure(const std::string& text)
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  // A small window still keeps a margin of 24 units on each side.
  const ImVec2 panel{std::min(size.x - Px(48), Px(720)), std::min(size.y - Px(48), Px(460))};
  const ImVec2 start{(size.x - panel.x) / 2, (size.y - panel.y) / 2};
  const float padding = Px(28);
  Widgets::BeginScreen();
  Widgets::DrawPanel(start, {start.x + panel.x, start.y + panel.y});
  ImGui::SetCursorPos({start.x + padding, start.y + padding});
  // Only the text scrolls; the 60 units left below it hold the button.
  ImGui::BeginChild("failure", {panel.x - 2 * padding, panel.y - 2 * padding - Px(60)},
                    ImGuiChildFlags_NavFlattened);
  Widgets::Text("Session failed", Color::TEXT, TextSize::TITLE, GetBoldFont());
  Widgets::Gap(8);
  Widgets::Text(text, Color::TEXT, TextSize::SMALL);
  // There is nothing in it that could take the focus.
  const float line = Px(TextSize::SMALL);
  // Must stay before EndChild, since the scroll calls act on the current imgui window.
  if (Widgets::IsPressed({ImGuiKey_DownArrow, ImGuiKey_GamepadDpadDown}, true))
    ImGui::SetScrollY(ImGui::GetScrollY() + line);
  if (Widgets::IsPressed({ImGuiKey_UpArrow, ImGuiKey_GamepadDpadUp}, true))
    ImGui::SetScrollY(ImGui::GetScrollY() - line);
  ImGui::EndChild();
  ImGui::SetCursorPos({start.x + padding, start.y + panel.y - padding - ImGui::GetFrameHeight()});
  const bool seen = Widgets::Button("Close");
  ImGui::End();
  return seen;
}
}  // namespace Launcher
