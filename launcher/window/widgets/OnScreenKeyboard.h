#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Launcher
{
/// Letters to press with a gamepad. There is one at a time, and only the thread that draws uses it.
namespace OnScreenKeyboard
{
/// Opens it for the current imgui id.
void Open(std::string_view text);
/// Draws it while it is open. True once the player is done; `text` is what was typed then.
bool Draw(std::string_view title, std::string* text, std::size_t longest);
}  // namespace OnScreenKeyboard
}  // namespace Launcher
