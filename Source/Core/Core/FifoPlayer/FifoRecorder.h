#pragma once

#include <mutex>
#include <vector>

#include "Common/Types.h"
#include "Core/FifoPlayer/FifoLogFile.h"

namespace Core
{
class System;
}

class FifoRecorder
{
public:
  explicit FifoRecorder(Core::System& system) : m_system(system) {}

  /// The player will start with zeroed memory, so all else that is read gets recorded.
  void StartRecording();
  /// What was noted since the start.
  FifoFrame StopRecording();

  /// The graphics processor has used guest memory. On the thread that decodes its commands, while a
  /// recording runs. With `refresh_only`, the use is not recorded.
  void NoteMemoryUse(u32 address, u32 size, u8 kind, bool refresh_only = false);

private:
  std::recursive_mutex m_mutex;  // guards start and stop
  FifoFrame m_frame;
  std::vector<u8> m_fifo_data;  // of the frame, so far
  // Guest memory as the recording knows it.
  std::vector<u8> m_ram, m_extra_ram;
  Core::System& m_system;
};
