#pragma once

#include <string>

#include "launcher/window/Window.h"

namespace Launcher
{
// What fills the window around a session. Both are drawn within a frame.

/// `text` says what is being started.
void DrawLoadingScreen(const Window& window, const std::string& text, bool with_gamepad);
/// True once the player has read why the session failed.
bool DrawSessionFailure(const std::string& text);
}  // namespace Launcher
