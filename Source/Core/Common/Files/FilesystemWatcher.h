#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace Common
{
/// Tells a derived class what changes below watched folders, linked folders included, on a thread
/// of its own. Paths are the watched folder's text plus the relative path. Links are followed by
/// the rule of `MayEnterFolder`, and a folder is known by 16 paths at most. A derived class calls
/// `StopWatching` in its destructor, before its own members go.
class FilesystemWatcher
{
public:
  FilesystemWatcher();
  virtual ~FilesystemWatcher();

  /// A folder that is watched already is left as it is. One thread at a time.
  void Watch(const std::string& folder);

protected:
  void StopWatching();

private:
  virtual void OnPathCreated(std::string_view /*path*/) {}
  /// Once for each save: when the writer closes the file, or when a finished one arrives at the
  /// path, in whatever way.
  virtual void OnPathChanged(std::string_view /*path*/) {}
  virtual void OnPathMoved(std::string_view /*old_path*/, std::string_view /*new_path*/) {}
  virtual void OnPathRemoved(std::string_view /*path*/) {}

  struct Impl;
  std::unique_ptr<Impl> m_impl;
};
}  // namespace Common
