#pragma once

#include <chrono>
#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "launcher/controllers/WheelAxes.h"
#include "launcher/controllers/ZButtonDetection.h"
#include "launcher/window/state/SettingsState.h"

namespace Launcher
{
/// What the window knows of a gamepad or wheel that is plugged in.
struct ConnectedPad
{
  std::string name;               // for the player
  std::string device;             // for the settings and the profile
  bool is_gamepad = true;         // else a wheel
  std::vector<std::string> held;  // inputs that are down
  std::vector<float> axes;
};

/// Who drives with what.
class ControllerState
{
public:
  using Time = std::chrono::steady_clock::time_point;
  static constexpr std::size_t PLAYERS = 4;

  ControllerState(SettingsState* settings, Message* message);

  /// Each frame, with what is plugged in and pressed now. Ends a detection that found something.
  void Update(std::vector<ConnectedPad> pads, Time now);
  const std::vector<ConnectedPad>& GetPads() const { return m_pads; }
  bool IsConnected(std::string_view device) const;
  /// For the player. Equal gamepads are told apart by a number.
  std::string GetName(std::string_view device) const;

  /// The device of each player. Someone who chose none, or whose gamepads are all unplugged, gets
  /// what is there.
  std::vector<std::string> GetDevices() const;
  /// Those that a player can have. What is unplugged stays while it has a player.
  std::vector<std::string> GetDeviceChoices(std::size_t player) const;
  /// Without a device the player leaves, and those behind move up. A device that another player has
  /// is swapped, but for the wheel: it is the first player's.
  void SetDevice(std::size_t player, const std::string& device);
  void SetBoostOnX(bool boost_on_x);
  /// Writes the profile anew.
  void ResetProfile();
  /// Those of a race. A gamepad that starts it without having a player takes the keyboard's place.
  std::vector<std::string> GetRaceDevices(std::string_view starting_device) const;
  /// Writes the profile for them, if any of them is there.
  bool PrepareRace(std::string_view starting_device);

  // The Z button: whichever gamepad has its input pressed first.
  void StartZDetection(Time now);
  void ResetZButton();
  bool IsDetectingZ() const { return !m_z_detections.empty(); }

  // The wheel
  void SetWheel(bool enabled);
  void SetWheelDevice(const std::string& device);
  void SetWheelReverse(bool reverse);
  /// Null when the wheel is not plugged in.
  const ConnectedPad* GetWheel() const;
  using Axis = std::string FrontendSettings::*;
  void StartAxisDetection(Axis axis, Time now);
  bool IsDetecting(Axis axis) const { return m_axis_detection.IsRunning() && m_axis == axis; }

  bool IsDetecting() const { return IsDetectingZ() || m_axis_detection.IsRunning(); }
  void CancelDetection();

private:
  bool IsWheelOfAnother(std::size_t player, std::string_view device) const;
  /// What someone without a device drives with.
  std::string GetSpareDevice() const;
  void PollZDetection(Time now);
  void PollAxisDetection(Time now);
  void ChangeWheel(const std::function<void(FrontendSettings*)>& change);
  bool WriteProfile(const std::vector<std::string>& devices);

  SettingsState* m_settings;
  Message* m_message;
  std::vector<std::string> m_found_devices;  // of the profile at the start, until someone chooses
  std::vector<ConnectedPad> m_pads;
  std::vector<std::pair<std::string, ZButtonDetection>> m_z_detections;  // one for each device
  AxisDetection m_axis_detection;
  Axis m_axis = nullptr;
};
}  // namespace Launcher
