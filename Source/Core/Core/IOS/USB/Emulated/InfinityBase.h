#pragma once

#include <array>
#include <mutex>
#include <queue>

#include "Common/StdioFile.h"
#include "Common/Types.h"

/// An emulated figure base.
class InfinityBase
{
public:
  static constexpr std::size_t FIGURE_COUNT = 9;
  static constexpr std::size_t FIGURE_SIZE = 320;

private:
  struct Figure
  {
    FileUtil::StdioFile file;
    std::array<u8, FIGURE_SIZE> data{};
    u8 status = 0;
    u8 order_added = 0xFF;
  };

  std::mutex m_mutex;
  std::array<Figure, FIGURE_COUNT> m_figures;
  bool m_figure_added = false;
  std::queue<std::array<u8, 32>> m_responses;
};
