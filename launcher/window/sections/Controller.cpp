/*
 * Draws who drives with which device, the button options and the steering wheel. Rows are drawn
 * from the settings and the ControllerState, and a change goes through the ControllerState rather
 * than straight into the settings. Finding a button or an axis takes more than one frame: a press
 * on the row starts it with the current time, the row shows "Waiting..." while it runs, and
 * another press cancels it.
 */
#include <algorithm>
#include <chrono>
#include <vector>

#include <imgui.h>

#include "launcher/controllers/ControllerProfile.h"
#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
void DrawPlayers(ControllerState* controllers, const FrontendSettings& settings)
{
  // A copy, so the rows of this frame stay consistent even when SetDevice changes the assignment
  // in the middle of the loop.
  const std::vector<std::string> devices = controllers->GetDevices();

  // One row more than there are devices in use, so that another player can join, but no more than
  // PLAYERS. Two devices give three rows.
  const std::size_t rows = std::min(devices.size() + 1, ControllerState::PLAYERS);
  for (std::size_t player = 0; player < rows; ++player)
  {
    const std::vector<std::string> choices = controllers->GetDeviceChoices(player);
    // Only the extra row can be dropped here, when each device that it could offer belongs to a
    // player already. No choices at all count as that too.
    if (player == devices.size() &&
        std::ranges::all_of(choices, [&](const std::string& device)
                            { return std::ranges::count(devices, device) != 0; }))
    {
      break;  // there is nothing left to drive with
    }
    std::vector<std::string> labels;
    for (const std::string& device : choices)
    {
      labels.push_back(controllers->GetName(device) +
                       (controllers->IsConnected(device) ? "" : " - not connected"));
    }
    int chosen = -1;
    if (player < devices.size())
      chosen = int(std::ranges::find(choices, devices[player]) - choices.begin());
    // Player 1 can't be removed, and the extra row has no device to give up.
    const bool can_leave = player > 0 && player < devices.size();
    if (can_leave)
      labels.push_back("Nobody");
    const std::string label = "Player " + std::to_string(player + 1);
    // With the wheel on, player 1 is taken by it and the row is locked. BeginDisabled needs its
    // EndDisabled even when the condition is false.
    ImGui::BeginDisabled(player == 0 && settings.steering_wheel);
    const bool changed = Widgets::Choice(label.c_str(), label, {}, labels, &chosen, "Nobody");
    ImGui::EndDisabled();
    if (changed)
    {
      // "Nobody" comes behind the devices and has no entry in choices. With two devices, 0 and 1
      // name a device, while 2 becomes the empty text that frees the place.
      controllers->SetDevice(player,
                             chosen == int(choices.size()) ? "" : choices[std::size_t(chosen)]);
    }
  }
}

// Draws one of three forms of the row: waiting for a press, keyboard only, or gamepad. They share
// the id "z", so the focus stays on the row when one form replaces another.
void DrawZButton(ControllerState* controllers, const FrontendSettings& settings)
{
  const auto now = std::chrono::steady_clock::now();
  if (controllers->IsDetectingZ())
  {
    if (Widgets::ActionRow("z", "Z button",
                           "Press the button or trigger for Z, or wait to keep the old one.",
                           "Waiting...", Color::ACCENT))
      controllers->CancelDetection();
    return;
  }
  // Holds only when the keyboard is the sole device. With a gamepad beside it, the gamepad's row
  // below is shown.
  if (controllers->GetDevices() == std::vector{std::string(KEYBOARD_DEVICE)})
  {
    if (Widgets::ActionRow("z", "Z button", "On the keyboard, D is the Z button.", "D",
                           Color::ACCENT))
      controllers->StartZDetection(now);
    return;
  }
  const bool is_default = settings.z_button.empty();
  if (Widgets::ActionRow("z", "Z button", "Select this, then press a button of your gamepad.",
                         is_default ? "Shoulder buttons, Back" : settings.z_button, Color::ACCENT,
                         is_default ? 0 : Widgets::CROSS_ROOM))
    controllers->StartZDetection(now);
  // Has to be read before the cross is drawn, since GetItemID gives the last item. The cross is
  // drawn only for a button other than the default, so the focus is handed to the row before the
  // cross goes.
  const ImGuiID row = ImGui::GetItemID();
  if (!is_default && Widgets::Cross("z default", "Back to the default"))
  {
    controllers->ResetZButton();
    Widgets::PassFocusTo(row);
  }
}

// The axis is a pointer to a member of the settings. It serves both to read the saved axis and to
// tell the ControllerState which one to detect, so one function does for all three rows.
void DrawAxis(ControllerState* controllers, const FrontendSettings& settings,
              ControllerState::Axis axis, const char* label, const char* help)
{
  const ConnectedPad* const wheel = controllers->GetWheel();
  const bool detecting = controllers->IsDetecting(axis);
  if (Widgets::ActionRow(label, label, help, detecting ? "Waiting..." : settings.*axis,
                         Color::ACCENT))
  {
    if (detecting)
      controllers->CancelDetection();
    else
      controllers->StartAxisDetection(axis, std::chrono::steady_clock::now());
  }
  // How far it is turned or pressed now.
  const ImVec2 start = ImGui::GetItemRectMin();
  // Both corners belong to the last item, so no other item may be drawn between the row and these
  // calls.
  const ImVec2 end = ImGui::GetItemRectMax();
  const float part = wheel ? GetAxisPosition(settings.*axis, wheel->axes) : 0;
  if (part < 0.02f)
    return;
  // The bar lies on the lower edge of the row, 8 in from both sides. Taking Px(n) as n, a row 416
  // wide leaves 400 for it, and a part of 0.5 fills 200.
  ImGui::GetWindowDrawList()->AddRectFilled(
      {start.x + Px(8), end.y - Px(3)},
      {start.x + Px(8) + (end.x - start.x - Px(16)) * part, end.y}, Color::ACCENT, Px(1.5f));
}

void DrawWheel(ControllerState* controllers, const FrontendSettings& settings)
{
  if (Widgets::Switch("wheel", "Drive with a steering wheel",
                      "Experimental. The wheel is player 1.", settings.steering_wheel))
    controllers->SetWheel(!settings.steering_wheel);
  if (!settings.steering_wheel)
    return;

  std::vector<std::string> devices, labels;
  // Stays -1 when the saved wheel is not among the connected pads. Devices and labels grow
  // together, so one index fits both.
  int chosen = -1;
  for (const ConnectedPad& pad : controllers->GetPads())
  {
    if (pad.device == settings.wheel_device)
      chosen = int(devices.size());
    devices.push_back(pad.device);
    labels.push_back(controllers->GetName(pad.device));
  }
  const std::string missing = controllers->GetName(settings.wheel_device) + " - not connected";
  if (Widgets::Choice("wheel device", "Wheel", {}, labels, &chosen, missing))
    controllers->SetWheelDevice(devices[std::size_t(chosen)]);
  // Without a connected wheel there is no axis to detect, so these three rows are locked. The
  // force feedback switch comes after EndDisabled and can still be used.
  ImGui::BeginDisabled(!controllers->GetWheel());
  DrawAxis(controllers, settings, &FrontendSettings::wheel_steering, "Steering",
           "Select this, then turn the wheel to the right.");
  DrawAxis(controllers, settings, &FrontendSettings::wheel_gas, "Accelerate",
           "Select this, then press the pedal.");
  DrawAxis(controllers, settings, &FrontendSettings::wheel_brake, "Brake",
           "Select this, then press the pedal.");
  ImGui::EndDisabled();
  if (Widgets::Switch("force", "Reverse the force feedback",
                      "If the wheel pulls away from the middle instead of towards it.",
                      settings.wheel_force_reverse))
    controllers->SetWheelReverse(!settings.wheel_force_reverse);
}
}  // namespace

void DrawController(SectionContext* context)
{
  ControllerState* const controllers = &context->state->controllers;
  const FrontendSettings& settings = context->state->settings.Get();
  DrawPlayers(controllers, settings);

  Widgets::Heading("Buttons");
  if (Widgets::Switch("boost", "Boost on X", "Swaps the X and Y buttons.", settings.boost_on_x))
    controllers->SetBoostOnX(!settings.boost_on_x);
  DrawZButton(controllers, settings);
  if (Widgets::ActionRow("reset", "Set the controls up anew",
                         "Back to the standard buttons. A GCPadNew.ini of your own is kept as "
                         "GCPadNew.ini.bak."))
    controllers->ResetProfile();

  Widgets::Heading("Steering wheel");
  DrawWheel(controllers, settings);
}
}  // namespace Launcher
