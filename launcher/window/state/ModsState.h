#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/mods/ModLibrary.h"
#include "launcher/window/state/SettingsState.h"

namespace Launcher
{
/// The mods of the game that is played.
class ModsState
{
public:
  explicit ModsState(SettingsState* settings) : m_settings(settings) {}

  /// Reads and links the mods of another game; does nothing for the same one.
  void SetGame(std::string_view disc_id);
  /// Tries again if the list could not be read. Until then `Get` is empty, which must not be saved.
  bool Load();

  const std::vector<ModEntry>& Get() const { return m_entries; }
  /// Whether the mod's folder was there at the last look. A sleeping disk can take seconds to
  /// answer, so the window looks when the list is opened or changed, not at every frame.
  bool IsFound(std::size_t index) const { return m_found[index]; }
  void LookForFolders();
  bool Add(const std::filesystem::path& folder);
  void Switch(std::size_t index, bool enabled);
  /// Takes it from the list. The folder stays, unless it lies in a Load folder: then it moves to
  /// `Mods`, and the message says so.
  void Remove(std::size_t index);

private:
  using Change = std::function<bool(std::vector<ModEntry>* entries, std::string* error)>;
  bool Apply(const Change& change);
  bool SwitchEntry(ModEntry* entry, bool enabled, std::string* text);

  SettingsState* m_settings;
  std::string m_disc_id;
  bool m_loaded = false;
  std::vector<ModEntry> m_entries;
  std::vector<bool> m_found;  // for each entry
};
}  // namespace Launcher
