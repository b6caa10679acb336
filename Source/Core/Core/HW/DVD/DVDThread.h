#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "Common/Threads/WaitableQueue.h"
#include "Common/Threads/WorkerThread.h"
#include "Common/Types.h"

namespace Core
{
class System;
}

/// Reads from the emulated disc, so that the CPU thread never waits for a file before it must. The
/// CPU thread calls; the reader runs on the worker.
class DVDThread
{
public:
  /// Fills the bytes from the disc's offset on. False when they can't be read.
  using Reader = std::function<bool(u64 offset, std::vector<u8>* data)>;

  /// More than the guest has memory for is refused.
  static constexpr u32 LONGEST_READ = 0x04000000;

  explicit DVDThread(Core::System& system) : m_system(system) {}
  ~DVDThread();

  void Start(Reader reader);
  /// Requests that wait are still read; then all results are dropped.
  void Stop();

  /// Returns the request's number.
  u64 StartRead(u64 offset, u32 length);
  /// Waits for the bytes if they are still on their way. Nothing when they couldn't be read.
  std::optional<std::vector<u8>> FinishRead(u64 id);

private:
  struct ReadRequest
  {
    u64 id = 0;
    u64 offset = 0;
    u32 length = 0;
  };

  struct ReadResult
  {
    u64 id = 0;
    std::optional<std::vector<u8>> data;
  };

  Common::WorkerThread<ReadRequest> m_worker;
  Common::WaitableQueue<ReadResult> m_results;  // from the worker to the CPU thread
  std::map<u64, std::optional<std::vector<u8>>> m_finished;
  u64 m_next_id = 0;
  u64 m_unfinished = 0;
  Core::System& m_system;
};
