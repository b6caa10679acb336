/*
 * Rebuilds the links in a game's two Load folders from the mod list, then reports what those
 * folders hold. Old links are removed before new ones are made, so a mod that was switched off
 * disappears. The folders are examined only after linking, and real folders lying there count too.
 * If a link can't be made, the function returns early with both output flags unset and the links
 * made so far in place.
 */
#include "launcher/mods/ModActivation.h"

#include "launcher/Failure.h"
#include "launcher/FreePath.h"
#include "launcher/mods/GraphicsModConfig.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// Real folders that someone put there stay, and so does whatever a link points at.
void PrepareLoadFolder(const fs::path& folder)
{
  std::error_code ignored;
  fs::create_directories(folder, ignored);

  // The links are collected first, because it is unspecified whether a running iteration notices
  // entries removed from its folder.
  std::vector<fs::path> links;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored))
  {
    if (entry.is_symlink(ignored))
      links.push_back(entry.path());
  }
  for (const fs::path& link : links)
    fs::remove(link, ignored);
}
}  // namespace

bool LinkModFolders(const fs::path& user_directory, std::string_view disc_id,
                    const std::vector<ModEntry>& entries, bool* custom_textures,
                    bool* graphics_mods, std::string* error)
{
  const fs::path textures_folder = GetTexturesLoadFolder(user_directory, disc_id);
  const fs::path graphics_folder = GetGraphicModsLoadFolder(user_directory, disc_id);
  PrepareLoadFolder(textures_folder);
  PrepareLoadFolder(graphics_folder);

  for (const ModEntry& entry : entries)
  {
    std::error_code failure;
    if (!entry.enabled || entry.in_load_folder || !fs::is_directory(entry.path, failure))
      continue;

    // A path that ends in a separator has no last component to name the link after.
    const fs::path mod =
        fs::absolute(entry.path.has_filename() ? entry.path : entry.path.parent_path());
    const fs::path& folder = entry.kind == ModKind::TexturePack ? textures_folder : graphics_folder;
    fs::create_directory_symlink(mod, MakeUniqueLinkPath(folder, mod.filename()), failure);
    if (failure)
    {
      const bool no_links = failure == std::errc::operation_not_permitted ||
                            failure == std::errc::operation_not_supported ||
                            failure == std::errc::function_not_supported;
      return Fail(error, "can't link " + entry.path.string() + " into " + folder.string() + ": " +
                             (no_links ? "the drive knows no links. Move the mod there instead."
                                       : failure.message()));
    }
  }

  // `is_empty` also returns false on an error, which alone would read as "has textures"; the
  // second test rules that out.
  std::error_code unreadable;
  *custom_textures = !fs::is_empty(textures_folder, unreadable) && !unreadable;

  std::vector<std::string> faults;
  // The empty system folder limits this to the user's mods, so the list's entries for system mods
  // keep their state.
  std::vector<GraphicsModEntry> mods =
      CollectGraphicsModEntries(user_directory, {}, disc_id, &faults);
  for (const std::string& fault : error ? faults : std::vector<std::string>())
    *error += (error->empty() ? "" : "\n") + fault;
  *graphics_mods = !mods.empty();
  if (mods.empty())
    return true;
  // Whatever is found here is wanted: links exist only for enabled mods, and a mod in the Load
  // folder itself is switched off by moving it out.
  for (GraphicsModEntry& mod : mods)
    mod.enabled = true;
  return WriteGraphicsModConfig(user_directory, disc_id, mods, error);
}
}  // namespace Launcher
