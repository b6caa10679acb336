#pragma once

#include <string>
#include <vector>

struct SDL_Gamepad;
struct SDL_Joystick;

namespace Launcher
{
/// The gamepads and steering wheels that are plugged in. For the thread that polls SDL's events.
class GamepadList
{
public:
  struct Entry
  {
    std::string name;        // for the player
    std::string device;      // for the settings and the profile
    SDL_Joystick* joystick;  // open as long as the entry is listed
    SDL_Gamepad* gamepad;    // null for a wheel or whatever else SDL has no layout of

    /// The inputs that are down now, by the names that a profile has for them.
    std::vector<std::string> GetHeldInputs() const;
    /// Where each axis stands, from -1 to 1.
    std::vector<float> GetAxes() const;
  };

  GamepadList() = default;
  ~GamepadList() { Close(); }
  GamepadList(const GamepadList&) = delete;
  GamepadList& operator=(const GamepadList&) = delete;

  /// Lists what is there now: at the start, and when SDL reports a joystick added or removed.
  void Update();
  /// Lets go of all of them. The game reads them from then on.
  void Close();

  const std::vector<Entry>& GetEntries() const { return m_entries; }

private:
  std::vector<Entry> m_entries;
};
}  // namespace Launcher
