/*
 * Carries out the player's changes to the mod list. Adding and switching alter the entries in
 * memory, though switching off may also move a folder on disk; ApplyMods then saves the list,
 * rebuilds the links and stores the resulting flags. It has to follow such a change, or the saved
 * list and the links stay as they were.
 */
#include "launcher/mods/ModChoices.h"

#include <algorithm>

#include "Common/Files/FolderWalk.h"
#include "launcher/Failure.h"
#include "launcher/mods/ModActivation.h"

namespace Launcher
{
namespace fs = std::filesystem;

bool ApplyMods(const fs::path& user_directory, std::string_view disc_id,
               const std::vector<ModEntry>& entries, FrontendSettings* settings, std::string* error)
{
  // Works on a copy, so the caller's settings stay as they were if a step fails.
  FrontendSettings changed = *settings;
  if (!SaveModList(user_directory, entries, error) ||
      !LinkModFolders(user_directory, disc_id, entries, &changed.custom_textures,
                      &changed.graphics_mods, error))
  {
    return false;
  }
  if (changed == *settings)
    return true;
  if (!SaveFrontendSettings(user_directory, changed, error))
    return false;
  *settings = std::move(changed);
  return true;
}

bool AddModFolder(const fs::path& user_directory, const fs::path& folder,
                  std::vector<ModEntry>* entries, std::string* error)
{
  // "/mods/a/../b/" becomes "/mods/b/", and without its last separator "/mods/b".
  fs::path mod = fs::absolute(folder).lexically_normal();
  if (!mod.has_filename())
    mod = mod.parent_path();  // it ended in a separator
  const std::string name = mod.filename();

  // The saved list has one line for each mod, so a line break would cut the path in two.
  if (mod.native().find('\n') != std::string::npos)
    return Fail(error, "The path of that folder has a line break in it: rename the folder first.");

  // Links are resolved for the comparison, and the weak form also accepts a Load folder that
  // doesn't exist yet.
  const fs::path real_mod = fs::weakly_canonical(mod);
  const fs::path load_folder = fs::weakly_canonical(user_directory / "Load");
  if (Common::IsSameOrInside(load_folder, real_mod))
    return Fail(error, "That folder contains Pelorin's Load folder.");
  if (Common::IsSameOrInside(real_mod, load_folder))
    return Fail(error, "That folder is already installed in Pelorin's Load folder.");

  const bool is_listed =
      std::ranges::any_of(*entries,
                          [&](const ModEntry& entry)
                          {
                            std::error_code unreadable;
                            // `equivalent` also recognises the same folder under another path; if
                            // it fails, it returns false and the entry counts as different.
                            return entry.path == mod || fs::equivalent(entry.path, mod, unreadable);
                          });
  if (is_listed)
    return Fail(error, name + " is already in the list.");

  const ModDetection detection = DetectModKind(mod);
  if (!detection.found)
  {
    return Fail(error,
                "No mod found in " + name + ": expected tex1_*.dds/.png files or a metadata.json.");
  }
  entries->push_back({mod, detection.kind, true, false});
  return true;
}

bool SwitchMod(const fs::path& user_directory, ModEntry* entry, bool enabled, std::string* error)
{
  // Such a mod has no link that could be left out, so it is off only once its folder is gone from
  // there. If the move fails, the entry stays enabled.
  if (!enabled && entry->in_load_folder && !MoveModIntoLibrary(user_directory, entry, error))
    return false;
  entry->enabled = enabled;
  return true;
}
}  // namespace Launcher
