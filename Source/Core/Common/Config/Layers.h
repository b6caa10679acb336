#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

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

/// Reads each system's file from the user directory into the base layer.
void LoadLayers();
/// Saves every layer that has a file, then notifies.
void SaveAllLayers();
/// Forgets all values (tests).
void ClearLayers();

/// Writes a value; the change callbacks run only when it differs from the old one.
template <typename T>
void SetOnLayer(LayerKind layer, const Setting<T>& setting, const std::type_identity_t<T>& value);

/// `callback` runs after every change, on the changing thread and without a lock held that a
/// setting needs. After removal has returned it no longer runs.
u64 AddChangeCallback(std::function<void()> callback);
void RemoveChangeCallback(u64 id);

/// Callbacks that want the CPU thread: it calls `RunCpuThreadCallbacks` at a safe point.
u64 AddCpuThreadCallback(std::function<void()> callback);
void RemoveCpuThreadCallback(u64 id);
void RunCpuThreadCallbacks();

/// The running game's id; empty without one.
std::string GetGameId();
void SetGameId(std::string id);

bool GetDebugModeEnabled();
}  // namespace Config
