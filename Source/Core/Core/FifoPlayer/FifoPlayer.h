#pragma once

#include <atomic>
#include <memory>

#include "Common/Types.h"

struct FifoLogFile;
namespace Core
{
class System;
}

class FifoPlayer
{
public:
  explicit FifoPlayer(Core::System& system);
  ~FifoPlayer();

  /// Null unloads.
  void SetFile(std::unique_ptr<FifoLogFile> file);
  bool IsPlaying() const;

  /// Starts again after the last frame.
  bool IsLooping() const { return m_loop; }
  /// Memory is updated before the first frame in place of when it is used.
  bool HasEarlyMemoryUpdates() const { return m_early_memory_updates; }

private:
  void RefreshConfig();

  Core::System& m_system;
  std::atomic<bool> m_loop = false;
  std::atomic<bool> m_early_memory_updates = false;
  u64 m_config_callback = 0;
  std::unique_ptr<FifoLogFile> m_file;
};
