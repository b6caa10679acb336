/*
 * Keeps the list of mods, which comes from two sources: a text file for folders elsewhere, and the
 * real folders found in the game's Load folders. Loading joins both, while saving writes only the
 * first kind, as the second is found again at the next load. Moving a mod into the library turns
 * an entry of the second kind into one of the first, so the list must be saved afterwards or the
 * mod drops out of it. Detection looks through a folder to tell texture packs from graphics mods.
 */
#include "launcher/mods/ModLibrary.h"

#include <algorithm>

#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Files/ModFolders.h"
#include "Common/Text.h"
#include "launcher/Failure.h"
#include "launcher/FreePath.h"
#include "launcher/UserFile.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

// Case matters: "tex1_a.png" counts, "tex1_a.PNG" doesn't.
bool IsTextureFile(const fs::path& file)
{
  const fs::path extension = file.extension();
  return file.filename().native().starts_with("tex1_") &&
         (extension == ".png" || extension == ".dds");
}

void AppendLoadFolder(const fs::path& folder, ModKind kind, std::vector<ModEntry>* entries)
{
  std::vector<fs::path> mods;
  std::error_code no_folder;
  // If the folder can't be opened, the error overload yields an end iterator, and nothing is
  // appended.
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, no_folder))
  {
    std::error_code unreadable;
    // The links are ours.
    if (!entry.is_symlink(unreadable) && entry.is_directory(unreadable))
      mods.push_back(entry.path());
  }
  std::ranges::sort(mods);
  for (fs::path& mod : mods)
    entries->push_back({std::move(mod), kind, true, true});
}

/// Copies a folder to another disk. On success the copy outlasts a power cut, else there is none.
void CopyToOtherDisk(const fs::path& from, const fs::path& to, std::error_code* error)
{
  // Lies beside the target, so that the rename needs no second copy and the final name never shows
  // a half-finished folder.
  const fs::path unfinished = to.parent_path() / ".morvin-tmp";
  std::error_code ignored;
  fs::remove_all(unfinished, ignored);  // a killed launcher may have left it
  fs::copy(from, unfinished, fs::copy_options::recursive | fs::copy_options::copy_symlinks, *error);
  if (!*error)
    fs::rename(unfinished, to, *error);
  // The assignment is meant: a failed flush becomes the result. The copy then goes back to its
  // unfinished name, where the cleanup below removes it.
  if (!*error && (*error = FileUtil::FlushDisk(to)))
    fs::rename(to, unfinished, ignored);
  if (*error)
    fs::remove_all(unfinished, ignored);
}
}  // namespace

std::string_view ModKindName(ModKind kind)
{
  return kind == ModKind::TexturePack ? "Texture pack" : "Graphics mod";
}

ModDetection DetectModKind(const fs::path& folder)
{
  ModDetection detection;
  Common::WalkFolder(folder,
                     [&](const fs::directory_entry& entry)
                     {
                       if (Common::IsModDescription(entry.path()))
                       {
                         // A description decides at once and ends the walk, even if textures were
                         // seen before it.
                         detection = {ModKind::GraphicsModFolder, true};
                         return false;
                       }
                       // The walk goes on after a texture, because a description may still follow
                       // and would change the kind.
                       detection.found |= IsTextureFile(entry.path());
                       return true;
                     });
  return detection;
}

fs::path GetModListPath(const fs::path& user_directory)
{
  return user_directory / "Config/morvin-mods.txt";
}

fs::path GetTexturesLoadFolder(const fs::path& user_directory, std::string_view disc_id)
{
  return user_directory / "Load/Textures" / disc_id;
}

fs::path GetGraphicModsLoadFolder(const fs::path& user_directory, std::string_view disc_id)
{
  return user_directory / "Load/GraphicMods" / disc_id;
}

std::vector<ModEntry> LoadModList(const fs::path& user_directory, std::string_view disc_id,
                                  std::string* error)
{
  std::vector<ModEntry> entries;
  std::string text;
  // When the file can't be read, the result is empty, without the mods from the Load folders
  // either.
  if (!ReadUserFile(GetModListPath(user_directory), &text, error))
    return {};
  for (const std::string& line : Common::SplitString(text, '\n'))
  {
    // The path is the rest of the line, tabs and all.
    const std::size_t kind_at = line.find('\t') + 1;
    // `npos` + 1 wraps to 0, so 0 means that a tab is missing, and the line is skipped. In
    // "on\ttextures\t/m/a" the kind starts at 3 and the path at 12.
    const std::size_t path_at = line.find('\t', kind_at) + 1;
    if (kind_at == 0 || path_at == 0)
      continue;
    // The compared piece includes its tab, so the word must match whole. Any other word is taken
    // as a texture pack.
    const bool is_graphics_mod = line.compare(kind_at, path_at - kind_at, "graphics\t") == 0;
    entries.push_back({line.substr(path_at),
                       is_graphics_mod ? ModKind::GraphicsModFolder : ModKind::TexturePack,
                       line.starts_with("on\t"), false});
  }

  AppendLoadFolder(GetTexturesLoadFolder(user_directory, disc_id), ModKind::TexturePack, &entries);
  AppendLoadFolder(GetGraphicModsLoadFolder(user_directory, disc_id), ModKind::GraphicsModFolder,
                   &entries);
  return entries;
}

// A line holds state, kind and path, with tabs between them. LoadModList splits at the first two
// tabs, so the path has to come last.
bool SaveModList(const fs::path& user_directory, const std::vector<ModEntry>& entries,
                 std::string* error)
{
  std::string text;
  for (const ModEntry& entry : entries)
  {
    if (entry.in_load_folder)
      continue;
    text += entry.enabled ? "on\t" : "off\t";
    text += entry.kind == ModKind::GraphicsModFolder ? "graphics\t" : "textures\t";
    text += entry.path.native() + "\n";
  }

  return WriteUserFile(GetModListPath(user_directory), text, error);
}

bool MoveModIntoLibrary(const fs::path& user_directory, ModEntry* entry, std::string* error)
{
  const fs::path library = user_directory / "Mods";
  std::error_code failure;  // of creating the library: the move fails then
  fs::create_directories(library, failure);

  const fs::path target = MakeUniqueLinkPath(library, entry->path.filename());
  fs::rename(entry->path, target, failure);
  // Noted now, since the copy overwrites `failure`. A rename can't cross file systems; any other
  // error is final and nothing is copied.
  const bool copies = failure == std::errc::cross_device_link;
  if (copies)
    CopyToOtherDisk(entry->path, target, &failure);
  if (failure)
    return Fail(error, "can't move " + entry->path.string() + ": " + failure.message());
  // The original is deleted only after the copy has succeeded. If that fails, the entry still
  // names the old place, and the copy stays in the library.
  if (copies && !FileUtil::DeleteDirRecursively(entry->path))
  {
    return Fail(error,
                "can't remove " + entry->path.string() + ", now copied to " + target.string());
  }
  entry->path = target;
  entry->in_load_folder = false;
  return true;
}
}  // namespace Launcher
