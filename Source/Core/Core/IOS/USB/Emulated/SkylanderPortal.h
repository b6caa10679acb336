/*
 * Keeps the state of an emulated portal: sixteen figure slots, each with its own file, a status
 * byte and a queue of status bytes.
 */
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <queue>

#include "Common/Files/StdioFile.h"
#include "Common/Types.h"

/// An emulated figure portal.
class SkylanderPortal
{
public:
  static constexpr std::size_t FIGURE_COUNT = 16;

private:
  struct Figure
  {
    std::unique_ptr<FileUtil::StdioFile> file;
    u8 status = 0;
    std::queue<u8> pending_status;
  };

  std::mutex m_mutex;
  bool m_activated = true;
  std::array<Figure, FIGURE_COUNT> m_figures;
};
