#pragma once

#include <imgui.h>

/// A window that is only looked at: as large as what it holds, and never in the way of the keys.
constexpr ImGuiWindowFlags READOUT_WINDOW_FLAGS =
    ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_AlwaysAutoResize |
    ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing | ImGuiWindowFlags_NoNav;

/// One that the mouse can't reach either.
constexpr ImGuiWindowFlags NOTICE_WINDOW_FLAGS =
    READOUT_WINDOW_FLAGS | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoMouseInputs;
