#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

#include "launcher/window/widgets/Theme.h"

struct ImRect;

namespace Launcher
{
/// The controls of the window. Each takes the whole width, and says in a line of its own what isn't
/// self-evident. Texts may come from outside.
namespace Widgets
{
void Text(std::string_view text, ImU32 color = Color::TEXT, float size = TextSize::BODY,
          ImFont* font = nullptr);
/// On one line, with an ellipsis where it doesn't fit.
void ClippedText(const ImRect& area, std::string_view text, ImU32 color = Color::TEXT,
                 float size = TextSize::BODY, ImFont* font = nullptr);
/// The end of a path that fits into `width`, after an ellipsis where the start is missing.
std::string ShortenPath(const std::string& path, float width, float size);
void Heading(std::string_view text);
void Gap(float height);

/// The one large button of a section.
bool PrimaryButton(const char* id, std::string_view label, std::string_view detail = {});
/// Takes the place of a `PrimaryButton` of the same id while work goes on. Returns true when the
/// player cancels it.
bool ProgressCard(const char* id, std::string_view text, float part, std::string_view amount);
bool Button(const char* label, float width = 0);

/// A line with something to do on the whole of it. Returns true when it is pressed; `value` stands
/// at its right end. `room` stays free beside it, for a `Cross`.
bool ActionRow(const char* id, std::string_view label, std::string_view help,
               std::string_view value = {}, ImU32 value_color = Color::MUTED, float room = 0);
/// A grey line that does nothing, with the reason at its right end. It takes the focus, so that
/// someone without a mouse can read on.
void UnavailableRow(const char* id, std::string_view label, std::string_view help,
                    std::string_view reason);
/// Returns true when the player switches it.
bool Switch(const char* id, std::string_view label, std::string_view help, bool on, float room = 0);
constexpr float CROSS_ROOM = 54;
/// A small button behind the last control.
bool Cross(const char* id, const char* tooltip);
/// Returns true when the player picks another option, which `chosen` then tells. It may be -1 at
/// first; `shown` is the text then.
bool Choice(const char* id, std::string_view label, std::string_view help,
            std::span<const std::string> options, int* chosen, std::string_view shown = {});
/// Returns true once the player has finished a change of `text`. Someone with a gamepad in hand
/// gets letters on the screen.
bool TextField(const char* id, std::string_view label, std::string_view help, std::string* text,
               std::size_t longest, bool digits_only = false);

/// An imgui window that fills the launcher's. End it with `ImGui::End`.
void BeginScreen();
/// The dark ground on which texts stand.
void DrawPanel(ImVec2 from, ImVec2 to);
/// A dialog in the middle of the window, `size` large; without a height it is as high as it must
/// be. Call `EndDialog` when it is open.
bool BeginDialog(const char* id, ImVec2 size);
void EndDialog();

/// Whether the player's last input came from a gamepad.
void SetGamepadInUse(bool in_use);
/// The next control gets the focus.
void FocusNext();
/// The last control gets it.
void FocusLast();
/// Another control of this window gets it, since the one that has it will be gone.
void PassFocusTo(ImGuiID control);
/// Whether a key is pressed that isn't meant for something else: a gamepad's may be.
bool IsPressed(std::initializer_list<ImGuiKey> any_of, bool repeat = false);
/// Whether the player wants out of what is shown.
bool IsBackPressed();
/// Marks the last control if it has the focus. Those above do it themselves.
void DrawFocus(ImU32 color = Color::ACCENT);
}  // namespace Widgets
}  // namespace Launcher
