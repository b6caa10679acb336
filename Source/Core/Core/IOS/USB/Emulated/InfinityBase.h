#pragma once

#include <array>
#include <mutex>
#include <queue>
#include <string_view>

#include "Common/Files/StdioFile.h"
#include "Common/Types.h"

/// An emulated figure base.
class InfinityBase
{
public:
  static constexpr std::size_t FIGURE_COUNT = 9;
  static constexpr std::size_t FIGURE_SIZE = 320;

  // What goes into a figure's key beside its serial number. The values are our own: they open no
  // figure that was sold.
  static constexpr std::array<u8, 16> KEY_CONSTANT = {0x00, 0x01, 0x02, 0x03, 0x04, 0x05,
                                                      0x06, 0x07, 0x08, 0x09, 0x0A, 0x0B,
                                                      0x0C, 0x0D, 0x0E, 0x0F};
  static constexpr std::string_view KEY_TEXT = "Morvin toy base";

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
