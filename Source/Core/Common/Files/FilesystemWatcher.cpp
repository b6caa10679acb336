#include "Common/Files/FilesystemWatcher.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "Common/Files/FolderWalk.h"
#include "Common/Log.h"
#include "Common/Threads/Thread.h"

namespace Common
{
namespace
{
/// How long the second half of a move may lag behind the first: the mover can lose its processor
/// between them.
constexpr int MOVE_TIMEOUT_MS = 200;

/// How often a folder that has gone is looked for again.
constexpr int SEARCH_INTERVAL_MS = 500;

/// Links to links double the paths of a folder with each level.
constexpr std::ptrdiff_t MAX_PATHS_OF_A_FOLDER = 16;

constexpr u32 WATCHED_EVENTS =
    IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_CLOSE_WRITE | IN_ONLYDIR;

enum class Change : u8
{
  Created,
  Changed,
  Moved,
  Removed,
};

struct Notice
{
  Change change;
  std::string path;
  std::string old_path = {};
};

/// A folder on disk. Links can give it several paths; each ends in "/".
struct Folder
{
  std::vector<std::string> paths;
  std::set<std::string, std::less<>> names;
};

/// The first half of a move: what left, under each of its paths.
struct Departure
{
  u32 cookie;
  std::vector<std::string> paths;
};

/// What the owner is told of the things in a folder that is new to us.
enum class Report : u8
{
  Nothing,  // they were there before
  Changes,  // the folder has come from another watched place
  All,
};

bool IsDirectory(const std::string& path)
{
  std::error_code error;
  return std::filesystem::is_directory(path, error);
}

/// Links, hard ones too, come with their contents; any other new file has a writer, who will close
/// it.
bool IsLink(const std::string& path)
{
  std::error_code error;
  if (std::filesystem::is_symlink(path, error))
    return true;
  const auto links = std::filesystem::hard_link_count(path, error);
  return !error && links > 1;
}
}  // namespace

struct FilesystemWatcher::Impl
{
  explicit Impl(FilesystemWatcher& owner_);
  ~Impl();

  void Run();
  void Handle(const inotify_event& event);
  /// `is_whole`: nobody is still writing it.
  void HandleArrival(const std::vector<std::string>& paths, bool is_whole);
  void FinishDeparture();
  void FillGaps();
  void Deliver();

  void AddFolder(const std::string& path, Report report);
  /// For a folder that was found below a watched one, and may be a link. No "/" at the end.
  void AddSubfolder(const std::string& path, Report report);
  bool HasRoomForPath(const Folder& folder) const;
  void ForgetFolder(const std::string& path);

  FilesystemWatcher& owner;
  const int inotify = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  const int stop_event = eventfd(0, EFD_CLOEXEC);
  std::atomic<bool> stopping = false;

  std::mutex mutex;  // guards the three below; not held while the owner is told
  std::set<std::string> roots;
  std::map<int, Folder> folders;
  std::vector<std::string> old_paths;  // of what is being moved right now

  // The watcher thread's own.
  std::optional<Departure> departure;
  std::vector<Notice> notices;
  // Where a folder was deleted that is a root, or that a link leads to. No event tells when it is
  // made anew, as build scripts do.
  std::set<std::string> gaps;

  std::thread thread;
};

FilesystemWatcher::Impl::Impl(FilesystemWatcher& owner_) : owner(owner_)
{
  if (inotify == -1 || stop_event == -1)
    LogError(LogType::Video, "Changes of files will go unnoticed: {}", std::strerror(errno));
  else
    thread = std::thread([this] { Run(); });
}

FilesystemWatcher::Impl::~Impl()
{
  stopping = true;
  if (thread.joinable())
  {
    eventfd_write(stop_event, 1);
    thread.join();
  }
  if (inotify != -1)
    close(inotify);
  if (stop_event != -1)
    close(stop_event);
}

void FilesystemWatcher::Impl::Run()
{
  StartThreadBody("File watcher");
  alignas(inotify_event) char buffer[16384];
  while (!stopping)
  {
    pollfd sources[]{{inotify, POLLIN, 0}, {stop_event, POLLIN, 0}};
    const int patience = departure ? MOVE_TIMEOUT_MS : !gaps.empty() ? SEARCH_INTERVAL_MS : -1;
    if (poll(sources, 2, patience) == 0 && departure)
      FinishDeparture();
    const ssize_t size = read(inotify, buffer, sizeof(buffer));
    for (ssize_t at = 0; at < size;)
    {
      const auto* const event = reinterpret_cast<const inotify_event*>(buffer + at);
      Handle(*event);
      at += ssize_t(sizeof(inotify_event)) + event->len;
    }
    FillGaps();
    Deliver();
  }
}

void FilesystemWatcher::Impl::Handle(const inotify_event& event)
{
  if (departure && event.cookie != departure->cookie)
    FinishDeparture();
  if (event.mask & IN_Q_OVERFLOW)
  {
    LogWarning(LogType::Video, "Too many files changed at once: some changes went unnoticed");
    return;
  }

  std::lock_guard lock(mutex);
  const auto entry = folders.find(event.wd);
  if (entry == folders.end())
    return;
  if (event.mask & IN_IGNORED)
  {
    gaps.insert(entry->second.paths.begin(), entry->second.paths.end());
    folders.erase(entry);
    return;
  }
  if (event.len == 0)
    return;

  Folder& folder = entry->second;
  const std::string name = event.name;
  std::vector<std::string> paths = folder.paths;
  for (std::string& path : paths)
    path += name;

  if (event.mask & IN_CLOSE_WRITE)
  {
    for (const std::string& path : paths)
      notices.push_back({Change::Changed, path});
  }
  else if (event.mask & IN_CREATE)
  {
    // A name that is known was found, and told, when the folder itself was new.
    if (folder.names.insert(name).second)
      HandleArrival(paths, IsLink(paths[0]));
  }
  else if (event.mask & IN_MOVED_TO)
  {
    // What it replaces may be a link to a folder.
    if (!folder.names.insert(name).second)
    {
      for (const std::string& path : paths)
        ForgetFolder(path + "/");
    }
    HandleArrival(paths, true);
  }
  else if (event.mask & IN_MOVED_FROM)
  {
    folder.names.erase(name);
    departure = {event.cookie, std::move(paths)};
  }
  else if (event.mask & IN_DELETE)
  {
    folder.names.erase(name);
    for (const std::string& path : paths)
    {
      notices.push_back({Change::Removed, path});
      ForgetFolder(path + "/");
    }
  }
}

void FilesystemWatcher::Impl::HandleArrival(const std::vector<std::string>& paths, bool is_whole)
{
  if (departure)
    old_paths = std::exchange(departure, {})->paths;
  for (std::size_t i = 0; i < paths.size(); ++i)
  {
    const bool moved = i < old_paths.size();
    if (moved)
      notices.push_back({Change::Moved, paths[i], old_paths[i]});
    else
      notices.push_back({Change::Created, paths[i]});
    // A folder that only moved is added under its new path before its old one is forgotten, so that
    // it is watched throughout.
    if (IsDirectory(paths[i]))
      AddSubfolder(paths[i], moved ? Report::Changes : Report::All);
    else if (is_whole)
      notices.push_back({Change::Changed, paths[i]});
  }
  for (std::size_t i = 0; i < old_paths.size(); ++i)
  {
    if (i >= paths.size())
      notices.push_back({Change::Removed, old_paths[i]});
    ForgetFolder(old_paths[i] + "/");
  }
  old_paths.clear();
}

void FilesystemWatcher::Impl::FinishDeparture()
{
  std::lock_guard lock(mutex);
  const std::vector<std::string> paths = std::move(departure->paths);
  departure.reset();
  for (const std::string& path : paths)
  {
    notices.push_back({Change::Removed, path});
    ForgetFolder(path + "/");
  }
}

void FilesystemWatcher::Impl::FillGaps()
{
  std::lock_guard lock(mutex);
  for (const std::string& path : std::exchange(gaps, {}))
  {
    if (!IsDirectory(path))
      gaps.insert(path);
    else if (roots.contains(path))
      AddFolder(path, Report::All);
    else
      AddSubfolder(path.substr(0, path.size() - 1), Report::All);
  }
}

void FilesystemWatcher::Impl::Deliver()
{
  for (const Notice& notice : std::exchange(notices, {}))
  {
    if (stopping)
      return;
    switch (notice.change)
    {
      case Change::Created:
        owner.OnPathCreated(notice.path);
        break;
      case Change::Changed:
        owner.OnPathChanged(notice.path);
        break;
      case Change::Moved:
        owner.OnPathMoved(notice.old_path, notice.path);
        break;
      case Change::Removed:
        owner.OnPathRemoved(notice.path);
        break;
    }
  }
}

void FilesystemWatcher::Impl::AddFolder(const std::string& path, Report report)
{
  const int watch = inotify_add_watch(inotify, path.c_str(), WATCHED_EVENTS);
  if (watch == -1)
  {
    LogWarning(LogType::Video, "Cannot watch {}: {}", path, std::strerror(errno));
    return;
  }
  // The system gives a folder one number, whatever path leads to it.
  Folder& folder = folders[watch];
  // Either the path is known, or a link leads back to a folder that it lies in.
  if (std::ranges::any_of(folder.paths, [&](const auto& known) { return path.starts_with(known); }))
    return;
  if (!HasRoomForPath(folder))
    return;
  folder.paths.push_back(path);

  std::error_code error;
  for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end;
       entry.increment(error))
  {
    const std::string name = entry->path().filename().string();
    const bool is_directory = IsDirectory(path + name);
    folder.names.insert(name);
    if (report == Report::All)
      notices.push_back({Change::Created, path + name});
    // Its writer may have closed it before the watch began.
    if (report != Report::Nothing && !is_directory)
      notices.push_back({Change::Changed, path + name});
    if (is_directory)
      AddSubfolder(path + name, report);
  }
}

void FilesystemWatcher::Impl::AddSubfolder(const std::string& path, Report report)
{
  const auto allows = [&](const std::string& root)
  { return path.starts_with(root) && MayEnterFolder(path, root); };
  if (std::ranges::any_of(roots, allows))
    AddFolder(path + "/", report);
}

bool FilesystemWatcher::Impl::HasRoomForPath(const Folder& folder) const
{
  const auto stays = [this](const std::string& path)
  {
    return std::ranges::none_of(old_paths,
                                [&](const auto& old) { return path.starts_with(old + "/"); });
  };
  return std::ranges::count_if(folder.paths, stays) < MAX_PATHS_OF_A_FOLDER;
}

void FilesystemWatcher::Impl::ForgetFolder(const std::string& path)
{
  std::erase_if(gaps, [&](const auto& gap) { return gap.starts_with(path); });
  for (auto entry = folders.begin(); entry != folders.end();)
  {
    auto& [watch, folder] = *entry;
    std::erase_if(folder.paths, [&](const auto& known) { return known.starts_with(path); });
    if (folder.paths.empty())
    {
      inotify_rm_watch(inotify, watch);
      entry = folders.erase(entry);
    }
    else
    {
      ++entry;
    }
  }
}

FilesystemWatcher::FilesystemWatcher() = default;

FilesystemWatcher::~FilesystemWatcher()
{
  StopWatching();
}

void FilesystemWatcher::Watch(const std::string& folder)
{
  if (folder.empty())
    return;
  // The thread calls the derived class, which is complete by now.
  if (!m_impl)
    m_impl = std::make_unique<Impl>(*this);
  std::string path = folder;
  while (path.ends_with('/'))
    path.pop_back();
  path += '/';
  std::lock_guard lock(m_impl->mutex);
  m_impl->roots.insert(path);
  m_impl->AddFolder(path, Report::Nothing);
}

void FilesystemWatcher::StopWatching()
{
  m_impl.reset();
}
}  // namespace Common
