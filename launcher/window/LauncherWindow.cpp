#include "launcher/window/LauncherWindow.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include <SDL3/SDL.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "launcher/window/Widgets.h"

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

Section GetFirstSection()
{
  const char* const key = std::getenv("MORVIN_PREVIEW_SECTION");
  const auto entry =
      std::ranges::find(SECTIONS, std::string_view(key ? key : ""), &SectionEntry::key);
  return entry == std::end(SECTIONS) ? Section::RaceControl : Section(entry - SECTIONS);
}

bool BeginScreen()
{
  ImGui::SetNextWindowPos({0, 0});
  ImGui::SetNextWindowSize(ImGui::GetMainViewport()->Size);
  return ImGui::Begin("launcher", nullptr,
                      ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                          ImGuiWindowFlags_NoBringToFrontOnFocus |
                          ImGuiWindowFlags_NoScrollWithMouse);
}

/// The dark ground on which texts stand.
void DrawPanelGround(ImVec2 from, ImVec2 to)
{
  ImDrawList* const list = ImGui::GetWindowDrawList();
  list->AddRectFilled(from, to, Color::PANEL, Px(16));
  list->AddRect(from, to, Color::LINE, Px(16));
}
}  // namespace

LauncherWindow::LauncherWindow(const Window::Options& options, WindowState* state)
    : m_window(options), m_state(state), m_context{state, &m_picker, GetFirstSection(), false, {}}
{
  if (const char* const preview = std::getenv("MORVIN_PREVIEW_OUTPUT"))
    m_preview = preview;
  Widgets::FocusNext();
}

LauncherWindow::~LauncherWindow()
{
  CloseGamepads();
}

void LauncherWindow::OpenGamepads()
{
  m_gamepads_open = SDL_InitSubSystem(SDL_INIT_GAMEPAD);
  m_gamepads_changed = m_gamepads_open;
}

void LauncherWindow::ListGamepads()
{
  m_gamepads_changed = false;
  m_gamepads.Update();
  m_window.UseGamepads(m_gamepads);
}

void LauncherWindow::CloseGamepads()
{
  if (!m_gamepads_open)
    return;
  m_window.UseGamepads({});
  m_gamepads.Close();
  SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
  m_gamepads_open = false;
}

std::vector<ConnectedPad> LauncherWindow::ReadPads() const
{
  std::vector<ConnectedPad> pads;
  for (const GamepadList::Entry& entry : m_gamepads.GetEntries())
  {
    pads.push_back({entry.name, entry.device, entry.gamepad != nullptr, entry.GetHeldInputs(),
                    entry.GetAxes()});
  }
  return pads;
}

void LauncherWindow::NoteInput(const SDL_Event& event)
{
  switch (event.type)
  {
    case SDL_EVENT_JOYSTICK_ADDED:
    case SDL_EVENT_JOYSTICK_REMOVED:
      m_gamepads_changed = true;
      break;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
      m_context.with_gamepad = false;
      m_context.gamepad_in_hand.clear();
      break;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
      m_context.with_gamepad = true;
      for (const GamepadList::Entry& entry : m_gamepads.GetEntries())
      {
        if (SDL_GetJoystickID(entry.joystick) == event.gbutton.which)
          m_context.gamepad_in_hand = entry.device;
      }
      break;
    default:
      break;
  }
}

int LauncherWindow::GetPatience() const
{
  constexpr int NEXT_FRAME = 16;
  constexpr int AT_REST = 250;
  constexpr int FRAMES_AT_START = 60;  // while disc images are looked for
  if (!m_preview.empty() || m_frames < 2)
    return 0;
  if (m_hidden || m_failure)
    return AT_REST;
  // A gamepad that is held in one direction sends no events.
  const bool moving = m_frames < FRAMES_AT_START || m_state->GetSession() ||
                      m_context.with_gamepad || m_state->controllers.IsDetecting() ||
                      m_state->game.GetWork() != GameState::Work::None;
  return moving ? NEXT_FRAME : AT_REST;
}

std::optional<int> LauncherWindow::Turn()
{
  const bool close =
      !m_window.HandleEvents(GetPatience(), [this](const SDL_Event& event) { NoteInput(event); });
  // Looking for gamepads takes a while, which the first frame doesn't wait for.
  if (m_frames == 1 && !m_gamepads_open)
    OpenGamepads();
  if (m_gamepads_changed)
    ListGamepads();

  if (m_failure)
  {
    m_window.BeginFrame();
    const bool seen = DrawFailure();
    m_window.EndFrame();
    return seen || close ? std::optional(1) : std::nullopt;
  }
  if (RunnerSession* const session = m_state->GetSession())
    return FollowSession(session, close);
  if (close)
    return 0;

  const bool was_detecting = m_state->controllers.IsDetecting();
  const std::vector<ConnectedPad> pads = ReadPads();
  m_state->controllers.Update(pads, std::chrono::steady_clock::now());
  m_state->Update();
  // What is pressed for a detection must not move the focus too.
  if (was_detecting || m_state->controllers.IsDetecting())
    m_ignore_gamepads = true;
  else if (std::ranges::all_of(pads, [](const ConnectedPad& pad) { return pad.held.empty(); }))
    m_ignore_gamepads = false;
  ImGuiConfigFlags& flags = ImGui::GetIO().ConfigFlags;
  flags = m_ignore_gamepads ? flags & ~ImGuiConfigFlags_NavEnableGamepad
                            : flags | ImGuiConfigFlags_NavEnableGamepad;

  Widgets::SetGamepadInUse(m_context.with_gamepad);
  m_window.BeginFrame();
  const bool stay = DrawSections();
  ++m_frames;
  if (!m_preview.empty())
    return SavePreview();
  m_window.EndFrame();
  return stay ? std::nullopt : std::optional(0);
}

std::optional<int> LauncherWindow::SavePreview()
{
  // The picture shows the game, not that it is being checked.
  if (m_state->game.GetWork() == GameState::Work::Checking)
    m_frames = std::min(m_frames, 2);
  const bool is_third = m_frames == 3;
  const bool saved = m_window.EndFrame(is_third ? m_preview : "");
  if (!is_third)
    return std::nullopt;
  return saved ? 0 : 1;
}

void LauncherWindow::ShowSection(Section section)
{
  if (m_context.section == section)
    return;
  m_context.section = section;
  m_state->message.Clear();
  m_state->controllers.CancelDetection();
}

void LauncherWindow::HandleShortcuts()
{
  // A key that closes a list or ends an edit does nothing else.
  const bool busy =
      ImGui::IsAnyItemActive() ||
      ImGui::IsPopupOpen(nullptr, ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel);
  if (std::exchange(m_busy, busy) || busy)
    return;
  const bool detecting = m_state->controllers.IsDetecting();
  if (ImGui::IsKeyPressed(ImGuiKey_Escape, false) ||
      (!m_ignore_gamepads && ImGui::IsKeyPressed(ImGuiKey_GamepadFaceRight, false)))
  {
    if (detecting)
      m_state->controllers.CancelDetection();
    else
      m_focus_list = true;
  }
  const int count = int(std::size(SECTIONS));
  const int step = ImGui::IsKeyChordPressed(ImGuiMod_Ctrl | ImGuiKey_Tab) ||
                           (!m_ignore_gamepads && ImGui::IsKeyPressed(ImGuiKey_GamepadR1, false))
                       ? 1
                   : ImGui::IsKeyChordPressed(ImGuiMod_Ctrl | ImGuiMod_Shift | ImGuiKey_Tab) ||
                           (!m_ignore_gamepads && ImGui::IsKeyPressed(ImGuiKey_GamepadL1, false))
                       ? count - 1
                       : 0;
  if (step != 0)
  {
    ShowSection(Section((int(m_context.section) + step) % count));
    Widgets::FocusNext();
  }
  StepAside();
}

void LauncherWindow::StepAside()
{
  const auto is_pressed = [](ImGuiKey key, ImGuiKey pad, ImGuiKey stick)
  { return ImGui::IsKeyPressed(key) || ImGui::IsKeyPressed(pad) || ImGui::IsKeyPressed(stick); };
  const ImGuiContext& context = *ImGui::GetCurrentContext();
  const bool in_list =
      !context.NavWindow || context.NavWindow->RootWindow == ImGui::GetCurrentWindow();
  if (in_list &&
      is_pressed(ImGuiKey_RightArrow, ImGuiKey_GamepadDpadRight, ImGuiKey_GamepadLStickRight))
    Widgets::FocusNext();

  // Back to the list when there was nothing to the left in the section.
  if (!in_list && m_left_from != 0 && m_left_from == context.NavId)
    m_focus_list = true;
  const bool left =
      is_pressed(ImGuiKey_LeftArrow, ImGuiKey_GamepadDpadLeft, ImGuiKey_GamepadLStickLeft);
  m_left_from = !in_list && left ? context.NavId : 0;
}

void LauncherWindow::DrawList(float x, float y, float width, float height, bool* leave)
{
  ImDrawList* const list = ImGui::GetWindowDrawList();
  if (SDL_Texture* const logo = m_window.GetLogo())
  {
    const float logo_height = m_window.GetLogoHeight(width);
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
    const float top = y + std::floor((line - Px(TextSize::SMALL)) / 2);
    Widgets::ClippedText({{x + Px(16), top}, {x + width - Px(6), y + line}}, title,
                         chosen || hovered ? Color::TEXT : Color::MUTED, TextSize::SMALL,
                         GetBoldFont());
    y += line + Px(2);
    return pressed;
  };

  for (std::size_t i = 0; i < std::size(SECTIONS); ++i)
  {
    const bool chosen = std::size_t(m_context.section) == i;
    if (draw_entry(SECTIONS[i].title, chosen))
    {
      ShowSection(Section(i));
      if (!ImGui::IsMouseReleased(ImGuiMouseButton_Left))
        Widgets::FocusNext();
    }
    if (chosen && std::exchange(m_focus_list, false))
      Widgets::FocusLast();
    // Whoever walks along the list sees each section.
    if (ImGui::GetCurrentContext()->NavJustMovedToId == ImGui::GetItemID())
      ShowSection(Section(i));
  }
  y += Px(10);
  if (draw_entry("Exit launcher", false))
    *leave = true;

  const float tag_height = Px(12);
  if (y < height - tag_height)
  {
    Widgets::ClippedText({{x + Px(2), height - tag_height - Px(2)}, {x + width, height + Px(4)}},
                         "TOVRAX MORVIN  /  FOR LINUX & WINDOWS", Color::FAINT,
                         width < Px(230) ? 10.8f : 12);
  }
}

void LauncherWindow::DrawPanel(float x, float y, float width, float height)
{
  const SectionEntry& entry = SECTIONS[std::size_t(m_context.section)];
  const float padding = Px(26);
  DrawPanelGround({x, y}, {x + width, y + height});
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
  ImGui::SetCursorPos({padding - edge, 0});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {edge, edge});
  ImGui::BeginChild(entry.key, {width - 2 * (padding - edge), foot - top},
                    ImGuiChildFlags_NavFlattened | ImGuiChildFlags_AlwaysUseWindowPadding);
  entry.draw(&m_context);
  if (const float below = ImGui::GetScrollMaxY() - ImGui::GetScrollY(); below > 0)
  {
    // What goes on fades out.
    const float fade = std::min(below, Px(36));
    constexpr ImU32 CLEAR = Color::PANEL & ~IM_COL32_A_MASK;
    ImGui::GetWindowDrawList()->AddRectFilledMultiColor({x + 1, foot - fade}, {x + width - 1, foot},
                                                        CLEAR, CLEAR, Color::PANEL, Color::PANEL);
  }
  ImGui::EndChild();
  ImGui::PopStyleVar();
  DrawMessage(x + padding, y + height, width - 2 * padding);
  ImGui::End();
}

void LauncherWindow::DrawMessage(float x, float bottom, float width)
{
  const Message& message = m_state->message;
  if (message.text.empty())
    return;
  const float margin = Px(8);
  const char* const end = message.text.data() + message.text.size();
  const ImVec2 size = ImGui::GetFont()->CalcTextSizeA(Px(TextSize::SMALL), FLT_MAX, width,
                                                      message.text.data(), end);
  // A long one covers the end of the section until the next action.
  const float top = bottom - std::max(Px(MESSAGE_HEIGHT), size.y + 2 * margin);
  ImGui::SetCursorScreenPos({x, top});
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

bool LauncherWindow::DrawSections()
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  const float margin = Px(size.x < Px(900) ? 18 : 30);
  const float list_width = Px(size.x < Px(900) ? 206 : 236);
  BeginScreen();
  HandleShortcuts();
  const float fade = margin + list_width + Px(280);
  ImGui::GetWindowDrawList()->AddRectFilledMultiColor(
      {0, 0}, {fade, size.y}, IM_COL32(8, 9, 15, 245), IM_COL32(8, 9, 15, 0), IM_COL32(8, 9, 15, 0),
      IM_COL32(8, 9, 15, 245));

  bool leave = false;
  DrawList(margin, margin, list_width, size.y - margin, &leave);
  const float panel_x = margin + list_width + Px(22);
  DrawPanel(panel_x, margin, std::min(size.x - margin - panel_x, Px(860)), size.y - 2 * margin);
  m_picker.Draw();
  ImGui::End();
  return !leave;
}

std::optional<int> LauncherWindow::FollowSession(RunnerSession* session, bool close)
{
  if (close)
    session->Stop();
  switch (session->Poll())
  {
    case RunnerSession::State::Starting:
      m_window.BeginFrame();
      DrawLoadingScreen();
      m_window.EndFrame();
      break;
    case RunnerSession::State::Running:
      if (m_hidden)
        break;
      // The game reads the gamepads from now on.
      CloseGamepads();
      m_window.SetVisible(false);
      m_hidden = true;
      break;
    case RunnerSession::State::Ended:
      const std::string failure = session->GetFailure();
      if (failure.empty())
        return 0;
      std::fprintf(stderr, "Session failed\n%s\n", failure.c_str());
      m_failure = failure;
      if (!m_gamepads_open)
        OpenGamepads();
      if (std::exchange(m_hidden, false))
        m_window.SetVisible(true);
      Widgets::FocusNext();
  }
  return std::nullopt;
}

void LauncherWindow::DrawLoadingScreen()
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  const ImVec2 middle{size.x / 2, size.y / 2};
  BeginScreen();
  ImDrawList* const list = ImGui::GetWindowDrawList();
  list->AddRectFilled({0, 0}, size, IM_COL32(8, 9, 15, 120));
  if (SDL_Texture* const logo = m_window.GetLogo())
  {
    const float width = Px(300);
    const float height = m_window.GetLogoHeight(width);
    list->AddImage(ImTextureID(std::intptr_t(logo)),
                   {middle.x - width / 2, middle.y - height - Px(30)},
                   {middle.x + width / 2, middle.y - Px(30)});
  }

  const FrontendSettings& settings = m_state->settings.Get();
  const SessionMode mode = m_state->GetSessionMode();
  const std::string text = mode == SessionMode::Solo   ? "Starting the race"
                           : mode == SessionMode::Host ? "Opening your room"
                                                       : "Joining " + settings.address;
  ImFont* const font = GetBoldFont();
  const float width = font->CalcTextSizeA(Px(TextSize::LARGE), FLT_MAX, 0, text.c_str()).x;
  list->AddText(font, Px(TextSize::LARGE), {middle.x - width / 2, middle.y + Px(6)}, Color::TEXT,
                text.c_str());

  // A light that runs along a line.
  const float half = Px(110);
  const float y = middle.y + Px(52);
  list->AddRectFilled({middle.x - half, y}, {middle.x + half, y + Px(3)}, Color::LINE, Px(2));
  const float part = float(std::fmod(ImGui::GetTime() * 0.8, 1.0));
  const float from = middle.x - half + 2 * half * std::max(part * 1.4f - 0.4f, 0.0f);
  const float to = middle.x - half + 2 * half * std::min(part * 1.4f, 1.0f);
  list->AddRectFilled({from, y}, {to, y + Px(3)}, Color::ACCENT, Px(2));
  ImGui::End();
}

bool LauncherWindow::DrawFailure()
{
  const ImVec2 size = ImGui::GetMainViewport()->Size;
  const ImVec2 panel{std::min(size.x - Px(48), Px(720)), std::min(size.y - Px(48), Px(460))};
  const ImVec2 start{(size.x - panel.x) / 2, (size.y - panel.y) / 2};
  const float padding = Px(28);
  BeginScreen();
  DrawPanelGround(start, {start.x + panel.x, start.y + panel.y});
  ImGui::SetCursorPos({start.x + padding, start.y + padding});
  ImGui::BeginChild("failure", {panel.x - 2 * padding, panel.y - 2 * padding - Px(60)},
                    ImGuiChildFlags_NavFlattened);
  Widgets::Text("Session failed", Color::TEXT, TextSize::TITLE, GetBoldFont());
  Widgets::Gap(8);
  Widgets::Text(*m_failure, Color::TEXT, TextSize::BODY);
  ImGui::EndChild();
  ImGui::SetCursorPos({start.x + padding, start.y + panel.y - padding - ImGui::GetFrameHeight()});
  const bool seen = Widgets::Button("Close");
  ImGui::End();
  return seen;
}
}  // namespace Launcher
