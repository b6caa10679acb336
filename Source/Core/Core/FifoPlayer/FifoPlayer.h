#pragma once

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

  bool IsPlaying() const;

private:
  void RefreshConfig();

  Core::System& m_system;
  bool m_loop = false;
  bool m_early_memory_updates = false;
  u64 m_config_callback = 0;
  std::unique_ptr<FifoLogFile> m_file;
};
