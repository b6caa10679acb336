#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace DSP
{
struct CoreState;

/// The listing of the DSP's code for a debugger: a line for each instruction.
class DSPSymbols
{
public:
  void ClearSymbols();
  /// Adds the instructions from `start` to before `end`, which lie in one of the two memories.
  void BuildSymbols(const CoreState& state, u16 start, u16 end);

  const std::vector<std::string>& GetLines() const { return m_lines; }
  std::optional<u16> GetAddressOfLine(u32 line) const;
  /// Nothing for an address at which no instruction starts.
  std::optional<u32> GetLineOfAddress(u16 address) const;

private:
  std::vector<std::string> m_lines;
  std::vector<u16> m_address_of_line;
  std::map<u16, u32> m_line_of_address;
};
}  // namespace DSP
