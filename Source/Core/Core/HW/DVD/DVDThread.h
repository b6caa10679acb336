#pragma once

#include <map>
#include <vector>

#include "Common/Types.h"
#include "Common/WaitableQueue.h"
#include "Common/WorkerThread.h"

namespace Core
{
class System;
}

/// Reads from the emulated disc, so that the CPU thread never waits for a file.
class DVDThread
{
public:
  struct ReadRequest
  {
    u64 id = 0;
    u64 offset = 0;
    u32 length = 0;
  };

  struct ReadResult
  {
    ReadRequest request;
    std::vector<u8> data;
  };

  explicit DVDThread(Core::System& system) : m_system(system) {}
  /// Requests that wait are still read.
  ~DVDThread();

private:
  Common::WorkerThread<ReadRequest> m_worker;
  Common::WaitableQueue<ReadResult> m_results;
  std::map<u64, ReadResult> m_finished;  // by request; the CPU thread's
  Core::System& m_system;
};
