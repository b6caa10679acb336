/*
 * Turns a disc image into a checked game folder and makes that the default game. Extractor opens
 * the image first, since the disc ID names the folder. It then takes a valid game that is there
 * already, or extracts into a WorkingFolder that is flushed, patched and checked before it gets
 * its final name. Failures travel as exceptions up to ExtractDisc, which turns them into the text
 * of the result. ExtractionProgress carries the state out to other threads and their wish to
 * cancel back in.
 */
#include "launcher/game/ExtractDisc.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <optional>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

#include "Common/Files/FileLock.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Text.h"
#include "Common/Threads/Thread.h"
#include "DiscIO/DiscExporter.h"
#include "DiscIO/Volume.h"
#include "launcher/FreePath.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/PatchCustomizeModule.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// Its text is for the player.
using ExtractionError = std::runtime_error;

// Tells a folder where we may not write, for which FindOrExtract tries another one, from errors
// such as a full disk, which end the extraction.
bool IsRefusal(const std::error_code& error)
{
  return error == std::errc::permission_denied || error == std::errc::read_only_file_system ||
         error == std::errc::operation_not_permitted;
}

/// Removes what a killed extraction left. Anything else of that name is not ours.
void RemoveOldWorkingFolder(const fs::path& folder)
{
  // The link itself is looked at, not its target: a symbolic link of this name is no directory
  // here, and so is refused instead of followed.
  const fs::file_status status = fs::symlink_status(folder);
  if (!fs::exists(status))
    return;

  bool ours = fs::is_directory(status);
  if (ours)
  {
    // Asked before looking inside, because the folder of a launcher that is still at work would
    // pass as a leftover.
    if (FileUtil::FileLock(folder).IsTaken())
      throw ExtractionError("another launcher is extracting this game to " + folder.string());
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
    {
      const std::string name = entry.path().filename();
      // One foreign entry is enough to keep the whole folder.
      ours = ours && (name == "sys" || name == "files" || name.starts_with(".files.sha256-cache"));
    }
  }
  if (!ours)
    throw ExtractionError(folder.string() + " is in the way: move it elsewhere");
  fs::remove_all(folder);
}

/// The folder in which a game is extracted and checked. It goes with this object unless it is
/// published.
class WorkingFolder
{
public:
  explicit WorkingFolder(fs::path path) : m_path(std::move(path))
  {
    // If another launcher creates the folder between these two calls, create_directory returns
    // false. The exception then leaves the constructor, so the destructor doesn't run and the
    // other launcher's folder stays.
    RemoveOldWorkingFolder(m_path);
    if (!fs::create_directory(m_path))
      throw ExtractionError("another launcher is extracting this game to " + m_path.string());
    m_lock.emplace(m_path);
  }
  ~WorkingFolder()
  {
    // Errors are dropped, since an exception that leaves a destructor ends the program.
    std::error_code ignored;
    if (!m_published)
      fs::remove_all(m_path, ignored);
  }
  WorkingFolder(const WorkingFolder&) = delete;
  WorkingFolder& operator=(const WorkingFolder&) = delete;

  const fs::path& GetPath() const { return m_path; }

  /// What stands at `target` did not pass as a game, but may be dear to someone: it gets a free
  /// name.
  void Publish(const fs::path& target)
  {
    fs::path aside;
    if (fs::exists(fs::symlink_status(target)))
    {
      aside = MakeUniqueLinkPath(target.parent_path(), target.filename().string() + ".old");
      fs::rename(target, aside);
    }
    std::error_code error;
    fs::rename(m_path, target, error);
    if (error)
    {
      // What stood there gets its name back, so that a failed rename doesn't cost the player the
      // old folder.
      if (!aside.empty())
        fs::rename(aside, target);
      throw fs::filesystem_error("can't name the extracted game", m_path, target, error);
    }
    m_published = true;
  }

private:
  fs::path m_path;
  std::optional<FileUtil::FileLock> m_lock;
  bool m_published = false;
};

// Keeps references to both paths and a plain pointer to the progress, so these must outlive it.
// ExtractDisc runs it as a temporary within one statement.
class Extractor
{
public:
  Extractor(const fs::path& image, const fs::path& user_directory, ExtractionProgress* progress)
      : m_image(image), m_user_directory(user_directory), m_progress(progress)
  {
  }

  ExtractedGameCheck Run()
  {
    OpenDisc();
    const fs::path target = FindOrExtract();

    // The game was patched before it was checked. One that was there already may change here; the
    // last check then reads it anew.
    PatchCustomizeModule(target, true);
    ExtractedGameCheck check = Validate(target);
    std::string error;
    if (check.IsValid() && !SaveDefaultGame(m_user_directory, check.game->root, &error))
      throw ExtractionError(error);
    return check;
  }

private:
  void OpenDisc()
  {
    m_progress->Begin("Reading the disc image");
    std::string error;
    m_volume = DiscIO::OpenVolume(m_image, &error);
    if (!m_volume)
      throw ExtractionError(error);

    error = CheckDiscId(m_volume->GetGameID());
    m_exporter.emplace(m_volume.get());
    // Load is skipped for a refused disc ID, so the error still holds the reason for that.
    if (!error.empty() || !m_exporter->Load(&error))
      throw ExtractionError(error);
  }

  fs::path FindOrExtract()
  {
    const fs::path games = m_user_directory / "games";
    // A bare file name such as "game.iso" has no parent path and goes straight to `games`.
    if (m_image.has_parent_path())
    {
      try
      {
        return FindOrExtractIn(m_image.parent_path());
      }
      catch (const fs::filesystem_error& error)
      {
        // An ExtractionError is no filesystem_error and passes by this handler, so a lack of space
        // beside the image, for instance, doesn't lead to a second try in `games`.
        if (!IsRefusal(error.code()))
          throw;
      }
    }
    fs::create_directories(games);
    return FindOrExtractIn(games);
  }

  fs::path FindOrExtractIn(const fs::path& folder)
  {
    const fs::path target = folder / m_volume->GetGameID();
    if (fs::exists(target))
      m_progress->Begin("Checking " + target.string());
    // A target that doesn't exist fails this check early, which leads on to the extraction.
    const ExtractedGameCheck check = Validate(target);
    if (check.IsValid() && CheckExtractedDiscId(check).empty())
    {
      m_progress->Begin("Using existing extraction: " + target.string());
      return target;
    }

    // They would be renamed with what stands there.
    if (Common::IsSameOrInside(fs::weakly_canonical(m_user_directory),
                               fs::weakly_canonical(target)) &&
        !fs::is_empty(m_user_directory))
    {
      throw ExtractionError("your settings and saves are in " + target.string() +
                            ", where the game belongs: move the disc image to another folder");
    }

    // A sibling such as "GXQE01.extracting" lies on the same file system as the target, so a
    // rename is enough to publish it.
    WorkingFolder working(target.string() + ".extracting");
    Extract(working.GetPath());
    working.Publish(target);
    return target;
  }

  void Extract(const fs::path& folder)
  {
    const u64 total = m_exporter->GetTotalSize();
    const u64 available = fs::space(folder).available;
    if (total > available)
    {
      throw ExtractionError("not enough space in " + folder.parent_path().string() +
                            ": the game needs " + Common::FormatSize(total) + ", " +
                            Common::FormatSize(available) + " are free");
    }

    m_progress->Begin("Extracting " + m_volume->GetInternalName());
    u64 done = 0;
    const auto on_written = [&](u64 size) { return m_progress->Advance(done += size, total); };
    std::string error;
    if (!m_exporter->Export(folder, on_written, &error))
      throw ExtractionError(error);

    WaitForDisk(folder);

    // A change after the check would make the next one read the whole game again.
    PatchCustomizeModule(folder, true);
    m_progress->Begin("Checking the extracted game");
    const ExtractedGameCheck check = Validate(folder);
    error = check.IsValid() ? CheckExtractedDiscId(check) : check.error;
    if (!error.empty())
      throw ExtractionError("extracted game validation failed: " + error);
  }

  /// Without it a power cut could leave empty files in a game that passes for sound.
  void WaitForDisk(const fs::path& folder)
  {
    m_progress->Begin("Waiting for the disk");
    // It may take minutes when others write there too, and can't be stopped, only left behind.
    std::packaged_task<std::error_code()> flush(
        [folder]
        {
          Common::StartThreadBody("disk flush");
          return FileUtil::FlushDisk(folder);
        });
    // Unlike a future from std::async, this one doesn't wait for its thread when it is destroyed,
    // so a cancelled extraction can leave at once. The task has its own copy of the path because
    // it may outlive this call.
    std::future<std::error_code> flushed = flush.get_future();
    std::thread(std::move(flush)).detach();
    while (flushed.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
    {
      if (!m_progress->Advance(0, 0))
        throw ExtractionError("cancelled");
    }
    if (const std::error_code failure = flushed.get())
      throw ExtractionError("can't write " + folder.string() + ": " + failure.message());
  }

  ExtractedGameCheck Validate(const fs::path& folder)
  {
    ExtractedGameCheck check = ValidateExtractedGame(
        folder, [this](u64 done, u64 total) { return m_progress->Advance(done, total); });
    // Cancelling stops the reading of files, which would otherwise be told as a folder that can't
    // be hashed.
    if (!check.IsValid() && m_progress->IsCancelled())
      throw ExtractionError("cancelled");
    return check;
  }

  const fs::path& m_image;
  const fs::path& m_user_directory;
  ExtractionProgress* m_progress;
  std::unique_ptr<DiscIO::Volume> m_volume;
  // Declared after the volume and so destroyed before it, as it was given a plain pointer to it.
  std::optional<DiscIO::DiscExporter> m_exporter;
};
}  // namespace

ExtractionProgress::ExtractionProgress(std::function<void(const State&)> on_change)
    : m_on_change(std::move(on_change))
{
}

ExtractionProgress::State ExtractionProgress::Get() const
{
  const std::lock_guard lock(m_mutex);
  return m_state;
}

void ExtractionProgress::Cancel()
{
  const std::lock_guard lock(m_mutex);
  m_cancelled = true;
}

bool ExtractionProgress::IsCancelled() const
{
  const std::lock_guard lock(m_mutex);
  return m_cancelled;
}

void ExtractionProgress::Begin(std::string text)
{
  Set({std::move(text), 0, 0});
}

bool ExtractionProgress::Advance(u64 done, u64 total)
{
  // The text is read without the lock, which works because the thread that calls this is the one
  // that writes the state.
  Set({m_state.text, done, total});
  return !IsCancelled();
}

void ExtractionProgress::Set(State state)
{
  // Told before the lock is taken: the callback may call Cancel, as the one in RunExtractCommand
  // does, and a thread that locks this mutex twice would hang. A callback that calls Get sees the
  // state before this change.
  if (m_on_change)
    m_on_change(state);
  const std::lock_guard lock(m_mutex);
  m_state = std::move(state);
}

ExtractedGameCheck ExtractDisc(const fs::path& image, const fs::path& user_directory,
                               ExtractionProgress* progress)
{
  try
  {
    return Extractor(image, user_directory, progress).Run();
  }
  catch (const std::exception& error)
  {
    return {std::nullopt, error.what()};
  }
}
}  // namespace Launcher
