/*
 * A popup keyboard that edits its own copy of a text. Open fills the copy and asks imgui for the
 * popup; Draw has to run each frame under the same imgui id, as popups are found by it. The
 * caller's text is written when Done is pressed, so leaving with the back button keeps the old
 * one. The state is shared by all callers, which is why only one keyboard can be open.
 */
#include "launcher/window/widgets/OnScreenKeyboard.h"

#include <cctype>
#include <utility>

#include <imgui.h>

#include "Common/Types.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher::OnScreenKeyboard
{
namespace
{
constexpr std::string_view ROWS[] = {"1234567890", "qwertyuiop", "asdfghjkl-", "zxcvbnm._/"};
constexpr float KEY = 50;
constexpr float GAP = 6;

std::string s_text;
bool s_capitals = false;
bool s_opened = false;  // a moment ago

// A key of several units also covers the gaps between them: 3 keys are 3 * 50 + 2 * 6 = 162 wide.
// The bottom row of 2, 3, 2 and 3 keys thus ends flush with ten letters.
bool Key(const char* label, int keys = 1)
{
  const bool pressed =
      ImGui::Button(label, {Px(KEY) * float(keys) + Px(GAP) * float(keys - 1), Px(KEY)});
  Widgets::DrawFocus();
  return pressed;
}

/// Without half a character at its end.
void RemoveLastCharacter(std::string* text)
{
  // In UTF-8 the bytes after a character's first look like 10xxxxxx. For C3 A9 this drops A9, and
  // the step below drops C3.
  while (!text->empty() && (u8(text->back()) & 0xC0) == 0x80)
    text->pop_back();
  if (!text->empty())
    text->pop_back();
}

void DrawLetters(std::size_t longest)
{
  for (const std::string_view row : ROWS)
  {
    for (const char letter : row)
    {
      const char typed = s_capitals ? char(std::toupper(letter)) : letter;
      if (letter != row[0])
        ImGui::SameLine();
      // `longest` counts bytes, not characters.
      if (Key(std::string(1, typed).c_str()) && s_text.size() < longest)
        s_text += typed;
      // The focus starts on a key in the middle, once for each opening.
      if (letter == 'g' && std::exchange(s_opened, false))
        Widgets::FocusLast();
    }
  }
}
}  // namespace

void Open(std::string_view text)
{
  s_text = text;
  s_capitals = false;
  s_opened = true;
  ImGui::OpenPopup("keyboard");
}

bool Draw(std::string_view title, std::string* text, std::size_t longest)
{
  const float width = 10 * Px(KEY) + 9 * Px(GAP) + 2 * Px(24);
  if (!Widgets::BeginDialog("keyboard", {width, 0}))
    return false;
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {Px(GAP), Px(GAP)});
  ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, {0, 0});
  Widgets::Text(title, Color::MUTED, TextSize::SMALL);
  Widgets::Text(s_text + "_", Color::TEXT, TextSize::LARGE);
  Widgets::Gap(12);
  DrawLetters(longest);
  if (Key(s_capitals ? "abc" : "ABC", 2))
    s_capitals = !s_capitals;
  ImGui::SameLine();
  if (Key("Space", 3) && s_text.size() < longest)
    s_text += ' ';
  ImGui::SameLine();
  if (Key("Delete", 2))
    RemoveLastCharacter(&s_text);
  ImGui::SameLine();
  ImGui::PushStyleColor(ImGuiCol_Button, Color::ACCENT);
  ImGui::PushStyleColor(ImGuiCol_ButtonHovered, Color::ACCENT_BRIGHT);
  ImGui::PushStyleColor(ImGuiCol_Text, Color::ON_ACCENT);
  const bool done = Key("Done", 3);
  ImGui::PopStyleColor(3);
  if (done)
    *text = s_text;
  if (done || Widgets::IsBackPressed())
    ImGui::CloseCurrentPopup();
  ImGui::PopStyleVar(2);
  Widgets::EndDialog();
  return done;
}
}  // namespace Launcher::OnScreenKeyboard
