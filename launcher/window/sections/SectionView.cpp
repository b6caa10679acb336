/*
 * Puts the launcher's screen together: the list of sections, the panel of the chosen one and the
 * message at its foot. Draw runs once a frame and handles the shortcuts first, then the list, the
 * panel and the picker. The chosen section lives in the shared SectionContext, and a switch goes
 * through ShowSection, which also ends what belonged to the section before. m_focus_list, m_busy
 * and m_left_from carry wishes and key presses over to later code or the next frame.
 */
#include "launcher/window/sections/SectionView.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

#include <imgui.h>
#include <imgui_internal.h>

#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
struct SectionEntry
{
  const char* title;
  const char* help;
  const char* key;  // for MORVIN_PREVIEW_SECTION and imgui
  void (*draw)(SectionContext* context);
};
/// In the order of `Section`.
constexpr SectionEntry SECTIONS[] = {
    {"RACE CONTROL", "From here it is one button to the start line.", "race", DrawRaceControl},
    {"DISPLAY & GRAPHICS", "Every change is saved at once.", "display", DrawDisplay},
    {"CONTROLLER", "Who drives with what.", "controller", DrawController},
    {"MODS", "Texture packs and graphics mods.", "mods", DrawMods},
    {"CHEATS & UNLOCKS", "They take effect at the next start of the game.", "cheats", DrawCheats},
    {"PLAY ONLINE", "Up to four players in a room.", "online", DrawOnline},
    {"GAME FILES & DISC IMAGE", "The launcher plays from a folder that it extracts once.", "files",
     DrawGameFiles},
};

constexpr float MESSAGE_HEIGHT = 50;  // two lines, at the end of the panel
// DrawPanel also keeps the focused control this far above the foot, so that it isn't hidden in the
// fade.
constexpr float FADE_HEIGHT = 36;

/// Scrolls on when the focus has moved to a control of the current window that ends further down.
void KeepFocusAbove(float y)
{
  // Acts only in the frame in which the focus has moved inside this window. Otherwise it would
  // undo the player's own scrolling again and again.
  const ImGuiContext& context = *ImGui::GetCurrentContext();
  ImGuiWindow* const window = ImGui::GetCurrentWindow();
  if (context.NavJustMovedToId == 0 || context.NavWindow != window)
    return;
  const ImRect focus = ImGui::WindowRectRelToAbs(window, window->NavRectRel[context.NavLayer]);
  // The second term keeps the top of a tall control in view. With y at 500 and the window's top at
  // 100, a control from 470 to 530 scrolls by 30, but one from 120 to 700 by 20 and not by 200.
  const float further = std::min(focus.Max.y - y, focus.Min.y - window->InnerRect.Min.y);
  if (further > 0)
    ImGui::SetScrollY(ImGui::GetScrollY() + further);
}

Section GetFirstSection()
{
  // getenv gives null for an unset variable, from which no string_view may be made. The empty text
  // matches no key, so the start is RACE CONTROL, as for an unknown key. The string_view also
  // makes the search compare texts, not pointers.
  const char* const key = std::getenv("MORVIN_PREVIEW_SECTION");
  const auto entry =
      std::ranges::find(SECTIONS, std::string_view(key ? key : ""), &SectionEntry::key);
  return entry == std::end(SECTIONS) ? Section::RaceControl : Section(entry - SECTIONS);
}
}  // namespace

SectionView::SectionView(SectionContext* context) : m_context(context)
{
  context->section = GetFirstSection();
  Widgets::FocusNext();
}

void SectionView::ShowSection(Section section)
{
  // Choosing the section that is open already must not clear its message or stop a detection in
  // it.
  if (m_context->section == section)
    return;
  m_context->section = section;
  m_context->state->message.Clear();
  // A detection that went on would take a press that is meant for the next section.
  m_context->state->controllers.CancelDetection();
  if (section == Section::Mods)
    m_context->state->mods.LookForFolders();
}

// Buttons act on the release of the mouse, so a release in this frame means a click, which leaves
// the focus alone. After a key or a gamepad button the focus moves on into the section.
void SectionView::FocusSection()
{
  if (!ImGui::IsMouseReleased(ImGuiMouseButton_Left))
    Widgets::FocusNext();
}

void SectionView::HandleShortcuts()
{
  // A key that closes a list or ends an edit does nothing else.
  const bool busy =
      ImGui::IsAnyItemActive() ||
      ImGui::IsPopupOpen(nullptr, ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel);
  // The exchange has to come first, as || would skip it otherwise and m_busy would grow stale. It
  // also holds back the frame after: when Escape closes a list, busy may be false already, but the
  // old value is still true and the same press doesn't lead back to the list.
  if (std::exchange(m_busy, busy) || busy)
    return;
  const bool detecting = m_context->state->controllers.IsDetecting();
  // Going back ends a running detection first. Only the next press moves the focus to the list.
  if (Widgets::IsBackPressed())
  {
    if (detecting)
      m_context->state->controllers.CancelDetection();
    else
      m_focus_list = true;
  }
  const int count = int(std::size(SECTIONS));
  const bool next = ImGui::IsKeyChordPressed(ImGuiMod_Ctrl | ImGuiKey_Tab) ||
                    Widgets::IsPressed({ImGuiKey_GamepadR1});
  const bool previous = ImGui::IsKeyChordPressed(ImGuiMod_Ctrl | ImGuiMod_Shift | ImGuiKey_Tab) ||
                        Widgets::IsPressed({ImGuiKey_GamepadL1});
  if (next || previous)
  {
    // Adding count - 1 steps back without a negative number. With seven sections, back from 0 is
    // (0 + 6) % 7 = 6, and on from 6 is (6 + 1) % 7 = 0.
    ShowSection(Section((int(m_context->section) + (next ? 1 : count - 1)) % count));
    Widgets::FocusNext();
  }
  StepAside();
}

// Has to run while the screen's window is the current one, because in_list compares with it. The
// panel is a window of its own, so a focus in there has another root.
void SectionView::StepAside()
{
  const ImGuiContext& context = *ImGui::GetCurrentContext();
  const bool in_list =
      !context.NavWindow || context.NavWindow->RootWindow == ImGui::GetCurrentWindow();
  if (in_list && Widgets::IsPressed(
                     {ImGuiKey_RightArrow, ImGuiKey_GamepadDpadRight, ImGuiKey_GamepadLStickRight}))
    Widgets::FocusNext();

  // Back to the list when there was nothing to the left in the section.
  if (!in_list && m_left_from != 0 && m_left_from == context.NavId)
    m_focus_list = true;
  const bool left = Widgets::IsPressed(
      {ImGuiKey_LeftArrow, ImGuiKey_GamepadDpadLeft, ImGuiKey_GamepadLStickLeft}, true);
  // imgui moves the focus only after this, so the control is remembered until the next frame. If
  // it still has the focus then, there was nothing to the left of it. 0 stands for no such press.
  m_left_from = !in_list && left ? context.NavId : 0;
}

// Returns true when the player wants to leave. Here y runs down as the rows are drawn, and height
// is the lower edge on the screen, not a length from y.
bool SectionView::DrawList(const Window& window, float x, float y, float width, float height)
{
  ImDrawList* const list = ImGui::GetWindowDrawList();
  if (SDL_Texture* const logo = window.GetLogo())
  {
    const float logo_height = window.GetLogoHeight(width);
    list->AddImage(ImTextureID(std::intptr_t(logo)), {x, y}, {x + width, y + logo_height});
    y += logo_height + Px(22);
  }
  else
  {
    ImGui::SetCursorPos({x, y});
    Widgets::Text("TOVRAX MORVIN", Color::ACCENT, TextSize::LARGE, GetBoldFont());
    y += Px(60);
  }

  const float line = Px(42);
  const auto draw_entry = [&](const char* title, bool chosen)
  {
    ImGui::SetCursorPos({x, y});
    // An invisible button can't be reached with keys or a gamepad unless EnableNav is set. The
    // title is its id.
    const bool pressed = ImGui::InvisibleButton(title, {width, line}, ImGuiButtonFlags_EnableNav);
    Widgets::DrawFocus();
    const bool hovered = ImGui::IsItemHovered();
    if (chosen || hovered)
    {
      list->AddRectFilled({x, y}, {x + width, y + line}, chosen ? Color::ROW_HOVERED : Color::ROW,
                          ImGui::GetStyle().FrameRounding);
    }
    if (chosen)
    {
      list->AddRectFilled({x, y + Px(10)}, {x + Px(3), y + line - Px(10)}, Color::ACCENT, Px(2));
    }
    // Centres the text in the row. The offset loses its fraction, so 13.5 becomes 13.
    const float top = y + std::floor((line - Px(TextSize::SMALL)) / 2);
    Widgets::ClippedText({{x + Px(16), top}, {x + width - Px(6), y + line}}, title,
                         chosen || hovered ? Color::TEXT : Color::MUTED, TextSize::SMALL,
                         GetBoldFont());
    y += line + Px(2);
    return pressed;
  };

  for (std::size_t i = 0; i < std::size(SECTIONS); ++i)
  {
    const bool chosen = std::size_t(m_context->section) == i;
    if (draw_entry(SECTIONS[i].title, chosen))
    {
      ShowSection(Section(i));
      FocusSection();
    }
    // The wish for the focus is taken only at the chosen row, thanks to the order around &&. The
    // other way round, the first row would use it up. FocusLast means the row just drawn, so it
    // must follow draw_entry.
    if (chosen && std::exchange(m_focus_list, false))
      Widgets::FocusLast();
    // Whoever walks along the list sees each section.
    if (ImGui::GetCurrentContext()->NavJustMovedToId == ImGui::GetItemID())
      ShowSection(Section(i));
  }
  y += Px(10);
  const bool leave = draw_entry("Exit launcher", false);

  const float tag_height = Px(12);
  // In a low window the rows reach down here, and the line is left out rather than drawn over
  // them.
  if (y < height - tag_height)
  {
    Widgets::ClippedText({{x + Px(2), height - tag_height - Px(2)}, {x + width, height + Px(4)}},
                         "TOVRAX MORVIN  /  FOR LINUX & WINDOWS", Color::FAINT,
                         width < Px(230) ? 10.8f : 12);
  }
  return leave;
}

void SectionView::DrawPanel(float x, float y, float width, float height)
{
  const SectionEntry& entry = SECTIONS[std::size_t(m_context->section)];
  const float padding = Px(26);
  Widgets::DrawPanel({x, y}, {x + width, y + height});
  Widgets::ClippedText({{x + padding, y + Px(20)}, {x + width - padding, y + Px(64)}}, entry.title,
                       Color::TEXT, TextSize::TITLE, GetBoldFont());
  Widgets::ClippedText({{x + padding, y + Px(58)}, {x + width - padding, y + Px(84)}}, entry.help,
                       Color::MUTED, TextSize::SMALL);

  // The messages have their place, so that nothing moves when one appears.
  const float top = y + Px(92);
  const float foot = y + height - Px(MESSAGE_HEIGHT);
  const float edge = Px(6);  // for the focus mark
  // A window of its own, since imgui's navigation would often jump here from the list otherwise.
  ImGui::SetNextWindowPos({x, top});
  ImGui::SetNextWindowSize({width, y + height - top});
  ImGui::Begin("panel", nullptr,
               ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                   ImGuiWindowFlags_NoScrollWithMouse | ImGuiWindowFlags_NoFocusOnAppearing);
  // The child starts an edge further left and has that edge as padding, so its controls still
  // begin at 26 - 6 + 6 = 26. The focus mark around them gets room that the child would clip
  // otherwise.
  ImGui::SetCursorPos({padding - edge, 0});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {edge, edge});
  // The key as id gives each section a scroll position of its own. NavFlattened lets the focus
  // pass between the child and the panel, and a child without a border ignores its padding unless
  // AlwaysUseWindowPadding is set.
  ImGui::BeginChild(entry.key, {width - 2 * (padding - edge), foot - top},
                    ImGuiChildFlags_NavFlattened | ImGuiChildFlags_AlwaysUseWindowPadding);
  // A link in the section writes straight to m_context->section, so the section that is being
  // drawn is kept for comparison.
  const Section shown = m_context->section;
  entry.draw(m_context);
  // The press that ended the edit holds a button now, whose release would act on the old text.
  if (std::exchange(m_context->edit_refused, false) && ImGui::IsMouseDown(ImGuiMouseButton_Left))
    ImGui::ClearActiveID();
  // The old section is put back before the switch. ShowSection would otherwise find the new one in
  // place already and return without clearing the message or stopping a detection.
  if (const Section linked = std::exchange(m_context->section, shown); linked != shown)
  {
    ShowSection(linked);
    FocusSection();
  }
  // Comes after the section is drawn and before EndChild, as it works on the current window.
  KeepFocusAbove(foot - Px(FADE_HEIGHT));
  if (const float below = ImGui::GetScrollMaxY() - ImGui::GetScrollY(); below > 0)
  {
    // What goes on fades out.
    const float fade = std::min(below, Px(FADE_HEIGHT));
    // The panel's own colour with an alpha of 0, so the fade changes only in how much it covers.
    constexpr ImU32 CLEAR = Color::PANEL & ~IM_COL32_A_MASK;
    ImGui::GetWindowDrawList()->AddRectFilledMultiColor({x + 1, foot - fade}, {x + width - 1, foot},
                                                        CLEAR, CLEAR, Color::PANEL, Color::PANEL);
  }
  ImGui::EndChild();
  ImGui::PopStyleVar();
  // Drawn after the child is closed, so the message belongs to the panel and doesn't scroll with
  // the section.
  DrawMessage(x + padding, y + height, width - 2 * padding);
  ImGui::End();
}

void SectionView::DrawMessage(float x, float bottom, float width)
{
  const Message& message = m_context->state->message;
  if (message.text.empty())
    return;
  // Taking Px(n) as n, a text 30 high needs 46 with its margins and fits the 50 kept free. One
  // that is 60 high needs 76 and grows 26 upwards over the section, which is when the opaque fill
  // below is drawn.
  const float margin = Px(8);
  const char* const end = message.text.data() + message.text.size();
  const ImVec2 size = ImGui::GetFont()->CalcTextSizeA(Px(TextSize::SMALL), FLT_MAX, width,
                                                      message.text.data(), end);
  // A long one covers the end of the section until the next action.
  const float top = bottom - std::max(Px(MESSAGE_HEIGHT), size.y + 2 * margin);
  ImGui::SetCursorScreenPos({x, top});
  // The message takes neither the mouse nor the focus, even where it lies over controls.
  ImGui::BeginChild("message", {width, bottom - top - 1}, 0,
                    ImGuiWindowFlags_NoInputs | ImGuiWindowFlags_NoNav);
  ImDrawList* const list = ImGui::GetWindowDrawList();
  if (top < bottom - Px(MESSAGE_HEIGHT))
    list->AddRectFilled({x, top}, {x + width, bottom}, Color::PANEL | IM_COL32_A_MASK);
  list->AddText(ImGui::GetFont(), Px(TextSize::SMALL), {x, top + margin},
                message.is_error ? Color::ERROR_TEXT : Color::TEXT, message.text.data(), end,
                width);
  ImGui::EndChild();
}

// Returns false once the player has chosen to exit, and the caller is expected to stop then.
bool SectionView::Draw(const Window& window)
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  const float margin = Px(size.x < Px(900) ? 18 : 30);
  const float list_width = Px(size.x < Px(900) ? 206 : 236);
  Widgets::BeginScreen();
  // Comes after BeginScreen, since StepAside needs the screen's window, and before the list and
  // the panel, so that both show a new section in this frame.
  HandleShortcuts();
  const float fade = margin + list_width + Px(280);
  ImGui::GetWindowDrawList()->AddRectFilledMultiColor(
      {0, 0}, {fade, size.y}, IM_COL32(8, 9, 15, 245), IM_COL32(8, 9, 15, 0), IM_COL32(8, 9, 15, 0),
      IM_COL32(8, 9, 15, 245));

  const bool leave = DrawList(window, margin, margin, list_width, size.y - margin);
  const float panel_x = margin + list_width + Px(22);
  // The panel takes what the list leaves, up to 860. Taking Px(n) as n, a window 1000 wide has
  // panel_x at 30 + 236 + 22 = 288 and a panel of 1000 - 30 - 288 = 682, while at 1280 the 962
  // left are cut to 860.
  DrawPanel(panel_x, margin, std::min(size.x - margin - panel_x, Px(860)), size.y - 2 * margin);
  m_context->picker->Draw();
  ImGui::End();
  return !leave;
}
}  // namespace Launcher
