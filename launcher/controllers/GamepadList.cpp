/*
 * Keeps SDL's joysticks open and reports what is pressed on them, in the words of a profile.
 * Update opens what is plugged in, has MakeGamepadDeviceTexts name the devices, puts the new list
 * in place of the old one and closes the old handles. GetHeldInputs and GetAxes read through the
 * handles of their entry, so a copy of an entry is of use only until the next Update or Close.
 */
#include "launcher/controllers/GamepadList.h"

#include <algorithm>
#include <memory>
#include <string_view>

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_joystick.h>
#include <SDL3/SDL_stdinc.h>

#include "launcher/controllers/ControllerProfile.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
struct ButtonName
{
  SDL_GamepadButton button;
  std::string_view name;
};
constexpr ButtonName BUTTON_NAMES[] = {
    {SDL_GAMEPAD_BUTTON_SOUTH, "Button S"},
    {SDL_GAMEPAD_BUTTON_EAST, "Button E"},
    {SDL_GAMEPAD_BUTTON_WEST, "Button W"},
    {SDL_GAMEPAD_BUTTON_NORTH, "Button N"},
    {SDL_GAMEPAD_BUTTON_BACK, "Back"},
    {SDL_GAMEPAD_BUTTON_GUIDE, "Guide"},
    {SDL_GAMEPAD_BUTTON_START, "Start"},
    {SDL_GAMEPAD_BUTTON_LEFT_STICK, "Thumb L"},
    {SDL_GAMEPAD_BUTTON_RIGHT_STICK, "Thumb R"},
    {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER, "Shoulder L"},
    {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, "Shoulder R"},
    {SDL_GAMEPAD_BUTTON_DPAD_UP, "Pad N"},
    {SDL_GAMEPAD_BUTTON_DPAD_DOWN, "Pad S"},
    {SDL_GAMEPAD_BUTTON_DPAD_LEFT, "Pad W"},
    {SDL_GAMEPAD_BUTTON_DPAD_RIGHT, "Pad E"},
    {SDL_GAMEPAD_BUTTON_MISC1, "Misc 1"},
    {SDL_GAMEPAD_BUTTON_RIGHT_PADDLE1, "Paddle 1"},
    {SDL_GAMEPAD_BUTTON_LEFT_PADDLE1, "Paddle 2"},
    {SDL_GAMEPAD_BUTTON_RIGHT_PADDLE2, "Paddle 3"},
    {SDL_GAMEPAD_BUTTON_LEFT_PADDLE2, "Paddle 4"},
    {SDL_GAMEPAD_BUTTON_TOUCHPAD, "Touchpad"},
};

void CloseEntries(const std::vector<GamepadList::Entry>& entries)
{
  for (const GamepadList::Entry& entry : entries)
  {
    // A gamepad's joystick belongs to the gamepad and goes with it, so just one of the two is
    // closed.
    if (entry.gamepad)
      SDL_CloseGamepad(entry.gamepad);
    else
      SDL_CloseJoystick(entry.joystick);
  }
}
}  // namespace

std::vector<std::string> GamepadList::Entry::GetHeldInputs() const
{
  constexpr Sint16 HALF_WAY = SDL_JOYSTICK_AXIS_MAX / 2;
  std::vector<std::string> held;
  // Without a layout there are only numbers, counted from 0.
  if (!gamepad)
  {
    for (int i = 0; i < SDL_GetNumJoystickButtons(joystick); ++i)
    {
      if (SDL_GetJoystickButton(joystick, i))
        held.push_back("Button " + std::to_string(i));
    }
    return held;
  }
  for (const ButtonName& entry : BUTTON_NAMES)
  {
    if (SDL_GetGamepadButton(gamepad, entry.button))
      held.emplace_back(entry.name);
  }
  // Triggers are axes in SDL. The axis maximum is 32767, so one counts as held above 16383.
  if (SDL_GetGamepadAxis(gamepad, SDL_GAMEPAD_AXIS_LEFT_TRIGGER) > HALF_WAY)
    held.push_back("Trigger L");
  if (SDL_GetGamepadAxis(gamepad, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER) > HALF_WAY)
    held.push_back("Trigger R");
  return held;
}

std::vector<float> GamepadList::Entry::GetAxes() const
{
  std::vector<float> axes;
  for (int i = 0; i < SDL_GetNumJoystickAxes(joystick); ++i)
  {
    const float value = float(SDL_GetJoystickAxis(joystick, i)) / SDL_JOYSTICK_AXIS_MAX;
    // The lowest value is -32768, which divided by 32767 falls just below -1.
    axes.push_back(std::max(value, -1.0f));
  }
  return axes;
}

void GamepadList::Update()
{
  int count = 0;
  // The caller has to free SDL's list. It is null on failure; the loop is then skipped and the new
  // list is empty.
  const std::unique_ptr<SDL_JoystickID, decltype(&SDL_free)> ids(SDL_GetJoysticks(&count),
                                                                 &SDL_free);
  std::vector<Entry> entries;
  std::vector<std::string> names;
  for (int i = 0; ids && i < count; ++i)
  {
    const SDL_JoystickID id = ids.get()[i];
    SDL_Gamepad* const gamepad = SDL_IsGamepad(id) ? SDL_OpenGamepad(id) : nullptr;
    // What can't be opened as a gamepad is tried as a plain joystick.
    SDL_Joystick* const joystick = gamepad ? SDL_GetGamepadJoystick(gamepad) : SDL_OpenJoystick(id);
    if (!joystick)
      continue;  // gone again, or without access
    const char* const name = SDL_GetJoystickNameForID(id);
    names.push_back(TrimAscii(name ? name : ""));
    // The device stays empty for now, as its number depends on the other names. Names and entries
    // grow together, so index i below means the same pad in both.
    entries.push_back({names.back(), {}, joystick, gamepad});
  }
  const std::vector<std::string> devices = MakeGamepadDeviceTexts(names);
  for (std::size_t i = 0; i < entries.size(); ++i)
    entries[i].device = devices[i];

  // SDL counts how often each is open, so those that stay are not interrupted.
  std::swap(m_entries, entries);
  // After the swap these are the old entries.
  CloseEntries(entries);
}

void GamepadList::Close()
{
  CloseEntries(m_entries);
  // The destructor calls Close again, and an empty list keeps it from closing a handle twice.
  m_entries.clear();
}
}  // namespace Launcher
