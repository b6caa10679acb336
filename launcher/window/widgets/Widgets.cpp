/*
 * Draws the launcher's controls on top of imgui, most of them as rows with a label, a help text
 * and a value. A control makes an invisible button for input, then paints over its area with the
 * draw list, which adds no further items. Row works out the layout that the row controls share.
 * After its button a control calls HandleFocus, which outlines the focused one and serves a
 * request left by FocusNext. Controls report a press or a change through their return value, in
 * the frame in which it happens.
 */
#include "launcher/window/widgets/Widgets.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include <imgui.h>
#include <imgui_internal.h>

#include "launcher/window/widgets/OnScreenKeyboard.h"

namespace Launcher::Widgets
{
namespace
{
constexpr float ROW_PADDING = 14;
constexpr float LEAST_ROW_HEIGHT = 50;
constexpr float CARD_HEIGHT = 100;  // of what is large
constexpr float CARD_PADDING = 24;

// Only the thread that draws uses these.
bool s_focus_next = false;  // until a control has taken the focus
// Decides whether activating a TextField opens the keyboard on screen.
bool s_gamepad_in_use = false;

/// To be called after each control.
void HandleFocus(ImU32 color = Color::ACCENT)
{
  DrawFocus(color);
  // A disabled control can't take the focus, so the request waits for the next one that can.
  if (!s_focus_next || (ImGui::GetItemFlags() & ImGuiItemFlags_Disabled) != 0)
    return;
  s_focus_next = false;
  FocusLast();
  // Brings the control to the middle of the scrolled area.
  ImGui::SetScrollHereY(0.5f);
}

// Measures at the size in pixels that Draw uses, so the two agree. A `wrap_width` of 0 means no
// wrapping.
ImVec2 Measure(std::string_view text, float size, float wrap_width = 0, ImFont* font = nullptr)
{
  if (text.empty())
    return {};
  return (font ? font : ImGui::GetFont())
      ->CalcTextSizeA(Px(size), FLT_MAX, wrap_width, text.data(), text.data() + text.size());
}

void Draw(ImVec2 at, std::string_view text, ImU32 color, float size, float wrap_width = 0,
          ImFont* font = nullptr)
{
  if (text.empty())
    return;
  ImGui::GetWindowDrawList()->AddText(font ? font : ImGui::GetFont(), Px(size), at,
                                      ImGui::GetColorU32(color), text.data(),
                                      text.data() + text.size(), wrap_width);
}

/// A line of the panel: its ground, its texts, and the place for a value at its right end.
struct Row
{
  // Works out the layout without drawing or moving the cursor. At a zoom of 1, one line of label
  // is 20 high and needs 20 + 2 * 9 = 38, so the row gets the least height of 50 and the text
  // starts 15 down. A line of help adds 17 + 2, which makes 57. `room` is in pixels and stays free
  // to the right of the row.
  Row(std::string_view label, std::string_view help, float value_width, float room = 0)
  {
    const ImVec2 start = ImGui::GetCursorScreenPos();
    const float width = ImGui::GetContentRegionAvail().x - room;
    const float padding = Px(ROW_PADDING);
    text_at = {start.x + padding, 0};
    // The value takes its own width and one more padding, which separates it from the texts.
    text_width = width - 2 * padding - (value_width > 0 ? value_width + padding : 0);
    const float label_height = Measure(label, TextSize::BODY, text_width).y;
    const float help_height =
        help.empty() ? 0 : Measure(help, TextSize::SMALL, text_width).y + Px(2);
    const float height =
        std::max(Px(LEAST_ROW_HEIGHT), label_height + help_height + 2 * Px(ROW_PADDING - 5));
    area = {start, {start.x + width, start.y + height}};
    text_at.y = start.y + std::floor((height - label_height - help_height) / 2);
    help_at = {text_at.x, text_at.y + label_height + Px(2)};
    value = {{area.Max.x - padding - value_width, area.Min.y}, {area.Max.x - padding, area.Max.y}};
  }

  void DrawGround(bool hovered) const
  {
    ImGui::GetWindowDrawList()->AddRectFilled(
        area.Min, area.Max, ImGui::GetColorU32(hovered ? Color::ROW_HOVERED : Color::ROW),
        ImGui::GetStyle().FrameRounding);
  }
  void DrawTexts(std::string_view label, std::string_view help) const
  {
    Draw(text_at, label, Color::TEXT, TextSize::BODY, text_width);
    Draw(help_at, help, Color::MUTED, TextSize::SMALL, text_width);
  }
  /// The whole row as one control.
  bool MakeButton(const char* id) const
  {
    // imgui leaves an invisible button out of keyboard and gamepad navigation unless EnableNav is
    // set.
    const bool pressed = ImGui::InvisibleButton(id, area.GetSize(), ImGuiButtonFlags_EnableNav);
    HandleFocus();
    // Whether the row is hovered is known only after the button. Texts must be drawn after this
    // call, or the ground would cover them.
    DrawGround(ImGui::IsItemHovered());
    return pressed;
  }

  ImRect area, value;
  ImVec2 text_at, help_at;
  float text_width;
};

/// How much of a line its value may take.
float GetValueRoom(std::string_view label, std::string_view help)
{
  // With 600 free and a label 100 wide, a value beside a label without help may take 600 - 100 -
  // 56 = 444. With help it gets half, 300, so that the help has space to wrap.
  const float room = ImGui::GetContentRegionAvail().x;
  const float beside_label = room - Measure(label, TextSize::BODY).x - 4 * Px(ROW_PADDING);
  return std::max(help.empty() ? beside_label : 0, room / 2);
}

/// A small angle that points down, or to the right.
void DrawArrow(ImVec2 center, ImU32 color, bool down)
{
  const float along = Px(2.5f), across = Px(5);
  const ImVec2 at[] = {{-across, -along}, {0, along}, {across, -along}};
  ImVec2 points[3];
  // Swapping x and y turns the angle that points down into one that points right.
  for (int i = 0; i < 3; ++i)
    points[i] = {center.x + (down ? at[i].x : at[i].y), center.y + (down ? at[i].y : at[i].x)};
  ImGui::GetWindowDrawList()->AddPolyline(points, 3, ImGui::GetColorU32(color), 0, Px(1.8f));
}

bool DrawOption(const std::string& option, float height, bool chosen)
{
  const bool pressed = ImGui::InvisibleButton("option", {ImGui::GetContentRegionAvail().x, height},
                                              ImGuiButtonFlags_EnableNav);
  const ImRect area(ImGui::GetItemRectMin(), ImGui::GetItemRectMax());
  // Within a list the focus shows as a lit ground, without the outline that other controls get.
  if (ImGui::IsItemHovered() || ImGui::IsItemFocused())
  {
    ImGui::GetWindowDrawList()->AddRectFilled(area.Min, area.Max, Color::ROW_HOVERED,
                                              ImGui::GetStyle().FrameRounding);
  }
  const float top = std::floor(area.GetCenter().y - Px(TextSize::BODY) / 2);
  ClippedText({{area.Min.x + Px(14), top}, {area.Max.x - Px(8), area.Max.y}}, option,
              chosen ? Color::ACCENT : Color::TEXT);
  return pressed;
}

/// The list of a `Choice`, below its row or wherever there is room.
bool DrawOptions(const Row& row, std::span<const std::string> options, int* chosen)
{
  const float padding = Px(8);
  const float line = Px(38);
  const float margin = Px(12);
  const ImVec2 screen = ImGui::GetMainViewport()->Size;
  float width = row.value.GetWidth() + Px(24);
  for (const std::string& option : options)
    width = std::max(width, Measure(option, TextSize::BODY).x + Px(48));
  const float full_height = float(options.size()) * line + 2 * padding;
  // A list too long for the screen is cut to fit and scrolls, and is widened by the scrollbar so
  // that no option loses space.
  const float height = std::min(full_height, screen.y - 2 * margin);
  if (height < full_height)
    width += ImGui::GetStyle().ScrollbarSize;
  width = std::min(width, screen.x - 2 * margin);
  // Lines up with the row's right end and moves up when there is no room below. On a screen 700
  // high, five options need 5 * 38 + 16 = 206; under a row that ends at 600 the list starts at 700
  // - 12 - 206 = 482, not at 604.
  ImGui::SetNextWindowPos({std::max(row.area.Max.x - width, margin),
                           std::min(row.area.Max.y + Px(4), screen.y - margin - height)});
  ImGui::SetNextWindowSize({width, height});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {padding, padding});
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {0, 0});
  bool changed = false;
  if (ImGui::BeginPopup("options"))
  {
    for (int i = 0; i < int(options.size()); ++i)
    {
      ImGui::PushID(i);
      if (DrawOption(options[std::size_t(i)], line, i == *chosen))
      {
        // Picking the option that is already chosen closes the list but doesn't count as a change.
        changed = i != *chosen;
        *chosen = i;
        ImGui::CloseCurrentPopup();
      }
      // With nothing chosen, the first option gets the focus.
      if (i == *chosen || (*chosen < 0 && i == 0))
        ImGui::SetItemDefaultFocus();
      ImGui::PopID();
    }
    ImGui::EndPopup();
  }
  ImGui::PopStyleVar(2);
  return changed;
}
}  // namespace

void BeginScreen()
{
  ImGui::SetNextWindowPos({0, 0});
  ImGui::SetNextWindowSize(ImGui::GetMainViewport()->Size);
  // The window fills the viewport and stays behind the others when it is clicked. The caller has
  // to close it with ImGui::End.
  ImGui::Begin("launcher", nullptr,
               ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                   ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoScrollWithMouse);
}

void DrawPanel(ImVec2 from, ImVec2 to)
{
  ImDrawList* const list = ImGui::GetWindowDrawList();
  list->AddRectFilled(from, to, Color::PANEL, Px(16));
  list->AddRect(from, to, Color::LINE, Px(16));
}

bool BeginDialog(const char* id, ImVec2 size)
{
  const ImVec2 screen = ImGui::GetMainViewport()->Size;
  const ImVec2 most{screen.x - Px(24), screen.y - Px(24)};
  ImGui::SetNextWindowPos({std::floor(screen.x / 2), std::floor(screen.y / 2)}, 0, {0.5f, 0.5f});
  // A height of 0 passes through the minimum unchanged, and imgui then fits the dialog to its
  // contents. The keyboard on screen relies on this.
  ImGui::SetNextWindowSize({std::min(size.x, most.x), std::min(size.y, most.y)});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Px(24), Px(20)});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, Px(16));
  ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 1);
  const bool open =
      ImGui::BeginPopupModal(id, nullptr, ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove);
  // Popped whether or not the dialog is open, as the window has taken the values by now. EndDialog
  // belongs only to a call that returned true.
  ImGui::PopStyleVar(3);
  return open;
}

void EndDialog()
{
  ImGui::EndPopup();
}

void SetGamepadInUse(bool in_use)
{
  s_gamepad_in_use = in_use;
}

bool IsPressed(std::initializer_list<ImGuiKey> any_of, bool repeat)
{
  // Gamepad keys count only while gamepad navigation is switched on; other keys count in either
  // case.
  const bool with_gamepads = (ImGui::GetIO().ConfigFlags & ImGuiConfigFlags_NavEnableGamepad) != 0;
  return std::ranges::any_of(
      any_of, [&](ImGuiKey key)
      { return ImGui::IsKeyPressed(key, repeat) && (with_gamepads || !ImGui::IsGamepadKey(key)); });
}

bool IsBackPressed()
{
  return IsPressed({ImGuiKey_Escape, ImGuiKey_GamepadFaceRight});
}

void FocusNext()
{
  // Stays set across frames until an enabled control takes it in HandleFocus.
  s_focus_next = true;
}

// Acts on the item submitted last, so it must directly follow the control that is meant.
void FocusLast()
{
  // imgui's own request would be forgotten as soon as the control is drawn that has the focus now.
  ImGui::SetFocusID(ImGui::GetItemID(), ImGui::GetCurrentWindow());
  ImGui::SetNavCursorVisible(true);
  // A new window would give the focus to its first control in the next frame.
  ImGuiContext& context = *ImGui::GetCurrentContext();
  // Clears both the pending request and any result already found for it.
  context.NavInitRequest = false;
  context.NavInitResult.ID = 0;
}

void PassFocusTo(ImGuiID control)
{
  ImGui::SetFocusID(control, ImGui::GetCurrentWindow());
}

void DrawFocus(ImU32 color)
{
  // imgui hides its cursor while the mouse is in use, and the outline goes with it.
  if (!ImGui::GetCurrentContext()->NavCursorVisible || !ImGui::IsItemFocused())
    return;
  const float distance = Px(3);
  const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
  // The rounding grows by the same distance as the outline, so the corners stay parallel to the
  // control's.
  ImGui::GetWindowDrawList()->AddRect({from.x - distance, from.y - distance},
                                      {to.x + distance, to.y + distance}, color,
                                      ImGui::GetStyle().FrameRounding + distance, 0, Px(2));
}

void Text(std::string_view text, ImU32 color, float size, ImFont* font)
{
  // The size goes in without Px because imgui scales it by FontScaleDpi itself; Measure and Draw
  // bypass that and have to use Px. A null font keeps the current one.
  ImGui::PushFont(font, size);
  ImGui::PushStyleColor(ImGuiCol_Text, color);
  // A wrap position of 0 means the right end of the window's content.
  ImGui::PushTextWrapPos(0);
  ImGui::TextUnformatted(text.data(), text.data() + text.size());
  ImGui::PopTextWrapPos();
  ImGui::PopStyleColor();
  ImGui::PopFont();
}

// Draws at a fixed place without adding an item, and ends text that is too wide with an ellipsis.
void ClippedText(const ImRect& area, std::string_view text, ImU32 color, float size, ImFont* font)
{
  if (text.empty())
    return;
  ImGui::PushFont(font, size);
  ImGui::PushStyleColor(ImGuiCol_Text, color);
  ImGui::RenderTextEllipsis(ImGui::GetWindowDrawList(), area.Min, area.Max, area.Max.x, text.data(),
                            text.data() + text.size(), nullptr);
  ImGui::PopStyleColor();
  ImGui::PopFont();
}

// Drops folders from the front until the rest fits. "/home/games/disc" becomes "…/games/disc" and
// then "…/disc". The last name stays even if it is still too wide.
std::string ShortenPath(const std::string& path, float width, float size)
{
  std::string end = path;
  while (Measure(end, size).x > width)
  {
    // Looks for the slash after the one that `end` starts with. The ellipsis is 3 bytes in UTF-8,
    // so 4 steps over it and its slash, while an untouched path has just the slash to skip.
    const std::size_t cut = path.find('/', path.size() - end.size() + (end[0] == '/' ? 1 : 4));
    if (cut == std::string::npos)
      break;
    end = "\u2026" + path.substr(cut);
  }
  return end;
}

void Heading(std::string_view text)
{
  Gap(10);
  Text(text, Color::ACCENT, TextSize::SMALL, GetBoldFont());
  Gap(2);
}

// At a zoom of 1 the item spacing is 6, so a gap of 10 adds an item 4 high, and a gap of 2 one
// without height.
void Gap(float height)
{
  // The space between items comes to it.
  ImGui::Dummy({0, std::max(Px(height) - ImGui::GetStyle().ItemSpacing.y, 0.0f)});
}

bool PrimaryButton(const char* id, std::string_view label, std::string_view detail)
{
  const ImVec2 size{ImGui::GetContentRegionAvail().x, Px(CARD_HEIGHT)};
  const bool pressed = ImGui::InvisibleButton(id, size, ImGuiButtonFlags_EnableNav);
  const ImRect area(ImGui::GetItemRectMin(), ImGui::GetItemRectMax());
  ImGui::GetWindowDrawList()->AddRectFilled(
      area.Min, area.Max, ImGui::IsItemHovered() ? Color::ACCENT_BRIGHT : Color::ACCENT,
      ImGui::GetStyle().FrameRounding);
  // The usual accent outline would have the button's own colour.
  HandleFocus(Color::TEXT);

  const float x = area.Min.x + Px(CARD_PADDING);
  const float detail_height = detail.empty() ? 0 : Px(TextSize::SMALL + 4);
  // Centres label and detail as one block: 34 + 21 = 55 of 100 at a zoom of 1, so the label starts
  // 22 down.
  const float y = std::floor(area.GetCenter().y - (Px(TextSize::TITLE) + detail_height) / 2);
  Draw({x, y}, label, Color::ON_ACCENT, TextSize::TITLE, 0, GetBoldFont());
  const float top = y + Px(TextSize::TITLE + 4);
  ClippedText({{x, top}, {area.Max.x - Px(CARD_PADDING), area.Max.y}}, detail, Color::ON_ACCENT,
              TextSize::SMALL);
  return pressed;
}

bool ProgressCard(const char* id, std::string_view text, float part, std::string_view amount)
{
  const float cancel_width = Px(110);
  const ImVec2 size{
      ImGui::GetContentRegionAvail().x - cancel_width - ImGui::GetStyle().ItemSpacing.x,
      Px(CARD_HEIGHT)};
  // A press on the card does nothing. It is a button so that the focus has a place to rest.
  ImGui::InvisibleButton(id, size, ImGuiButtonFlags_EnableNav);
  HandleFocus();
  const ImGuiID card = ImGui::GetItemID();
  const ImRect area(ImGui::GetItemRectMin(), ImGui::GetItemRectMax());
  ImDrawList* const list = ImGui::GetWindowDrawList();
  list->AddRectFilled(area.Min, area.Max, Color::ROW, ImGui::GetStyle().FrameRounding);

  const float from = area.Min.x + Px(CARD_PADDING);
  const float to = area.Max.x - Px(CARD_PADDING);
  ClippedText({{from, area.Min.y + Px(18)}, {to, area.Max.y}}, text);
  const float y = area.Min.y + Px(48);
  const float height = Px(8);
  list->AddRectFilled({from, y}, {to, y + height}, Color::LINE, height / 2);
  if (part > 0)
  {
    // `part` is a share from 0 to 1, and more than 1 is drawn as full. The bar is at least as wide
    // as it is high, so that its round ends keep their shape; at 0 just the track shows.
    const float end = from + std::max((to - from) * std::min(part, 1.0f), height);
    list->AddRectFilled({from, y}, {end, y + height}, Color::ACCENT, height / 2);
  }
  ClippedText({{from, y + Px(15)}, {to, area.Max.y}}, amount, Color::MUTED, TextSize::SMALL);

  ImGui::SameLine();
  const bool cancelled = ImGui::Button("Cancel", {cancel_width, size.y});
  // A waiting focus request is meant for the card, so Cancel merely draws its outline.
  DrawFocus();
  // The card's place is taken by the button that began the work.
  if (cancelled)
    PassFocusTo(card);
  return cancelled;
}

bool Button(const char* label, float width)
{
  // With a width of 0 imgui fits the button to its label.
  const bool pressed = ImGui::Button(label, {width, 0});
  HandleFocus();
  return pressed;
}

bool ActionRow(const char* id, std::string_view label, std::string_view help,
               std::string_view value, ImU32 value_color, float room)
{
  const float arrow = Px(20);
  // The extra pixel keeps a value that just fits from being cut by rounding. A longer one is held
  // to its share of the row and gets an ellipsis.
  const float width =
      std::min(Measure(value, TextSize::BODY).x + 1 + arrow, GetValueRoom(label, help));
  const Row row(label, help, width, Px(room));
  const bool pressed = row.MakeButton(id);
  row.DrawTexts(label, help);
  const float top = std::floor(row.value.GetCenter().y - Px(TextSize::BODY) / 2);
  ClippedText({{row.value.Min.x, top}, {row.value.Max.x - arrow, row.value.Max.y}}, value,
              value_color);
  DrawArrow({row.value.Max.x - Px(5), row.value.GetCenter().y}, Color::MUTED, false);
  return pressed;
}

void UnavailableRow(const char* id, std::string_view label, std::string_view help,
                    std::string_view reason)
{
  const Row row(label, help, Measure(reason, TextSize::SMALL).x + 1);
  // The result is ignored, but the row can still be focused, so a player with a gamepad can reach
  // it and scroll to it.
  row.MakeButton(id);
  // Fades just the texts, since the ground has already been drawn.
  ImGui::PushStyleVar(ImGuiStyleVar_Alpha, ImGui::GetStyle().DisabledAlpha);
  row.DrawTexts(label, help);
  const float top = std::floor(row.value.GetCenter().y - Px(TextSize::SMALL) / 2);
  ClippedText({{row.value.Min.x, top}, row.value.Max}, reason, Color::TEXT, TextSize::SMALL);
  ImGui::PopStyleVar();
}

// Draws the state it is given and changes nothing: after true, the caller has to flip the value.
bool Switch(const char* id, std::string_view label, std::string_view help, bool on, float room)
{
  const ImVec2 size{Px(44), Px(24)};
  const Row row(label, help, size.x, Px(room));
  const bool pressed = row.MakeButton(id);
  row.DrawTexts(label, help);

  ImDrawList* const list = ImGui::GetWindowDrawList();
  const float radius = size.y / 2;
  const ImVec2 start{row.value.Min.x, row.value.GetCenter().y - radius};
  list->AddRectFilled(start, {start.x + size.x, start.y + size.y},
                      ImGui::GetColorU32(on ? Color::ACCENT : IM_COL32(255, 255, 255, 48)), radius);
  list->AddCircleFilled({on ? start.x + size.x - radius : start.x + radius, start.y + radius},
                        radius - Px(4), ImGui::GetColorU32(on ? Color::ON_ACCENT : Color::TEXT));
  return pressed;
}

bool Cross(const char* id, const char* tooltip)
{
  // Takes its height from the item before it, so it must directly follow a row that left `room`.
  // It fills what remains: a room of 40 less the gap of 6 gives a cross 34 wide.
  const float height = ImGui::GetItemRectSize().y;
  ImGui::SameLine(0, Px(6));
  const bool pressed = ImGui::InvisibleButton(id, {ImGui::GetContentRegionAvail().x, height},
                                              ImGuiButtonFlags_EnableNav);
  HandleFocus();
  const ImRect area(ImGui::GetItemRectMin(), ImGui::GetItemRectMax());
  const bool hovered = ImGui::IsItemHovered();
  ImDrawList* const list = ImGui::GetWindowDrawList();
  list->AddRectFilled(area.Min, area.Max, hovered ? Color::ROW_HOVERED : Color::ROW,
                      ImGui::GetStyle().FrameRounding);
  const ImVec2 center = area.GetCenter();
  const float half = Px(5);
  const ImU32 color = hovered ? Color::TEXT : Color::MUTED;
  list->AddLine({center.x - half, center.y - half}, {center.x + half, center.y + half}, color,
                Px(1.5f));
  list->AddLine({center.x - half, center.y + half}, {center.x + half, center.y - half}, color,
                Px(1.5f));
  if (hovered || ImGui::IsItemFocused())
  {
    // The theme sets the window padding to 0, which a tooltip would otherwise take over.
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Px(12), Px(8)});
    ImGui::SetItemTooltip("%s", tooltip);
    ImGui::PopStyleVar();
  }
  return pressed;
}

bool Choice(const char* id, std::string_view label, std::string_view help,
            std::span<const std::string> options, int* chosen, std::string_view shown)
{
  // Makes "row" and "options" unique to this control, and lets OpenPopup here and BeginPopup in
  // DrawOptions mean the same popup.
  ImGui::PushID(id);
  // `shown` is the text for when nothing is chosen, which a negative index means. Any other index
  // must lie within `options`.
  if (*chosen >= 0)
    shown = options[std::size_t(*chosen)];
  const float arrow = Px(22);
  const float width =
      std::min(Measure(shown, TextSize::BODY).x + 1 + arrow, GetValueRoom(label, help));
  const Row row(label, help, width);
  if (row.MakeButton("row"))
    ImGui::OpenPopup("options");
  row.DrawTexts(label, help);
  const float top = std::floor(row.value.GetCenter().y - Px(TextSize::BODY) / 2);
  ClippedText({{row.value.Min.x, top}, {row.value.Max.x - arrow, row.value.Max.y}}, shown,
              Color::ACCENT);
  DrawArrow({row.value.Max.x - Px(6), row.value.GetCenter().y}, Color::MUTED, true);
  // Runs each frame, as the open list has to be drawn anew; while it is closed this returns false.
  const bool changed = DrawOptions(row, options, chosen);
  ImGui::PopID();
  return changed;
}

bool TextField(const char* id, std::string_view label, std::string_view help, std::string* text,
               std::size_t longest, bool digits_only)
{
  const float room = ImGui::GetContentRegionAvail().x;
  // With 600 free and a label 100 wide, the field takes 600 - 100 - 42 = 458. With help it takes
  // 45 percent, 270.
  const float width = std::floor(
      help.empty() ? room - Measure(label, TextSize::BODY).x - 3 * Px(ROW_PADDING) : room * 0.45f);
  const Row row(label, help, width);
  row.DrawGround(false);
  row.DrawTexts(label, help);
  // The field is placed inside the row by hand, so the cursor has to be put back below the row at
  // the end.
  const ImVec2 after{row.area.Min.x, row.area.Max.y};

  // The field keeps its own copy while it is edited.
  std::vector<char> buffer(longest + 1);
  // One byte more than `longest` holds the closing zero. A longer text is cut to fit.
  std::snprintf(buffer.data(), buffer.size(), "%s", text->c_str());
  ImGui::SetCursorScreenPos(
      {row.value.Min.x, row.value.GetCenter().y - ImGui::GetFrameHeight() / 2});
  ImGui::SetNextItemWidth(width);
  ImGui::PushID(id);
  // `digits_only` limits typing in this field alone. The keyboard on screen still offers letters,
  // so the caller has to parse the result.
  ImGui::InputText("##text", buffer.data(), buffer.size(),
                   digits_only ? ImGuiInputTextFlags_CharsDecimal : 0);
  HandleFocus();
  const bool type_on_screen =
      s_gamepad_in_use &&
      (ImGui::IsItemActivated() || ImGui::GetCurrentContext()->NavActivateId == ImGui::GetItemID());
  // True once, when the field is left after a change; until then `text` keeps its old value.
  bool finished = ImGui::IsItemDeactivatedAfterEdit();
  if (finished)
    *text = buffer.data();
  if (type_on_screen)
  {
    // Ends the field's own editing, so that the keyboard on screen gets the input.
    ImGui::ClearActiveID();
    OnScreenKeyboard::Open(*text);
  }
  // Still within PushID, so that the popup has the id it was opened under and no other field draws
  // it. The call must not be skipped when `finished` is already true.
  finished |= OnScreenKeyboard::Draw(label, text, longest);
  ImGui::PopID();
  ImGui::SetCursorScreenPos(after);
  // imgui wants an item after the cursor was moved by hand, so that the window's content grows to
  // include the row.
  ImGui::Dummy({0, 0});
  return finished;
}
}  // namespace Launcher::Widgets
