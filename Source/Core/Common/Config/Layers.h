#pragma once

#include <functional>
#include <map>
#include <string>
#include <type_traits>

#include "Common/Config/Setting.h"

namespace Config
{
/// The highest layer that holds a value wins.
enum class LayerKind : u8
{
  Base = 0,        // stored on disk
  CurrentRun = 6,  // gone with the process
};
constexpr std::size_t LAYER_COUNT = 7;

/// A location that owns its texts.
struct StoredLocation
{
  SettingSystem system;
  std::string section;
  std::string key;

  operator SettingLocation() const { return {system, section, key}; }
};
struct LocationLess
{
  using is_transparent = void;
  bool operator()(const SettingLocation& a, const SettingLocation& b) const { return a < b; }
};
/// The values that one layer holds, as text.
using SettingsLayer = std::map<StoredLocation, std::string, LocationLess>;

/// Reads each system's file from the user directory into the base layer, which forgets what it
/// held.
void LoadLayers();
/// Writes what `SetOnLayer` changed in the base layer into its files, then notifies. Everything
/// else in them stays as it is: the launcher edits the main file too.
void SaveAllLayers();
/// Forgets all values (tests).
void ClearLayers();

/// Writes a value; the change callbacks run only when it differs from the old one.
template <typename T>
void SetOnLayer(LayerKind layer, const Setting<T>& setting, const std::type_identity_t<T>& value);

extern template void SetOnLayer(LayerKind, const Setting<bool>&, const bool&);
extern template void SetOnLayer(LayerKind, const Setting<int>&, const int&);
extern template void SetOnLayer(LayerKind, const Setting<u16>&, const u16&);
extern template void SetOnLayer(LayerKind, const Setting<u32>&, const u32&);
extern template void SetOnLayer(LayerKind, const Setting<float>&, const float&);
extern template void SetOnLayer(LayerKind, const Setting<std::string>&, const std::string&);

/// `callback` runs after every change, on the changing thread and without a lock held that a
/// setting needs. After removal has returned it no longer runs. It must not wait for another
/// thread: the guest's CPU, say, may be changing a setting itself.
u64 AddChangeCallback(std::function<void()> callback);
void RemoveChangeCallback(u64 id);

/// Callbacks that want the CPU thread: it calls `RunCpuThreadCallbacks` at a safe point.
u64 AddCpuThreadCallback(std::function<void()> callback);
void RemoveCpuThreadCallback(u64 id);
void RunCpuThreadCallbacks();

/// The running game's id; empty without one.
std::string GetGameId();
void SetGameId(std::string id);

inline constinit const Setting<bool> DebugModeEnabled{
    {SettingSystem::Main, "Interface", "DebugModeEnabled"}, false};
bool GetDebugModeEnabled();
}  // namespace Config
