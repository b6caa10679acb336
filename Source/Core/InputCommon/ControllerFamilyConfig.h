#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace InputCommon
{
/// A controller of the machine, played with devices of the host.
class EmulatedController
{
public:
  virtual ~EmulatedController() = default;

  /// From 0 to 1.
  virtual void SetRumble(double strength) = 0;
};

/// The controllers of one kind, and where their mappings are kept.
class ControllerFamilyConfig
{
public:
  ControllerFamilyConfig(std::string ini_name, std::string display_name,
                         std::string profile_folder_name, std::string profile_key);

  void AddController(std::unique_ptr<EmulatedController> controller);
  /// Throws `std::out_of_range` for a port without a controller.
  EmulatedController& GetController(int index) const;
  int GetControllerCount() const { return int(m_controllers.size()); }
  bool IsControllerListEmpty() const { return m_controllers.empty(); }

  /// Of the mapping file, without ".ini".
  const std::string& GetIniName() const { return m_ini_name; }
  const std::string& GetDisplayName() const { return m_display_name; }
  const std::string& GetProfileFolderName() const { return m_profile_folder_name; }
  const std::string& GetProfileKey() const { return m_profile_key; }

private:
  std::vector<std::unique_ptr<EmulatedController>> m_controllers;  // in port order
  std::string m_ini_name;
  std::string m_display_name;
  std::string m_profile_folder_name;
  std::string m_profile_key;
};

extern ControllerFamilyConfig& g_gamecube_pads;
extern ControllerFamilyConfig& g_wii_remotes;
extern ControllerFamilyConfig& g_free_look;
extern ControllerFamilyConfig& g_game_boys;
extern ControllerFamilyConfig& g_gamecube_keyboards;
extern ControllerFamilyConfig& g_hotkeys;

/// To be held around every read and write of an emulated controller's state.
[[nodiscard]] std::unique_lock<std::mutex> LockControllerState();
}  // namespace InputCommon
