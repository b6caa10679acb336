/*
 * Keeps the list of mods for the current game and links them whenever it changes. Each edit is a
 * callback that Apply runs on a copy of the list; only if it succeeds does the copy become the
 * list and go to ApplyMods. SetGame has to come first, since the list is loaded and applied by
 * disc ID.
 */
#include "launcher/window/state/ModsState.h"

#include <utility>

#include "launcher/mods/ModChoices.h"

namespace Launcher
{
bool ModsState::Apply(const Change& change)
{
  return m_settings->Run(
      [&](FrontendSettings* settings, std::string* error)
      {
        std::vector<ModEntry> entries = m_entries;
        if (!change(&entries, error))
          return false;
        // The list is what the player asked for, even if not all of it could be linked.
        m_entries = std::move(entries);
        // This follows the new list at once, because IsFound uses the same index for m_found as
        // for m_entries.
        LookForFolders();
        return ApplyMods(m_settings->GetUserDirectory(), m_disc_id, m_entries, settings, error);
      });
}

void ModsState::LookForFolders()
{
  m_found.clear();
  for (const ModEntry& entry : m_entries)
  {
    // With an error code, a folder that can't be read counts as missing instead of throwing.
    std::error_code unreadable;
    m_found.push_back(std::filesystem::is_directory(entry.path, unreadable));
  }
}

void ModsState::SetGame(std::string_view disc_id)
{
  if (m_disc_id == disc_id)
    return;
  // The ID is set before Load, which reads the list by it. Clearing first keeps the old game's
  // mods from showing if that fails.
  m_disc_id = disc_id;
  m_entries.clear();
  m_found.clear();
  m_loaded = false;
  Load();
}

bool ModsState::Load()
{
  if (!m_loaded)
  {
    Apply(
        [this](std::vector<ModEntry>* entries, std::string* error)
        {
          *entries = LoadModList(m_settings->GetUserDirectory(), m_disc_id, error);
          // An error text means that the list wasn't read. Returning false then keeps Apply from
          // going on with an empty list.
          m_loaded = error->empty();
          return m_loaded;
        });
  }
  return m_loaded;
}

bool ModsState::Add(const std::filesystem::path& folder)
{
  // Adding to a list that wasn't read would put the new mod in place of all the others, so it has
  // to load first.
  return Load() &&
         Apply([&](std::vector<ModEntry>* entries, std::string* error)
               { return AddModFolder(m_settings->GetUserDirectory(), folder, entries, error); });
}

bool ModsState::SwitchEntry(ModEntry* entry, bool enabled, std::string* text)
{
  // Noted beforehand, because SwitchMod gets the entry to change.
  const bool moves = entry->in_load_folder && !enabled;
  if (!SwitchMod(m_settings->GetUserDirectory(), entry, enabled, text))
    return false;
  if (moves)
    *text = "The folder is now " + entry->path.string();
  return true;
}

void ModsState::Switch(std::size_t index, bool enabled)
{
  Apply([&](std::vector<ModEntry>* entries, std::string* error)
        { return SwitchEntry(&(*entries)[index], enabled, error); });
}

void ModsState::Remove(std::size_t index)
{
  Apply(
      [&](std::vector<ModEntry>* entries, std::string* error)
      {
        // One that lies in the Load folder would be found there again.
        if (!SwitchEntry(&(*entries)[index], false, error))
          return false;
        // Erased only after the switch, which still needs the entry; a failed switch keeps it
        // listed.
        entries->erase(entries->begin() + std::ptrdiff_t(index));
        return true;
      });
}
}  // namespace Launcher
